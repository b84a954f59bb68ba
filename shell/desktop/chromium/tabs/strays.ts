import { BLANK_PAGE } from '../../../../common/browser.ts'
import type { Connection } from '../protocol.ts'
import type { ChromiumView } from './view.ts'

/** A page may open an empty window first, and give it an address a moment later. */
const PATIENCE = 3000

const MADE_BY_PAGE = /^(blob|data):/
const NEW_TAB = /^chrome:\/\/new-?tab/
const ENGINES_OWN = /^(chrome|view-source):/
const DEVELOPER_TOOLS = 'devtools:'

/**
 * Pages that the program did not open: popups, links for a new tab, the engine's own keys. Each is closed
 * before it has asked for anything, and the view that it came from is told where it was going.
 */
export function watchStrays(connection: Connection, views: ReadonlyMap<string, ChromiumView>) {
  /** Each with the view that it came from. A page of ours stands here until its id is known. */
  const strays = new Map<string, Promise<ChromiumView | undefined>>()
  let creating: Promise<unknown> = Promise.resolve()

  const windowOf = async (targetId: string) =>
    (await connection.send('Browser.getWindowForTarget', { targetId }).catch(() => null))?.windowId

  async function openerOf(targetId: string, openerId = ''): Promise<ChromiumView | undefined> {
    if (views.has(openerId)) return views.get(openerId)
    const windowId = await windowOf(targetId)
    return [...views.values()].find((view) => view.windowId === windowId)
  }

  function take(targetId: string, url?: string): boolean {
    const opener = strays.get(targetId)
    if (!opener) return false
    strays.delete(targetId)
    void opener.then(async (view) => {
      await connection.send('Target.closeTarget', { targetId }).catch(() => {})
      if (url) view?.emit('popup', url)
    })
    return true
  }

  function look(targetId: string, url: string): void {
    if (url.startsWith(DEVELOPER_TOOLS)) strays.delete(targetId)
    else if (MADE_BY_PAGE.test(url)) take(targetId, url)
    else if (ENGINES_OWN.test(url)) take(targetId, NEW_TAB.test(url) ? BLANK_PAGE : undefined)
  }

  const own = new Set<string>()
  connection.on('Target.targetCreated', ({ targetInfo: { targetId, type, url, openerId } }) => {
    if (type !== 'page' || own.has(targetId)) return
    strays.set(targetId, openerOf(targetId, openerId))
    look(targetId, url)
    setTimeout(() => void creating.then(() => take(targetId)), PATIENCE).unref()
  })
  connection.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => look(targetId, url))
  connection.on('Target.targetDestroyed', ({ targetId }) => own.delete(targetId))

  async function create(browserContextId?: string): Promise<string> {
    const page = { url: BLANK_PAGE, newWindow: true, background: true, browserContextId }
    const { targetId } = await connection.send('Target.createTarget', page)
    own.add(targetId)
    strays.delete(targetId)
    return targetId
  }

  return {
    take,
    createOwn(browserContextId?: string): Promise<string> {
      const created = create(browserContextId)
      creating = Promise.allSettled([creating, created]).then(() => {})
      return created
    },
  }
}
