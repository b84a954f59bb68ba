import type { EventEmitter } from 'node:events'
import type { ScreenSelection } from '../../common/inline.ts'
import type { Crypt } from '../../core/bridge.ts'
import type { Taskbar, Tray, TrayListeners } from './tray.ts'
import type { WebViews } from './web-view.ts'

/** In device-independent units, from the upper left corner of the desktop. */
export interface Point {
  x: number
  y: number
}

export interface Rect extends Point, Size {}

export interface Size {
  width: number
  height: number
}

export interface Display {
  name: string
  bounds: Rect
  /** What bars and docks leave free. */
  workArea: Rect
  scaleFactor: number
}

/** What a display shows, as raw pixels of four bytes: red, green, blue and 255 for opaque. */
export interface DisplayPicture {
  display: Display
  width: number
  height: number
  pixels: Buffer
}

/** How a window stands. */
export interface WindowState {
  /** The window's place while it is neither maximised nor minimised. */
  bounds: Rect
  maximized: boolean
  minimized: boolean
  /** Neither on the screen nor in the taskbar. */
  hidden: boolean
  focused: boolean
}

export interface ShowOptions {
  /** Brings the window forward and gives it the keyboard; else the person's program keeps it. */
  focus: boolean
  /** Without `focus`, it still gets the keyboard where no window has it. */
  takesFreeKeyboard?: boolean
  /** How a window stands that was hidden before. */
  maximized?: boolean
  minimized?: boolean
}

/**
 * What the page of a window finds as `brennicShell`, in its top frame and at the window's origin only. The
 * members `locale` and `setTitleBar` are always there.
 */
export interface PageBridge {
  values: Record<string, unknown>
  /** Each call resolves in the page with what it returns here, or fails with its message. */
  calls: Record<string, (...args: any[]) => unknown>
  /** Names of members that take a listener; `send` reaches it under the same name. */
  listeners: string[]
}

export interface WindowOptions {
  /** The address at which the interface is served; the window shows no other. */
  origin: string
  minimum: Size
  bridge?: PageBridge
  /**
   * Without a frame, above all other windows and off the taskbar, as far as the system allows. The person
   * resizes it at its edges, and moves it by whatever the page marks with `-webkit-app-region: drag`.
   */
  floating?: boolean
}

export interface WindowEvents {
  /** The window moved, or changed its state or its focus. */
  changed: []
  /** The page has finished loading. */
  loaded: []
  /** The page could not be loaded, or its process ended; the text says which. */
  failed: [reason: string]
  /** The person wants to close the window. It stays until `close` is called. */
  closing: []
  closed: []
  /** The page wants something shown that does not belong into this window. */
  link: [url: string]
  /** A file that the page saved has arrived in the person's Downloads, or could not be saved. */
  download: [name: string, isSaved: boolean]
  key: [key: 'quit' | 'reload']
}

export interface SelectionInFront extends ScreenSelection {
  /** Where it can be had only once a window of ours has the keyboard. */
  later?(): Promise<ScreenSelection>
}

export interface DesktopWindow extends EventEmitter<WindowEvents> {
  /** As last seen; `readState` looks again. */
  readonly state: WindowState
  readState(): Promise<WindowState>
  /** The window system's number for it, where a web view can be shown inside. */
  readonly handle?: number
  /** Resolves when the page has loaded or failed; a failure is told by the event. */
  load(url: string): Promise<void>
  /** `maximized` is how a hidden window will be shown. */
  place(bounds: Rect, maximized?: boolean): Promise<void>
  show(options: ShowOptions): Promise<void>
  /** Takes the window off the screen and out of the taskbar, or minimises it where that cannot be had. */
  hide(): Promise<void>
  minimize(): Promise<void>
  /** A number on the program's icon in the dock, where the system shows one; 0 takes it away. */
  setBadge(count: number): void
  /** Calls the page's listeners of this name. Like `fire`, it waits until the page has loaded and listens. */
  send(listener: string, data?: unknown): void
  /** Fires an event at the page's `window`. */
  fire(event: string, detail: unknown): void
  close(): Promise<void>
}

