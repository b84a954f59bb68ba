import type { App } from '../../common/app.ts'
import { Limiter } from '../../common/limits.ts'
import type { ScreenImage } from '../bridge.ts'
import type { DesktopElement } from './controls/elements.ts'
import type { Bounds, ScreenEntry } from './displays.ts'
import type { LastFront } from './input/front-window.ts'

/** What was last seen of this PC's screen. There is one screen and one keyboard, so all chats and agents share it. */
export class Screen {
  app: App
  /** The displays of the latest capture, by which a pixel of a screenshot becomes a place on the desktop. */
  lastScreens: ScreenEntry[] = []
  /** The controls as a model was last told them. */
  lastSnapshot: DesktopElement[] = []
  /** The name of the window that they are in; empty for the one that was in front. */
  lastSnapshotWindow = ''
  /** Two calls at once would type into each other's words. */
  keyboard = new Limiter(1)
  /** When a model last typed or clicked. */
  lastInput = 0
  /** Nothing once a model has looked at the screen again. */
  lastFront?: LastFront
  /** One look at a time: the first to end would bring our windows back over the screen of the others. */
  #behind = new Limiter(1)
  quitting = new AbortController()

  constructor(app: App) {
    this.app = app
  }

  /** Nobody is asked to allow a look at what is not there. */
  assertScreen(): void {
    if (this.app.bridge.hasScreen === false) throw new Error('Screen capture needs the desktop app.')
  }

  /** A picture of every display, as the person's other programs fill it. */
  capture(stop?: AbortSignal): Promise<ScreenImage[]> {
    return this.behindWindows(() => this.#capture(), { stop })
  }

  async #capture(): Promise<ScreenImage[]> {
    const shots = await this.app.bridge.captureScreen()
    if (shots.length && shots.every(({ display }) => display))
      this.lastScreens = shots.map(({ width, height, display }) => ({ width, height, display }))
    return shots
  }

  /** A display that came or went has moved the others, and a click would land elsewhere. */
  async assertSameDisplays(): Promise<void> {
    const now = await this.app.bridge.displays?.()
    const placeOf = ({ x, y, width, height }: Bounds) => [x, y, width, height].join()
    const isSame =
      !now ||
      now.map(({ bounds }) => placeOf(bounds)).join() ===
        this.lastScreens.map(({ display }) => placeOf(display)).join()
    if (!isSame) throw new Error('the displays have changed since the last screenshot: take a new one first')
  }

  /** Looks once where the displays lie, unless a screenshot has told it. The pictures go nowhere. */
  async findDisplays(): Promise<void> {
    if (!this.lastScreens.length) await this.#capture()
  }

  /** The work must not ask for this again: it would wait for itself. What was stopped while it waited moves nothing. */
  behindWindows<T>(
    work: (signal: AbortSignal) => Promise<T>,
    { usesPointer, stop }: { usesPointer?: boolean; stop?: AbortSignal } = {},
  ): Promise<T> {
    const { bridge } = this.app
    return this.#behind.run(() => {
      stop?.throwIfAborted()
      return bridge.withoutWindows?.(work, usesPointer) ?? work(new AbortController().signal)
    })
  }

  /** Ends the input under way, and waits until it has let go of every key. */
  stop(): Promise<void> {
    this.quitting.abort()
    return this.keyboard.run(() => {})
  }
}
