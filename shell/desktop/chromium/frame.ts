import type { Rect, ShowOptions, Size, WindowState } from '../desktop.ts'
import type { Connection } from './protocol.ts'

/** What the engine draws over the page's upper right corner, and the title bar's colour. */
export interface TitleButtons {
  width: number
  height: number
  color: [red: number, green: number, blue: number]
  /** Pixels of the screen in one of the page, which the person may have enlarged. */
  pixelRatio: number
}

/** A window around a page, as the window system handles it. */
export interface Frame {
  /** The window system's number for it, where other windows can be put inside. */
  readonly handle?: number
  /** As last seen. */
  readonly state: WindowState
  /** Looks again. */
  look(): Promise<WindowState>
  /** `maximized` is how a hidden window will be shown. */
  place(bounds: Rect, maximized?: boolean): Promise<void>
  show(options: ShowOptions): Promise<void>
  hide(): Promise<void>
  minimize(): Promise<void>
  /** Takes the engine's own menu out of the title bar. `scale` is the display's, which may have changed. */
  coverMenu?(buttons: TitleButtons, scale: number): Promise<void>
  /** The window has gone. */
  release(): void
}

interface FrameOptions {
  connection: Connection
  /** Makes the engine open the page in a new window; gives the page's id. */
  launch(): Promise<string>
  minimum: Size
  floating?: boolean
  changed(): void
}

/** What stands between the engine and the screen; each window system has its own. */
export type WindowSystem = (options: FrameOptions) => Promise<{ targetId: string; frame: Frame }>

/** The state of a window that nobody has looked at yet. */
export const UNSEEN: WindowState = {
  bounds: { x: 0, y: 0, width: 0, height: 0 },
  maximized: false,
  minimized: false,
  hidden: true,
  focused: false,
}
