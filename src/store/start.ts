import type { Chat } from '../../common/chats/chats.ts'
import type { StatePayload } from '../../common/state.ts'
import type { OpenTarget } from '../../common/tray.ts'
import { api, lookForReplies, lookForReply } from '../api/client.ts'
import { connectEvents, type EventHandlers } from '../api/events.ts'
import { fileKeyMade, isSidePage } from '../api/launch.ts'
import { shell } from '../api/shell.ts'
import { eventHandlers } from './events/handlers.ts'
import { joined } from './joined.ts'
import { discardPrivate } from './opening.ts'
import { readChat, rereadAll, type Showing, show } from './shown-chats.ts'
import { normalizeSplit, removeSplitPane } from './split.ts'
import { onEvents, type Slice, starts } from './state.ts'
import { LAST_CHAT, recall, remember, SIGNED_IN } from './storage.ts'

interface StartSlice {
  /** The state has loaded; until then the start screen shows. */
  ready: boolean
  /**
   * How the event stream is. "signed-out": the web front end no longer lets this person in. "restarted": the page
   * belongs to an earlier start of the program and is of no more use.
   */
  connection: 'connecting' | 'open' | 'closed' | 'signed-out' | 'restarted'
  /** The web-mode user; null on the desktop. */
  web: StatePayload['web'] | null
  /** Opens the event stream and returns what closes it. Called once, before `init`. */
  connect(): () => void
  /** Loads the state: at the start, and by itself after every break of the event stream. */
  init(): Promise<void>
  /** Shows what a clicked notice is about. */
  openTarget(target: OpenTarget): void
}

const STATUS_EVERY = 20_000
const LOAD_AGAIN = 2000

onEvents({ reply: ({ id }) => lookForReply(id) })

export const start: Slice<StartSlice> = (set, get) => {
  /** Settles when the event stream is open or has failed: nothing may happen unheard before the state is read. */
  let listening = Promise.resolve()
  /** Events that arrive while the state is read, which may be older than they are. */
  let held: (() => void)[] | undefined

  function heldBack(handlers: EventHandlers): EventHandlers {
    const entries = Object.entries(handlers) as [string, (data: unknown) => void][]
    return Object.fromEntries(
      entries.map(([name, handle]) => [
        name,
        (data: unknown) => (held ? void held.push(() => handle(data)) : handle(data)),
      ]),
    )
  }

  async function loadState(): Promise<void> {
    await Promise.all([listening, fileKeyMade])
    held = []
    try {
      const asked = api<StatePayload>(`/api/state${isSidePage ? '?side' : ''}`)
      const [payload, showing] = await Promise.all([
        asked,
        get().ready || isSidePage ? {} : firstChats(asked),
      ])
      // Somebody else has signed in, in another window, or has another role: nothing from before may stay here.
      if (get().ready && signedInAs(payload.web) !== signedInAs(get().web)) return location.reload()
      set((state) => {
        const taken = Object.assign({}, ...starts.map(({ take }) => take?.(payload, state)))
        const shown = show({ ...state, ...taken }, showing)
        const selectedProjectId = state.selectedProjectId ?? shown.chat?.projectId ?? null
        return { ...taken, ...shown, selectedProjectId, ready: true, web: payload.web ?? null }
      })
    } finally {
      const waiting = held
      held = undefined
      for (const handle of waiting) handle()
    }
  }

  /** While the event stream is open, nothing else asks for a state that did not arrive. */
  function loadAgain(): void {
    const { connection, init } = get()
    if (connection === 'open') init().catch(() => {})
  }

  /** Who started without a network has no list of models, and sees them by their ids. */
  async function lookAround(): Promise<void> {
    await get().refreshStatus()
    const { status, models, refreshModels } = get()
    if (status?.openrouter.connected && !models.openrouter.length) await refreshModels()
  }

  return {
    ready: false,
    connection: 'connecting',
    web: null,

    connect() {
      let close = () => {}
      listening = new Promise((resolve) => {
        close = connectEvents(heldBack(eventHandlers(set, get)), (state) => {
          resolve()
          if (state !== 'closed' && state !== 'signed-out') lookForReplies()
          if (state === 'reconnected')
            get()
              .init()
              .catch(() => {})
          // The desktop program gives its windows their new address by itself.
          else if (state === 'refused') set({ connection: shell() ? 'closed' : 'restarted' })
          else set({ connection: state })
        })
      })
      return close
    },

    init: joined(async () => {
      const isFirst = !get().ready
      await loadState().catch((error) => {
        setTimeout(loadAgain, LOAD_AGAIN)
        throw error
      })
      if (isFirst) {
        get().saveSplit()
        leaveToNextPerson(signedInAs(get().web))
        // Only the main page shows the status, and the small windows wait hidden all day.
        if (!isSidePage) setInterval(lookAround, STATUS_EVERY)
        // Whoever comes back to the window may just have started a model server.
        globalThis.addEventListener?.('focus', () => void (get().status?.local.up || get().refreshStatus()))
        for (const change of ['online', 'offline']) globalThis.addEventListener?.(change, get().reportNetwork)
        globalThis.addEventListener?.('pagehide', ({ persisted }) => {
          if (!shell() && !persisted) void discardPrivate(get().chat)
        })
      } else rereadAll(set, get)
      for (const { load, reload } of starts) {
        load?.(get()).catch(() => {})
        if (!isFirst) reload?.(get()).catch(() => {})
      }
    }),

    openTarget({ chatId, agentId, approvalId }) {
      const { setUi, openChat } = get()
      if (agentId) setUi({ right: 'agents', agentId })
      if (chatId) openChat(chatId).catch(() => {})
      else if (approvalId && !agentId) setUi({ right: 'agents' })
    },
  }
}

const signedInAs = (web: StatePayload['web'] | null) => (web ? `${web.user} ${web.org} ${web.role}` : null)

/** A browser has one sign-in for all its windows: what is sent from this one would now be somebody else's. */
function leaveToNextPerson(person: string | null): void {
  if (!person) return
  remember(SIGNED_IN, person)
  addEventListener('storage', ({ key, newValue }) => {
    if (key === SIGNED_IN && newValue !== person) location.reload()
  })
}

/** The chats that a starting page shows: those of the last time, as far as they still exist. */
async function firstChats(state: Promise<StatePayload>): Promise<Showing> {
  const read = (id: string) => new Promise<Chat | null>((done) => readChat(id, done).catch(() => done(null)))
  const last = recall(LAST_CHAT)
  // The last chat is read ahead of the state: nearly always it is shown.
  const early = last ? read(last) : undefined

  const { settings, chats, privateChats } = await state
  const exists = (id: string | null | undefined) => chats.some((chat) => chat.id === id)
  let split = normalizeSplit(settings.split)
  for (const id of split.chatIds) if (!exists(id)) split = removeSplitPane(split, id)

  if (!split.chatIds.length && exists(last)) split = { ...split, chatIds: [last!] }
  // Only in the desktop program does a private chat survive a reload of the page.
  const chatId = (shell() && privateChats?.[0]) || split.chatIds[split.focused]
  if (!chatId) return { split }

  const ids = [...new Set([...split.chatIds, chatId])]
  const loaded = (await Promise.all(ids.map((id) => (id === last ? early : read(id))))).filter(
    (chat) => !!chat,
  )
  return { split, loaded, chatId: loaded.some(({ id }) => id === chatId) ? chatId : null }
}

/** A web user who is not the owner of this PC has no access to its features. */
export const isLimitedWebUser = (web: StatePayload['web'] | null) => !!web && web.role !== 'super_admin'
