import type { LibrarySummary } from '../../common/knowledge.ts'
import { listRefresher } from './joined.ts'
import { atStart, onEvents, type Slice } from './state.ts'

interface KnowledgeSlice {
  libraries: LibrarySummary[]
  /** The libraries chosen in this window, by chat id; a chat that is not here has its own `libraryIds`. */
  chatLibraries: Record<string, string[]>
  refreshLibraries(): Promise<void>
  setChatLibraries(patch: Record<string, string[]>): void
}

atStart({ load: (state) => state.refreshLibraries() })
onEvents({
  'library.updated': (_, __, get) => void get().refreshLibraries(),
  'library.indexing': (_, __, get) => void get().refreshLibraries(),
})

export const knowledge: Slice<KnowledgeSlice> = (set) => ({
  libraries: [],
  chatLibraries: {},

  refreshLibraries: listRefresher(set, 'libraries'),
  setChatLibraries: (patch) =>
    set(({ chatLibraries }) => ({ chatLibraries: { ...chatLibraries, ...patch } })),
})
