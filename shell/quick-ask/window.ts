import { Limiter } from '../../common/limits.ts'
import { sleep } from '../../common/time.ts'
import type { DesktopWindow, Display, Rect, Size, WindowState } from '../desktop/desktop.ts'
import type { Shell } from '../shell.ts'
import { keptInside, openFloating, workAreaAt } from '../window/floating.ts'
import { pageBridge } from '../window/page-bridge.ts'

const SIZE: Size = { width: 680, height: 540 }
const MINIMUM: Size = { width: 420, height: 320 }
/** At least this far below the main window's top. */
const LEAST_DROP = 40
/** Milliseconds in which other programs draw again what was covered. */
const REPAINT = 250

/** Made when it is first shown. Hidden, it keeps its page with all that was typed, attached and answered. */
export class QuickAskWindow {
  window?: DesktopWindow
  #shell: Shell
  /** A second press may come while the window still opens. */
  #inTurn = new Limiter(1)
  #isOpening = false

  constructor(shell: Shell) {
    this.#shell = shell
  }

  isVisible(): boolean {
    return !!this.window && !this.window.state.hidden && !this.window.state.minimized
  }

  /** None of these three fails. */
  show = () => this.#step(() => this.#show())
  hide = () => this.#step(() => this.#hide())
  toggle = async () => {
    // Who presses again because nothing has come yet does not mean to close it.
    if (!this.#isOpening) await this.#step(() => (this.isVisible() ? this.#hide() : this.#show()))
  }

  /** Takes a picture of what lies behind the window. */
  withoutWindow<T>(capture: () => Promise<T>): Promise<T> {
    return this.#inTurn.run(async () => {
      const shown = this.isVisible() ? this.window : undefined
      const bounds = shown?.state.bounds
      await shown?.hide()
      try {
        await sleep(REPAINT)
        return await capture()
      } finally {
        await shown?.place(bounds!)
        await shown?.show({ focus: true })
      }
    })
  }

  #step(step: () => Promise<void>): Promise<void> {
    return this.#inTurn.run(step).catch((error) => console.error('The Quick Ask window failed:', error))
  }

  async #show(): Promise<void> {
    const { desktop, window: main, core } = this.#shell
    const { width, height } = this.window?.state.bounds ?? SIZE
    const bounds = quickAskBounds(await desktop.displays(), main?.state, { width, height })
    const window = (this.window ??= await this.#open(bounds))
    await window.place(bounds)
    await window.show({ focus: true })
    core!.quickAsk.open()
  }

  /** The system hands the keyboard back to the program that the person was in. */
  async #hide(): Promise<void> {
    await this.window?.hide()
    this.#shell.core!.quickAsk.close()
  }

  async #open(bounds: Rect): Promise<DesktopWindow> {
    const shell = this.#shell
    const { values, calls, listeners } = pageBridge(shell)
    // The embedded browser has its place in the main window.
    const { setBrowserBounds, setBrowserKeyboard, ...own } = calls
    const bridge = { values, calls: own, listeners }
    this.#isOpening = true
    const window = await openFloating(shell, { page: 'quickask', bounds, minimum: MINIMUM, bridge }).finally(
      () => {
        this.#isOpening = false
      },
    )
    window.on('closed', () => {
      this.window = undefined
      shell.core!.quickAsk.close()
    })
    return window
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
