import type { Protocol } from 'devtools-protocol'
import { sleep } from '../../../common/time.ts'
import type { Display, Rect, ShowOptions, WindowState } from '../desktop.ts'
import type { Frame, WindowSystem } from './frame.ts'
import { UNSEEN } from './frame.ts'
import type { Session } from './protocol.ts'

/** The engine does not tell when a window changes. */
const LOOK_EVERY = 1000
/** The system changes a window in its own time. */
const STEP = 20
const PATIENCE = 1000

const HAS_FOCUS = 'document.hasFocus()'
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
    const set = (bounds: Protocol.Browser.Bounds) =>
      connection.send('Browser.setWindowBounds', { windowId, bounds })
    const read = async () => (await connection.send('Browser.getWindowBounds', { windowId })).bounds

    async function turn(windowState: Protocol.Browser.WindowState): Promise<void> {
      await set({ windowState })
      for (let waited = 0; waited < PATIENCE; waited += STEP) {
        if ((await read()).windowState === windowState) return
        await sleep(STEP)
      }
    }
    await turn('minimized')

    let state = { ...UNSEEN }

    async function look(): Promise<WindowState> {
      const [bounds, { result }] = await Promise.all([
        read(),
        session.send('Runtime.evaluate', { expression: HAS_FOCUS }),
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
      await turn('normal')
      if (maximized) await turn('maximized')
      if (focus) await session.send('Page.bringToFront')
      await look()
    }

    async function minimize(): Promise<void> {
      await turn('minimized')
      await look()
    }

    const frame: Frame = {
      get state() {
        return state
      },
      look,
      show,
      minimize,
      async place(bounds: Rect, maximized = state.maximized) {
        const { x, y, width, height } = bounds
        state.bounds = bounds
        if (state.hidden) state.maximized = maximized
        await turn('normal')
        await set({ left: x, top: y, width, height })
        if (state.hidden) await turn('minimized')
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
