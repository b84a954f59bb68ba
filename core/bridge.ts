import type { ToolImage } from '../common/tools.ts'
import type { TraySnapshot } from '../common/tray.ts'
import type { Browser } from './browser/browser.ts'
import type { Bounds, Point } from './screen/displays.ts'

export interface PageOptions {
  timeoutMs?: number
  /** Opens the page in a browser context of its own whose every connection, loopback ones too, takes this proxy. */
  proxy?: string
}

export interface RenderOptions extends PageOptions {
  screenshot?: boolean
  fullPage?: boolean
  width?: number
  /** How long the page may settle after it has loaded. */
  waitMs?: number
}

/** A page as the hidden browser saw it. */
export interface RenderedPage {
  title: string
  /** The address that the page ended on. */
  url: string
  /** What its server answered; absent or 0 where none did. */
  status?: number
  html: string
  text: string
  image?: ToolImage
}

/** The picture of one display. */
export interface ScreenImage extends ToolImage {
  name: string
  width: number
  height: number
  /** Nearly black: usually a full-screen program that captures cannot see. */
  black: boolean
  /** Where the display lies on the desktop, in device-independent units. */
  display: { x: number; y: number; width: number; height: number; scaleFactor: number }
}

export interface Notice {
  title?: string
  body?: string
  /** Handed to the interface when the person clicks the notice. */
  data?: Record<string, unknown>
  /** Until the person has closed it, where the system can do that. */
  stays?: boolean
}

/** Encrypts with the system's own secure storage; the encrypted side is base64. */
export interface Crypt {
  encrypt(text: string): string
  /** Fails for what was not encrypted here. */
  decrypt(encrypted: string): string
}

/**
 * The desktop's services, lent to the core. Whoever uses an optional one tests for it and falls back, or
 * fails with a plain sentence.
 */
export interface Bridge {
  /** False where there is no screen to look at, such as on a server. */
  hasScreen?: boolean
  /** One picture per display. */
  captureScreen(): Promise<ScreenImage[]>
  clipboardRead(): Promise<string> | string
  clipboardWrite(text: string): Promise<void> | void
  /** Whoever types on keeps the keyboard when the program that is started now opens its windows. */
  keepKeyboard?(): Promise<void>
  /** Opens an address with the system's default program. */
  openExternal(url: string): Promise<void>
  /** Opens a file or folder; the text says what went wrong and is empty when nothing did. */
  openPath(path: string): Promise<string>
  renderPage?(url: string, options?: RenderOptions): Promise<RenderedPage>
  printPdf?(html: string, options?: PageOptions): Promise<Uint8Array>
  quit?(): void
  isOnline?(): boolean
  /** The main window is on the screen and has the focus. */
  isWindowActive?(): boolean
  /** The person types in one of the program's own windows, if they type. */
  hasKeyboard?(): boolean
  /** Whether a native notice was shown; never throws. Given form: a notice, or its title and body. */
  notify?(notice: Notice | string, body?: string): boolean
  crypt?: Crypt | null
  /** Absent in an organisation, and on a PC without a web engine. */
  browser?: Browser
  /**
   * Does something on the screen while the program's own windows are out of the way: those that have the keyboard,
   * or any where the pointer is used. The signal fires when one comes back too early.
   */
  withoutWindows?<T>(work: (signal: AbortSignal) => Promise<T>, usesPointer?: boolean): Promise<T>
  /** Where the displays lie now, if that can be told without a picture of them. */
  displays?(): Promise<{ bounds: Bounds }[]>
  /** What it returns puts back all that is copied now, pictures and tables too. */
  clipboardKeep?(): Promise<() => Promise<void>>
  /** Since the last key or movement of the mouse, ours included; nothing where the system does not tell. */
  idleSeconds?(): Promise<number | undefined>
  /** Where the mouse pointer is; nothing where the system does not tell. */
  pointer?(): Promise<Point | undefined>
  updateTray?(snapshot: TraySnapshot): void
}
