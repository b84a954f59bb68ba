import { countMemories, type MemoryList, sortMemories } from '../../common/memory.ts'
import type { MemoryEntry, Settings } from '../../common/settings.ts'
import { api, post } from '../api/client.ts'
import { refresher } from './joined.ts'
import { keepSame } from './lists.ts'
import { type AppState, atStart, onEvents, type Slice } from './state.ts'

export type MemoryChange =
  | { action: 'approve' | 'reject' | 'pause' | 'resume' | 'delete' }
  | { action: 'pin'; pinned: boolean }
  | { action: 'edit'; text: string }

interface MemorySlice {
  memory: MemoryList
  /** Changes come by themselves, with the settings; how often a memory was used does not. */
  refreshMemory(): Promise<void>
  /** A memory that the person adds is active at once. */
  addMemory(memory: Pick<MemoryEntry, 'text' | 'scope' | 'projectId'>): Promise<void>
  changeMemory(id: string, change: MemoryChange): Promise<void>
}

const listOf = (entries: MemoryEntry[]): MemoryList => ({
  memories: sortMemories(entries),
  counts: countMemories(entries),
})

const takeMemory = (state: AppState, settings: Settings) => ({
  memory: keepSame(state.memory, listOf(settings.memory)),
})

atStart({ take: ({ settings }, state) => takeMemory(state, settings) })
onEvents({ settings: (settings, set) => set((state) => takeMemory(state, settings)) })

export const memory: Slice<MemorySlice> = (set, get) => {
  async function change(url: string, body?: unknown): Promise<void> {
    await post(url, body)
    await get().refreshMemory()
  }

  return {
    memory: listOf([]),

    refreshMemory: refresher(async () => {
      const before = get().memory
      const list = await api<MemoryList>('/api/memory')
      // What an event has brought meanwhile may be newer than this reply.
      if (get().memory === before) set({ memory: keepSame(before, list) })
    }),
    addMemory: (memory) => change('/api/memory', { ...memory, status: 'active' }),
    async changeMemory(id, fields) {
      await change(`/api/memory/${id}`, fields)
      if (fields.action === 'delete')
        get().offerUndo('Memory deleted', () => change(`/api/memory/${id}/bring-back`))
    },
  }
}
