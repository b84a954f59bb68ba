import type { TitleButtons } from '../chromium/frame.ts'
import type { Size } from '../desktop.ts'
import { answer, eventMask, type XServer } from './server.ts'
import { shadowOf } from './shadow.ts'

/**
 * The engine's menu stands left of the window's buttons, of which some desktops show fewer than three. Left of it the
 * engine shows more at times, such as a sign that the page is enlarged.
 */
const MENU_WIDTH = 58
const MOST_BUTTONS_WIDTH = 94
const NORTH_EAST = 3

/** A patch in the title bar's colour: the engine's menu could turn the window into a browser's, or uninstall it. */
export function menuCover(server: XServer, window: number) {
  const { X } = server
  let patch: number | undefined
  let buttons: TitleButtons | undefined
  let buttonsWidth = MOST_BUTTONS_WIDTH
  let top = 0
  const windowSize = () => answer<Size>((done) => X.GetGeometry(window, done))

  async function place(): Promise<void> {
    if (!buttons) return
    const { width, height, color, pixelRatio } = buttons
    const [red, green, blue] = color
    const [shadow, size] = await Promise.all([shadowOf(server, window), windowSize()])
    top = shadow.top
    const all = width * pixelRatio
    buttonsWidth = Math.min(buttonsWidth, all / server.scale - MENU_WIDTH)
    const bounds = {
      x: size.width - shadow.right - Math.round(all),
      y: top,
      width: Math.round(all - buttonsWidth * server.scale),
      height: Math.round(height * pixelRatio),
    }
    const backgroundPixel = ((0xff << 24) | (red << 16) | (green << 8) | blue) >>> 0
    if (patch === undefined) {
      patch = X.AllocID()
      // What the pointer does here never reaches the engine.
      const { ButtonPress, ButtonRelease, PointerMotion } = eventMask
      const values = { winGravity: NORTH_EAST, eventMask: ButtonPress | ButtonRelease | PointerMotion }
      X.CreateWindow(patch, window, bounds.x, bounds.y, bounds.width, bounds.height, 0, 0, 0, 0, values)
      X.MapWindow(patch)
    }
    X.ConfigureWindow(patch, bounds)
    X.ChangeWindowAttributes(patch, { backgroundPixel })
    X.ClearArea(patch, 0, 0, 0, 0, 0)
    // A slow window manager may have resized the window in between.
    if ((await windowSize()).width !== size.width) await place()
  }

  return {
    /** How far below the window's upper edge it lies, with the shadow as it was then. */
    get top() {
      return top
    },
    /** Lies from now on beside these buttons. */
    put(beside: TitleButtons): Promise<void> {
      buttons = beside
      return place()
    },
    /** Without its shadow the window begins elsewhere. */
    follow(shadowTop: number): void {
      if (shadowTop !== top) void place().catch(() => {})
    },
  }
}
