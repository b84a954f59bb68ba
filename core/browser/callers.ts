import type { App } from '../../common/app.ts'
import { ME, type TabIdentity } from '../../common/browser.ts'
import type { CallerContext } from '../../common/tools.ts'
import type { Browser } from './browser.ts'

const TITLE_SHOWN = 24

/** A chat or an agent in the browser. */
interface Caller {
  /** Whom the caller signs in as, until it names somebody else. */
  identityId: string
  /** The caller's tab as each identity, by the identity's id. */
  tabs: Map<string, string>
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

export function callerOf(browser: Browser, { agentId, chatId, agentName }: CallerContext): Caller {
  const key = agentId ? `agent:${agentId}` : chatId ? `chat:${chatId}` : `caller:${agentName || 'assistant'}`
  return callers.getOrInsert(browser, new Map()).getOrInsert(key, { identityId: ME.id, tabs: new Map() })
}

/** What the caller's tabs are marked with. */
export function labelOf(app: App, { agentId, chatId, agentName }: CallerContext): string {
  if (agentId) return agentName || 'Agent'
  if (!chatId) return agentName || 'Assistant'
  const title = app.store.getChat(chatId)?.title
  return title && title !== 'New chat' ? `Chat: ${title.slice(0, TITLE_SHOWN)}` : 'Chat'
}

/** The open tab that a chat or agent works in now. */
export function callerTab(app: App, ctx: CallerContext): string | null {
  const { browser } = app.bridge
  if (!browser) return null
  const { tabs, identityId } = callerOf(browser, ctx)
  const tabId = tabs.get(identityId)
  return tabId && browser.tabs.has(tabId) ? tabId : null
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
  caller.identityId = browser.tabs.get(tabId)!.identity.id
  caller.tabs.set(caller.identityId, tabId)
  return tabId
}

/** Opens a further tab for the caller, in the background, and makes it the one that it works in. */
export function openOwnTab(app: App, ctx: CallerContext, identity: TabIdentity, url?: string): string {
  const browser = browserOf(app)
  const tabId = browser.newTab(url, labelOf(app, ctx), { background: true, identity })
  openers.set(browser.tabs.get(tabId)!, { chatId: ctx.chatId, agentId: ctx.agentId })
  return adoptTab(browser, ctx, tabId)
}

/** The tabs that these agents have opened, but for one that the person has taken over. */
export function closeTabsOfAgents({ bridge: { browser } }: App, agents: { id: string }[]): void {
  if (!browser) return
  const ids = new Set(agents.map(({ id }) => id))
  for (const [id, tab] of browser.tabs)
    if (ids.has(openers.get(tab)?.agentId ?? '') && !browser.isTakenOver(id)) browser.closeTab(id)
}

/** A private chat that ends takes its tabs with it. */
export function closeTabsOfPrivateChats(app: App): void {
  app.store.watchChats({
    deleted(chatId, wasPrivate) {
      const { browser } = app.bridge
      if (!wasPrivate || !browser) return
      for (const [id, tab] of browser.tabs) if (openers.get(tab)?.chatId === chatId) browser.closeTab(id)
    },
  })
}
