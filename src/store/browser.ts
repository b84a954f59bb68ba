import { type BrowserState, MAX_TRACE_ENTRIES, type TraceEntry } from '../../common/browser.ts'
import { errorText } from '../../common/errors.ts'
import { api, post } from '../api/client.ts'
import { shell } from '../api/shell.ts'
import { isTypingTarget } from '../components/widgets/typing.ts'
import { ELEMENT_IDS } from '../constants.ts'
import {
  type AppState,
  atStart,
  type GetState,
  onEvents,
  type Patch,
  type SetState,
  type Slice,
} from './state.ts'

/** What happened in one tab. */
interface Timeline {
  entries: TraceEntry[]
  /** The person holds the tab. */
  takenOver: boolean
  /** What the person changed when they last held the tab. */
  note: string
}

interface BrowserCommand {
  action: 'navigate' | 'new' | 'switch' | 'close' | 'back' | 'forward' | 'reload'
  url?: string
  tabId?: string
}

interface BrowserSlice {
  browser: BrowserState
  /** The person asked for the start view; without tabs it shows in any case. */
  browserStartView: boolean
  /** Since the last question the panel has opened by itself, was offered, or was closed. */
  browserOffered: boolean
  /** What happened in the tabs that the panel has shown, by the tab's id. */
  browserTimelines: Record<string, Timeline | undefined>
  refreshBrowser(): Promise<void>
  loadTimeline(tabId: string): Promise<void>
  commandBrowser(command: BrowserCommand): Promise<void>
  /** Opens a tab of the person's own, and the panel with it. */
  openBrowser(url: string, identity: string): Promise<void>
  /** Shows an address in the panel, in its tab if it has one. Tells of a failure itself. */
  navigateBrowser(url: string): void
  setTakenOver(tabId: string, takenOver: boolean): Promise<void>
  /** Until the next question the panel opens only for the person. */
  noteBrowserClosed(): void
  /** The person is at the panel: for a while no agent's tab takes the place of theirs. */
  noteBrowserUse(): void
}

/** Milliseconds between two notes that the person is still there. */
const USE_NOTED = 5000

export const NO_TIMELINE: Timeline = { entries: [], takenOver: false, note: '' }
const NO_TABS: BrowserState = { tabs: [], active: null, visible: false, driver: null }

const withTimeline = ({ browserTimelines }: AppState, tabId: string, news: Partial<Timeline>): Patch => ({
  browserTimelines: { ...browserTimelines, [tabId]: { ...NO_TIMELINE, ...browserTimelines[tabId], ...news } },
})

atStart({
  async load({ ui, refreshBrowser, loadTimeline, browser }) {
    // The page that this one replaces may have left a tab lying over the window.
    if (ui.right !== 'browser') return shell()?.setBrowserBounds?.(null)
    await Promise.all([refreshBrowser(), browser.active && loadTimeline(browser.active)])
  },
})

/**
 * Opens the panel because an answer browses. Whoever writes elsewhere is left alone, and so is who has closed it
 * since the question.
 */
function showBrowser(set: SetState, get: GetState, isNeeded = false): void {
  const { ui, browserOffered, setUi, toast } = get()
  if (ui.right === 'browser' || (browserOffered && !isNeeded)) return
  set({ browserOffered: true })
  const open = () => {
    // A chat that opens the panel means its page. Whoever has it open may be at the start view.
    set({ browserStartView: false })
    setUi({ right: 'browser' })
  }
  if (!isWritingElsewhere()) open()
  else toast('The assistant is at work in the browser.', 'info', { action: { label: 'Show', run: open } })
}

/** Also while somebody chooses among the buttons of a form. */
function isWritingElsewhere(): boolean {
  const focused = globalThis.document?.activeElement
  if (!focused || focused.id === ELEMENT_IDS.composer) return false
  return isTypingTarget(focused) || !!focused.closest('form')
}

onEvents({
  'browser.state': (browser, set) => set({ browser }),
  'browser.show': (_, set, get) => showBrowser(set, get),
  // A new question may open the panel again.
  'chat.busy': ({ busy }, set) => {
    if (busy) set({ browserOffered: false })
  },
  // The person is asked about a form, which the start view must not hide.
  'approval.request': ({ tool }, set, get) => {
    if (tool !== 'signup_submit' && tool !== 'signup_needs_you') return
    set({ browserStartView: false })
    showBrowser(set, get, true)
  },
  'browser.trace': ({ tabId, entry }, set, get) => {
    const entries = get().browserTimelines[tabId]?.entries
    if (!entries || entry.id === 'handover' || entries.some(({ id }) => id === entry.id)) return
    set((state) => withTimeline(state, tabId, { entries: [...entries, entry].slice(-MAX_TRACE_ENTRIES) }))
  },
  'browser.takeover': ({ tabId, takenOver, note = '' }, set, get) => {
    set((state) => withTimeline(state, tabId, { takenOver, note }))
    if (takenOver) showBrowser(set, get, true)
  },
})

export const browser: Slice<BrowserSlice> = (set, get) => {
  /** A reply that an event has overtaken is older than it; and another event follows every change. */
  async function ask(path: string, body?: object): Promise<BrowserState> {
    const before = get().browser
    const reply = await api<BrowserState>(`/api/browser/${path}`, body && { method: 'POST', body })
    if (get().browser === before) set({ browser: { ...NO_TABS, ...reply } })
    return reply
  }

  let noted = 0
  return {
    browser: NO_TABS,
    browserStartView: false,
    browserOffered: false,
    browserTimelines: {},

    refreshBrowser: async () => void (await ask('state').catch(() => {})),

    async loadTimeline(tabId) {
      set((state) => withTimeline(state, tabId, {}))
      const before = get().browserTimelines[tabId]
      const reply = await api<Timeline>(`/api/browser/timeline?${new URLSearchParams({ tabId })}`).catch(
        () => null,
      )
      if (get().browserTimelines[tabId] !== before) return get().loadTimeline(tabId)
      if (reply)
        set((state) => withTimeline(state, tabId, { entries: reply.entries, takenOver: reply.takenOver }))
    },

    async commandBrowser(command) {
      if (command.action !== 'close') set({ browserStartView: false })
      const { tabs } = await ask('command', command)
      // The page of a tab that is not closed yet asks something.
      if (tabs.some(({ id }) => id === command.tabId)) set({ browserStartView: false })
    },

    async openBrowser(url, identity) {
      await ask('open', { url, identity })
      set({ browserStartView: false })
      get().setUi({ right: 'browser' })
    },

    navigateBrowser(url) {
      const { browser, commandBrowser, setUi, toast } = get()
      setUi({ right: 'browser' })
      const action = browser.tabs.length ? 'navigate' : 'new'
      commandBrowser({ action, url }).catch((error) => toast(errorText(error), 'bad'))
    },

    setTakenOver: (tabId, takenOver) =>
      post(`/api/browser/${takenOver ? 'takeover' : 'handover'}`, { tabId }),

    noteBrowserClosed: () => set({ browserOffered: true }),

    noteBrowserUse() {
      if (Date.now() - noted < USE_NOTED) return
      noted = Date.now()
      // A command without an action says only that the person is there.
      post('/api/browser/command').catch(() => {})
    },
  }
}
