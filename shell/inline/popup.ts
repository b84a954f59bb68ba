import { errorText } from '../../common/errors.ts'
import type { ScreenSelection } from '../../common/inline.ts'
import type {
  Desktop,
  DesktopWindow,
  Display,
  PageBridge,
  Point,
  Rect,
  SelectionInFront,
  Size,
} from '../desktop/desktop.ts'
import { keptInside, workAreaAt } from '../desktop/work-area.ts'
import { openFromTray } from '../tray/actions.ts'
import { FloatingWindow } from '../window/floating.ts'
import { pageBridge } from '../window/page-bridge.ts'

const INLINE_WINDOW: Size = { width: 420, height: 480 }
const MINIMUM: Size = { width: 320, height: 320 }
const BESIDE_POINTER = 16
const UNKNOWN_POINTER: Point = { x: 200, y: 200 }
const NOTHING: SelectionInFront = { text: '' }

const inFront = ({ readSelection, readClipboard }: Desktop): Promise<SelectionInFront> =>
  readSelection?.() ??
  readClipboard().then(
    (text) => ({ text }),
    () => NOTHING,
  )

/**
 * Opens beside the pointer on what is selected in any program. Only a press reads the selection. Between two
 * presses the window waits hidden and empty: a new one would take a second each time.
 */
export class InlinePopup extends FloatingWindow {
  #selection: ScreenSelection = NOTHING

  /** Never fails: the interface is told why no popup came. */
  trigger = (): Promise<void> =>
    this.inTurn
      .run(() => this.#show())
      .catch((error) => {
        this.shell.core!.events.emit('inline.error', { code: 'popup_failed', error: errorText(error) })
      })

  close = (): Promise<void> => this.inTurn.run(() => this.#hide())

  /** Makes the window ahead of the first press. */
  prepare = (): Promise<void> =>
    this.inTurn.run(async () => {
      if (!this.window) await (await this.#open(inlineWindowBounds([], UNKNOWN_POINTER))).hide()
    })

  async #show(): Promise<void> {
    const { shell } = this
    const { desktop } = shell
    const [main, point = UNKNOWN_POINTER, displays, { later, ...selection }] = await Promise.all([
      shell.window?.readState(),
      desktop.pointer(),
      desktop.displays(),
      inFront(desktop),
    ])
    // The main window has the same card on the same keys, which a global shortcut keeps from it.
    if (main?.focused) {
      shell.window!.send('onInlineSelection', selection)
      return this.#hide()
    }

    const bounds = inlineWindowBounds(displays, point)
    // Pressed again in the popup, the keys still mean what was selected behind it.
    const isOpen = (await this.window?.readState())?.focused
    this.#hand(isOpen ? this.#selection : selection)
    const window = this.window ?? (await this.#open(bounds))
    await window.place(bounds)
    await window.show({ focus: true })
    if (later && !isOpen) this.#hand(await later())
    shell.core!.events.emit('inline.popup', { point, at: Date.now() })
  }

  async #hide(): Promise<void> {
    await this.window?.hide()
    this.#hand(NOTHING)
  }

  /** The page starts afresh on it, and stops an answer that it was waiting for. */
  #hand(selection: ScreenSelection): void {
    this.#selection = selection
    this.window?.send('onInlineSelection', selection)
  }

  #open(bounds: Rect): Promise<DesktopWindow> {
    const wanted = {
      page: 'inline',
      bounds,
      minimum: MINIMUM,
      bridge: this.#bridge(),
      loaded: (window: DesktopWindow) => window.send('onInlineSelection', this.#selection),
    }
    return this.open(wanted, () => (this.#selection = NOTHING))
  }

  /** No more than a window without a frame needs. */
  #bridge(): PageBridge {
    const { values, calls } = pageBridge(this.shell)
    return {
      values,
      calls: {
        copyText: calls.copyText,
        inlineClose: this.close,
        inlineOpenChat: (chatId: string) => openFromTray(this.shell, { chatId }),
      },
      listeners: ['onInlineSelection'],
    }
  }
}

export const inlineWindowBounds = (displays: Display[], point: Point): Rect =>
  keptInside(workAreaAt(displays, point), {
    x: point.x + BESIDE_POINTER,
    y: point.y + BESIDE_POINTER,
    ...INLINE_WINDOW,
  })