/** A page that nobody sees. Close it when done. */
export interface HiddenPage {
  /** Fails when the page cannot be loaded; one that is slow or moves on keeps what it has. */
  load(url: string, timeoutMs: number): Promise<void>
  setContent(html: string): Promise<void>
  /** Runs an expression in the page. */
  read<T>(expression: string): Promise<T>
  resize(width: number, height: number): Promise<void>
  /** A PNG of what fits into its size. */
  picture(): Promise<Buffer>
  /** An A4 document with the title at the head and the page numbers at the foot. */
  print(): Promise<Buffer>
  close(): Promise<void>
}

export interface HiddenPageOptions {
  width: number
  height: number
  /** Every connection of the page goes through it, loopback ones too. */
  proxy?: string
  /** The page is a stranger's: it gets no way to other programs, passkeys or permissions. */
  foreign?: boolean
}

export interface DesktopEvents {
  /** The computer woke up, or the person unlocked the screen. */
  wake: []
  /** The person's session ends, and the program with it. */
  sessionEnd: []
}

/** What the program asks of the desktop it runs on. */
export interface Desktop extends EventEmitter<DesktopEvents> {
  /** Gets ready for a window that will be opened soon. */
  expectWindow?(): void
  /** Opens a hidden window. Absent where no window can be shown. */
  openWindow?(options: WindowOptions): Promise<DesktopWindow>
  /** Whether windows can be off the screen. Elsewhere they are minimised, and seen while they are made. */
  hidesWindows: boolean
  openHiddenPage?(options: HiddenPageOptions): Promise<HiddenPage>
  /** The pages of the embedded browser. */
  webViews?: WebViews
  displays(): Promise<Display[]>
  /** Whether there is a way to see what the displays show. */
  hasScreen: boolean
  captureDisplays(): Promise<DisplayPicture[]>
  /**
   * Binds a key combination such as "CommandOrControl+Shift+Space" everywhere. False when it is taken, also
   * by this program, or is no key with a modifier. Absent where the system has no such keys.
   */
  bindShortcut?(combination: string, pressed: () => void): Promise<boolean>
  /** Whether this program has bound it, however it was spelled. */
  holdsShortcut(combination: string): boolean
  releaseShortcut(combination: string): void
  releaseShortcuts(): void
  readClipboard(): Promise<string>
  writeClipboard(text: string): Promise<void>
  /** What it returns puts back all that is copied now, pictures and tables too. Absent where only text can be had. */
  keepClipboard?(): Promise<() => Promise<void>>
  /** What is selected in the program in front; an empty text for nothing. Absent where the system keeps no such thing. */
  readSelection?(): Promise<SelectionInFront>
  /** Where the mouse pointer is; none where the system does not tell. */
  pointer(): Promise<Point | undefined>
  /** Puts the program's icon beside the clock, once. */
  openTray(listeners: TrayListeners): Tray
  /** On Windows only. */
  taskbar?: Taskbar
  /** Whoever types on keeps the keyboard when the program that is started now opens its windows. */
  keepKeyboard?(): Promise<void>
  /** Hands an address, file or folder to the system's program for it; fails when there is none. */
  open(target: string): Promise<void>
  /** Whether the system shows the notice; on Linux, one that `stays` does so until it is closed. */
  notify(title: string, body: string, clicked: () => void, stays?: boolean): boolean
  /** Null when the system's keyring is missing or locked. */
  crypt(): Promise<Crypt | null>
  isOnline(): boolean
  /** Seconds since the person last touched the keyboard or the mouse; nothing where the system does not tell. */
  idleSeconds(): Promise<number | undefined>
  /** Ends every window, page and helper process. */
  end(): Promise<void>
}
