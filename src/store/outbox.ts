import type { OutboxItem } from '../../common/outbox.ts'
import { api } from '../api/client.ts'
import { refresher } from './joined.ts'
import { atStart, type Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends OutboxSlice {}
}

export interface OutboxSlice {
  /** What waits until the PC is online, in the order in which it goes out. */
  outbox: OutboxItem[]
  online: boolean
  refreshOutbox(): Promise<void>
  enqueueOutbox(
    kind: OutboxItem['kind'],
    chatId: string | null,
    payload: Record<string, unknown>,
  ): Promise<{ ok: true; item?: OutboxItem; duplicate?: true }>
}

atStart({ load: (state) => state.refreshOutbox() })

const pageIsOnline = () => navigator.onLine !== false

export const outbox: Slice<OutboxSlice> = (set, get) => ({
  outbox: [],
  online: pageIsOnline(),

  refreshOutbox: refresher(async () => {
    const { items, online } = await api<{ items?: OutboxItem[]; online?: boolean }>('/api/outbox')
    set({ outbox: items ?? [], online: online !== false && pageIsOnline() })
  }),

  async enqueueOutbox(kind, chatId, payload) {
    const reply = await api('/api/outbox', { method: 'POST', body: { kind, chatId, payload } })
    void get().refreshOutbox()
    return reply
  },
})
