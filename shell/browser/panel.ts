import type { BrowserBounds } from '../../common/browser.ts'
import type { Size } from '../desktop/desktop.ts'
import type { DaduvBrowser } from './browser.ts'

/** What tabs measure until the panel has been shown. */
const FIRST_SIZE: Size = { width: 1280, height: 800 }
const LARGEST: Size = { width: 1920, height: 1200 }
/** A panel of no more pixels counts as hidden. */
const TOO_SMALL = 10
/** Tabs out of sight take the panel's size once it has stopped changing. */
const SETTLED = 200
/** A panel that shows live pictures asks for the next one within this time. */
const WATCHED = 3000

/** The place where the shown tab is seen. The others have its size, so that no page moves when it is shown. */
export class Panel {
  size = FIRST_SIZE
  readonly #browser: DaduvBrowser
  #bounds: BrowserBounds | null = null
  #watchedAt = 0
  #settling?: NodeJS.Timeout

  constructor(browser: DaduvBrowser) {
    this.#browser = browser
  }

  get visible(): boolean {
    return !!this.#bounds || Date.now() - this.#watchedAt < WATCHED
  }

  setBounds(bounds: BrowserBounds | null): void {
    this.#bounds = bounds && isShown(bounds) ? { ...bounds, ...whole(bounds) } : null
    if (this.#bounds) this.#resize(this.#bounds)
    this.place(this.#browser.active)
  }

  /** Somebody looks at pictures of that size; the panel in the program's own window comes first. */
  watch(size: Size): void {
    this.#watchedAt = Date.now()
    if (!this.#bounds && isShown(size) && this.#resize(whole(size))) this.place(this.#browser.active)
  }

  place(tabId: string | null): void {
    const { tabs, active, shell } = this.#browser
    const view = tabs.get(tabId ?? '')?.view
    if (tabId === active && this.#bounds && shell.window) view?.show(shell.window, this.#bounds)
    else view?.hide(this.size)
  }

  /** Whether that is news. */
  #resize(wanted: Size): boolean {
    const width = Math.min(wanted.width, LARGEST.width)
    const height = Math.min(wanted.height, LARGEST.height)
    if (width === this.size.width && height === this.size.height) return false
    this.size = { width, height }
    clearTimeout(this.#settling)
    this.#settling = setTimeout(() => {
      for (const id of this.#browser.tabs.keys()) this.place(id)
    }, SETTLED).unref()
    return true
  }
}

const isShown = ({ width, height }: Size) => width > TOO_SMALL && height > TOO_SMALL
const whole = ({ width, height }: Size): Size => ({ width: Math.round(width), height: Math.round(height) })
