import type { XEvent } from 'x11'
import { eventMask, type XServer } from './server.ts'

/** The first window of all takes longest: the engine gets to know the interface before it opens it. */
const PATIENCE = 60_000
/** A window that says nothing of itself for so long is none of ours. */
const SILENCE = 1000

/** The property that says whose a window is; its number never changes. */
const WM_CLASS = 67

/** What the engine calls a window with tabs and an address bar. */
const BROWSER = 'browser'

export type CatchWindow = (open: () => Promise<unknown>) => Promise<number>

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

  server.watch((event) => {
    const isNew = event.name === 'CreateNotify' && event.parent === root && !event.overrideRedirect
    if (isNew) void greet(event.wid).catch(() => {})
  })

  async function greet(id: number): Promise<void> {
    if ((await ownerOf(id)) !== name) return
    const role = await server.readBytes(id, 'WM_WINDOW_ROLE')
    if (expected || role.toString() === BROWSER) X.ReparentWindow(id, holder, 0, 0)
  }

  /** A window says whose it is soon after it was made. */
  async function ownerOf(id: number): Promise<string> {
    let stop = () => {}
    const told = new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, SILENCE)
      const stopWatching = server.watch(({ name, wid, atom }) => {
        if (name === 'PropertyNotify' && wid === id && atom === WM_CLASS) resolve()
      })
      stop = () => {
        clearTimeout(timer)
        stopWatching()
      }
    })
    X.ChangeWindowAttributes(id, { eventMask: eventMask.PropertyChange })
    const read = async () => (await server.readBytes(id, 'WM_CLASS')).toString().split('\0')[1]
    try {
      return (await read()) ?? (await told.then(read))
    } finally {
      stop()
      X.ChangeWindowAttributes(id, { eventMask: 0 })
    }
  }

  return async (open) => {
    expected = true
    let stop = () => {}
    const caught = new Promise<number>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('No window appeared.')), PATIENCE)
      const stopWatching = server.watch(({ name, event, wid }: XEvent) => {
        if (name === 'MapNotify' && event === holder) resolve(wid)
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
