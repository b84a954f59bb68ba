import { EventEmitter } from 'node:events'
import { eventMask, type XServer } from './server.ts'

/** A window that says nothing of itself for so long is none of ours. On a busy machine the engine takes a while. */
const SILENCE = 30_000

/** The property that says whose a window is; its number never changes. */
const WM_CLASS = 67

/** One lookout for each server: two at the same window would cancel each other's wish to hear of it. */
const lookouts = new WeakMap<XServer, EventEmitter>()

/** Tells of each new window of the class `name` and of its role, before the window manager has seen it. */
export function onNewWindow(server: XServer, name: string, greet: (id: number, role: string) => void): void {
  lookouts.getOrInsertComputed(server, lookOut).on(`class ${name}`, greet)
}

function lookOut(server: XServer): EventEmitter {
  const news = new EventEmitter()
  async function announce(id: number): Promise<void> {
    const event = `class ${await ownerOf(server, id)}`
    if (news.listenerCount(event)) news.emit(event, id, String(await server.readBytes(id, 'WM_WINDOW_ROLE')))
  }
  server.watch(({ name, wid, parent, overrideRedirect }) => {
    if (name === 'CreateNotify' && parent === server.root && !overrideRedirect) announce(wid).catch(() => {})
  })
  return news
}

/** A window says whose it is soon after it was made. */
async function ownerOf(server: XServer, id: number): Promise<string> {
  const { X } = server
  const told = server
    .next(SILENCE, ({ name, wid, atom }) => name === 'PropertyNotify' && wid === id && atom === WM_CLASS)
    .catch(() => {})
  X.ChangeWindowAttributes(id, { eventMask: eventMask.PropertyChange })
  const read = async () => (await server.readBytes(id, 'WM_CLASS')).toString().split('\0')[1]
  try {
    return (await read()) ?? (await told.then(read))
  } finally {
    X.ChangeWindowAttributes(id, { eventMask: 0 })
  }
}
