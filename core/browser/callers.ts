import type { App } from '../../common/app.ts'
import { ME, type TabIdentity } from '../../common/browser.ts'
import type { CallerContext } from '../../common/tools.ts'
import type { Browser, OpenTab } from './browser.ts'

const TITLE_SHOWN = 24

/** A chat or an agent in the browser. */
interface Caller {
  /** Whom the caller signs in as, until it names somebody else. */
  identityId: string
  /** The caller's tab as each identity, by the identity's id. Before a popup stand the tabs to go back to. */
  tabs: Map<string, string[]>
  /** The tab that the caller works in, and since when. */
  place?: { tabId: string | null; since: number }
  /** A popup that the caller has left for another tab, though it is still open. */
  leftPopup?: string
  /** The caller's last picture, by which one that shows nothing new is known. */
  lastPicture?: string
}

const callers = new WeakMap<Browser, Map<string, Caller>>()
/** Who opened a tab. An agent's is also that of its chat. */
const openers = new WeakMap<object, Pick<CallerContext, 'chatId' | 'agentId'>>()

export function browserOf(app: App): Browser {
  if (!app.bridge.browser) throw new Error('The DADUV Browser needs the Brennic AI desktop app.')
  return app.bridge.browser
}

const keyOf = ({ agentId, chatId, agentName }: CallerContext) =>
  agentId ? `agent:${agentId}` : chatId ? `chat:${chatId}` : `caller:${agentName || 'assistant'}`

export const callerOf = (browser: Browser, ctx: CallerContext): Caller =>
  callers.getOrInsert(browser, new Map()).getOrInsert(keyOf(ctx), { identityId: ME.id, tabs: new Map() })

/** What the caller's tabs are marked with. */
export function labelOf(app: App, { agentId, chatId, agentName }: CallerContext): string {
  if (agentId) return agentName || 'Agent'
  if (!chatId) return agentName || 'Assistant'
  const title = app.store.getChat(chatId)?.title
  return title && title !== 'New chat' ? `Chat: ${title.slice(0, TITLE_SHOWN)}` : 'Chat'
}

/** The newest popup that this tab's page has opened, and that is still open. */
const popupOf = (browser: Browser, tabId: string): string | undefined =>
  [...browser.tabs.values()].findLast(({ opener }) => opener?.id === tabId)?.id

/**
 * The open tab that a chat or agent works in now. A popup takes the place of the page that opened it, such as a
 * form, until it closes or the caller switches back.
 */
export function callerTab(app: App, ctx: CallerContext): string | null {
  const { browser } = app.bridge
  if (!browser) return null
  const caller = callerOf(browser, ctx)
  const path = caller.tabs.get(caller.identityId) ?? []
  while (path.length && !browser.tabs.has(path.at(-1)!)) path.pop()
  // In one that the person has opened during a takeover, they are at work themselves.
  const popup = path.length && !browser.isTakenOver(path.at(-1)) && popupOf(browser, path.at(-1)!)
  if (popup && popup !== caller.leftPopup) path.push(popup)
  const tabId = path.at(-1) ?? null
  if (caller.place?.tabId !== tabId) caller.place = { tabId, since: Date.now() }
  return tabId
}

/**
 * Up to when the caller had seen the page for which it gives a number; nothing when it means the page as it was
 * last read. A number that it gave in another tab means nothing here.
 */
export function seenAt(browser: Browser, ctx: CallerContext): number | undefined {
  const { since = 0 } = callerOf(browser, ctx).place ?? {}
  return ctx.answeredAt && ctx.answeredAt < since ? 0 : ctx.answeredAt
}

/** Whom the caller signs in as from now on: the one that it names, else as before. */
export function chooseIdentity(app: App, ctx: CallerContext, named?: string): TabIdentity {
  const caller = callerOf(browserOf(app), ctx)
  const identity = app.identities?.get(named || caller.identityId)
  if (named && !identity) {
    throw new Error(`No browser identity named "${named}". Use browser_identities to list them.`)
  }
  caller.identityId = (identity ?? ME).id
  return identity ?? ME
}

/** From now on the caller works in that tab, as whoever is signed in there. */
export function adoptTab(browser: Browser, ctx: CallerContext, tabId: string): string {
  const caller = callerOf(browser, ctx)
  const { identity, opener } = browser.tabs.get(tabId)!
  caller.identityId = identity.id
  const path = caller.tabs.get(identity.id) ?? []
  caller.tabs.set(identity.id, [...path.slice(0, path.indexOf(opener?.id ?? '') + 1), tabId])
  caller.leftPopup = popupOf(browser, tabId)
  return tabId
}

/** The caller has given its answer. */
export async function finishInBrowser(app: App, ctx: CallerContext): Promise<void> {
  const { browser } = app.bridge
  const tabId = browser && callers.get(browser)?.has(keyOf(ctx)) && callerTab(app, ctx)
  if (tabId) await browser.finish(tabId).catch(() => {})
}

/** Opens a further tab for the caller, in the background, and makes it the one that it works in. */
export function openOwnTab(app: App, ctx: CallerContext, identity: TabIdentity, url?: string): string {
  const browser = browserOf(app)
  const tabId = browser.newTab(url, labelOf(app, ctx), { background: true, identity })
  openers.set(browser.tabs.get(tabId)!, { chatId: ctx.chatId, agentId: ctx.agentId })
  return adoptTab(browser, ctx, tabId)
}

/** A popup goes with the tab that it came from. */
const openerOf = (tab: OpenTab): Pick<CallerContext, 'chatId' | 'agentId'> | undefined =>
  openers.get(tab) ?? (tab.opener && openerOf(tab.opener))

/** The tabs that these agents have opened, but for one that the person has taken over. */
export function closeTabsOfAgents({ bridge: { browser } }: App, agents: { id: string }[]): void {
  if (!browser) return
  const ids = new Set(agents.map(({ id }) => id))
  for (const [id, tab] of browser.tabs)
    if (ids.has(openerOf(tab)?.agentId ?? '') && !browser.isTakenOver(id)) browser.closeTab(id)
}

/** A private chat that ends takes its tabs with it. */
export function closeTabsOfPrivateChats(app: App): void {
  app.store.watchChats({
    deleted(chatId, wasPrivate) {
      const { browser } = app.bridge
      if (!wasPrivate || !browser) return
      const tabs = [...browser.tabs.values()].filter((tab) => openerOf(tab)?.chatId === chatId)
      if (tabs.length) browser.dropCachedPages()
      for (const { id } of tabs) browser.closeTab(id)
    },
  })
}
