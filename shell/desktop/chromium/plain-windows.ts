import type { Display, Rect, ShowOptions, WindowState } from '../desktop.ts'
import type { Frame, WindowSystem } from './frame.ts'
import type { Session } from './protocol.ts'

/** The engine does not tell when a window changes. */
const LOOK_EVERY = 1000

const TO_FRONT = 'document.hasFocus()'
const SCREEN = `({
  width: screen.width, height: screen.height, scale: devicePixelRatio,
  area: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
})`

/**
 * Windows where only the engine itself can handle them: they are minimised instead of hidden, and the system
 * decides whether a new one takes the keyboard.
 */
export function plainWindows(): { system: WindowSystem; displays(): Promise<Display[]> } {
  let page: Session | undefined

  const system: WindowSystem = async ({ connection, launch, changed }) => {
    const targetId = await launch()
    const session = await connection.attach(targetId)
    page = session
    const { windowId } = await connection.send('Browser.getWindowForTarget', { targetId })
    const set = (bounds: object) => connection.send('Browser.setWindowBounds', { windowId, bounds })
    await set({ windowState: 'minimized' })

    let state: WindowState = {
      bounds: { x: 0, y: 0, width: 0, height: 0 },
      maximized: false,
      minimized: false,
      hidden: true,
      focused: false,
    }

    async function look(): Promise<WindowState> {
      const [{ bounds }, { result }] = await Promise.all([
        connection.send('Browser.getWindowBounds', { windowId }),
        session.send('Runtime.evaluate', { expression: TO_FRONT }),
      ])
      const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds
      const minimized = windowState === 'minimized'
      const seen: WindowState = {
        bounds: windowState === 'normal' ? { x: left, y: top, width, height } : state.bounds,
        maximized: minimized ? state.maximized : windowState === 'maximized',
        minimized: minimized && !state.hidden,
        hidden: minimized && state.hidden,
        focused: !minimized && result.value === true,
      }
      const isNews = JSON.stringify(seen) !== JSON.stringify(state)
      state = seen
      if (isNews) changed()
      return state
    }
    const timer = setInterval(() => look().catch(() => {}), LOOK_EVERY).unref()

    async function show({ focus, maximized = state.maximized, minimized }: ShowOptions): Promise<void> {
      state.hidden = false
      state.maximized = maximized
      if (minimized && !focus) return
      await set({ windowState: 'normal' })
      if (maximized) await set({ windowState: 'maximized' })
      if (focus) await session.send('Page.bringToFront')
      await look()
    }

    async function minimize(): Promise<void> {
      await set({ windowState: 'minimized' })
      await look()
    }

    const frame: Frame = {
      get state() {
        return state
      },
      look,
      show,
      minimize,
      async place(bounds: Rect) {
        const { x, y, width, height } = bounds
        state.bounds = bounds
        await set({ windowState: 'normal' })
        await set({ left: x, top: y, width, height })
        if (state.hidden) await set({ windowState: 'minimized' })
      },
      async hide() {
        state.hidden = true
        await minimize()
      },
      release: () => clearInterval(timer),
    }
    return { targetId, frame }
  }

  return {
    system,
    /** The one that the window is on; others are not to be seen from here. */
    async displays() {
      const seen = await page?.send('Runtime.evaluate', { expression: SCREEN, returnByValue: true })
      if (!seen) return []
      const { width, height, scale, area } = seen.result.value
      return [{ name: 'Screen', bounds: { x: 0, y: 0, width, height }, workArea: area, scaleFactor: scale }]
    },
  }
}
