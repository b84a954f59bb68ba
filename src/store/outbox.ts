import type { OutboxItem } from '../../common/outbox.ts'
import { api, post } from '../api/client.ts'
import { refresher } from './joined.ts'
import { answeringModel } from './model-reach.ts'
import { type AppState, atStart, onEvents, type Slice } from './state.ts'

interface OutboxSlice {
  /** What waits until the PC is online, in the order in which it goes out. */
  outbox: OutboxItem[]
  online: boolean
  refreshOutbox(): Promise<void>
  /** Tells the core whether this PC has a network: only the page hears of that. Never fails. */
  reportNetwork(): Promise<void>
  enqueueOutbox(
    kind: OutboxItem['kind'],
    chatId: string | null,
    payload: Record<string, unknown>,
  ): Promise<{ ok: true; item?: OutboxItem; duplicate?: true }>
}

atStart({ load: (state) => state.reportNetwork() })
onEvents({
  // Members of an organisation get no event of the outbox, and would go on seeing what has long been sent.
  'msg.done'(_, __, get) {
    if (get().outbox.length) void get().refreshOutbox()
  },
})

const pageIsOnline = () => navigator.onLine !== false

/** The outbox lies with the core: who works from elsewhere reaches neither without a network. */
export const isCutOff = ({ web }: AppState): boolean => !!web && !pageIsOnline()

/** A model on this PC needs no network. And the outbox is a file, where nothing private may stand. */
export const waitsForNetwork = (state: AppState, chatId: string | null): boolean =>
  !state.online &&
  !isCutOff(state) &&
  answeringModel(state, chatId)?.provider !== 'local' &&
  !state.paneChats[chatId ?? '']?.private

export const outbox: Slice<OutboxSlice> = (set, get) => ({
  outbox: [],
  online: pageIsOnline(),

  refreshOutbox: refresher(async () => {
    const { items, online } = await api<{ items?: OutboxItem[]; online?: boolean }>('/api/outbox')
    set({ outbox: items ?? [], online: online !== false && pageIsOnline() })
  }),

  reportNetwork: refresher(async () => {
    // A network that is just back may still fail the first request, and no event tells of the next moment.
    set({ online: pageIsOnline() })
    // A web user's network is not the PC's.
    if (!get().web) await post('/api/outbox/online', { online: pageIsOnline() })
    await get().refreshOutbox()
  }),

  async enqueueOutbox(kind, chatId, payload) {
    const reply = await post('/api/outbox', { kind, chatId, payload })
    void get().refreshOutbox()
    return reply
  },
})
