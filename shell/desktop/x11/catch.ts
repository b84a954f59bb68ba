import type { XEvent } from 'x11'
import { onNewWindow } from './new-windows.ts'
import { eventMask, type XServer } from './server.ts'

/** The first window of all takes longest: the engine gets to know the interface before it opens it. */
const PATIENCE = 60_000

/** What the engine calls a window with tabs and an address bar. */
const BROWSER = 'browser'

type CatchWindow = (open: () => Promise<unknown>) => Promise<number>

/**
 * Stands between the engine and the window manager. New windows of the class `name` are taken away before
 * anybody sees them: those that the program opens are handed over hidden and loaded, to be shown when they
 * are ready; bare browser windows never come out.
 */
export function windowCatcher(server: XServer, name: string): CatchWindow {
  const { X, root } = server
  const holder = X.AllocID()
  X.CreateWindow(holder, root, 0, 0, 1, 1, 0, 0, 0, 0, {
    overrideRedirect: true,
    eventMask: eventMask.SubstructureNotify,
  })
  let expected = false

  onNewWindow(server, name, (id, role) => {
    if (expected || role === BROWSER) X.ReparentWindow(id, holder, 0, 0)
  })

  return async (open) => {
    expected = true
    let stop = () => {}
    const caught = new Promise<number>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('No window appeared.')), PATIENCE)
      const stopWatching = server.watch(({ name, event, wid, parent }: XEvent) => {
        if (event !== holder) return
        if (name === 'MapNotify') resolve(wid)
        // A busy window manager gets to the engine's wish to show it only now, and takes it out of the holder.
        if (name === 'ReparentNotify' && parent !== holder) {
          X.ReparentWindow(wid, holder, 0, 0)
          X.MapWindow(wid)
        }
      })
      stop = () => {
        clearTimeout(timer)
        stopWatching()
      }
    })
    try {
      const [id] = await Promise.all([caught, open()])
      X.UnmapWindow(id)
      X.ReparentWindow(id, root, 0, 0)
      return id
    } finally {
      expected = false
      stop()
    }
  }
}
