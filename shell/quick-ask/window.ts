import type { DesktopWindow, Display, Rect, Size, WindowState } from '../desktop/desktop.ts'
import { keptInside, workAreaAt } from '../desktop/work-area.ts'
import { FloatingWindow } from '../window/floating.ts'
import { pageBridge } from '../window/page-bridge.ts'

const SIZE: Size = { width: 680, height: 540 }
const MINIMUM: Size = { width: 420, height: 320 }
/** At least this far below the main window's top. */
const LEAST_DROP = 40

/** Hidden, the window keeps its page with all that was typed, attached and answered. */
export class QuickAskWindow extends FloatingWindow {
  /** The window was asked for before it was made. */
  #isComing = false

  isVisible(): boolean {
    return !!this.window && !this.window.state.hidden && !this.window.state.minimized
  }

  /** Neither this nor `hide`, `toggle` and `prepare` ever fail. */
  show = async () => {
    this.#isComing = !this.window
    await this.#step(() => this.#show())
    this.#isComing = false
  }
  hide = () => this.#step(() => this.#hide())
  toggle = async () => {
    // Who presses again because nothing has come yet does not mean to close it.
    if (this.#isComing) return
    if (!this.window) return this.show()
    await this.#step(() => (this.isVisible() ? this.#hide() : this.#show()))
  }
  /** Makes the window ahead of the first press, where there is a shortcut to press. */
  prepare = () =>
    this.#step(async () => {
      if (!this.window && this.shell.core!.quickAsk.registered) await (await this.#open()).hide()
    })

  #step(step: () => Promise<void>): Promise<void> {
    return this.inTurn.run(step).catch((error) => {
      if (!this.shell.quitting) console.error('The Quick Ask window failed:', error)
    })
  }

  async #show(): Promise<void> {
    const window = this.window ?? (await this.#open())
    await window.place(await this.#placeFor(window.state.bounds))
    await window.show({ focus: true })
    this.shell.core!.quickAsk.open()
  }

  /** The system hands the keyboard back to the program that the person was in. */
  async #hide(): Promise<void> {
    await this.window?.hide()
    this.shell.core!.quickAsk.close()
  }

  async #placeFor({ width, height }: Size): Promise<Rect> {
    const { desktop, window: main } = this.shell
    return quickAskBounds(await desktop.displays(), main?.state, { width, height })
  }

  async #open(): Promise<DesktopWindow> {
    const { shell } = this
    const bounds = await this.#placeFor(SIZE)
    const { values, calls, listeners } = pageBridge(shell)
    // The embedded browser has its place in the main window.
    const { setBrowserBounds, setBrowserKeyboard, ...own } = calls
    const bridge = { values, calls: own, listeners }
    const wanted = { page: 'quickask', bounds, minimum: MINIMUM, bridge }
    return this.open(wanted, () => shell.core!.quickAsk.close())
  }
}

/** Over the upper middle of the main window, also where that is hidden; without one, of the first display. */
export function quickAskBounds(displays: Display[], main: WindowState | undefined, size: Size): Rect {
  const place = main?.bounds ?? displays[0]?.bounds ?? { x: 0, y: 0, ...size }
  const area = workAreaAt(displays, { x: place.x + place.width / 2, y: place.y + place.height / 2 })
  const over = !main || main.maximized ? area : place
  return keptInside(area, {
    x: over.x + (over.width - size.width) / 2,
    y: over.y + Math.max(LEAST_DROP, (over.height - size.height) / 4),
    ...size,
  })
}
