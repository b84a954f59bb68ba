import { errorText } from '../../common/errors.ts'
import type { ResearchState } from '../../common/research.ts'
import { api } from '../api/client.ts'
import { joined } from './joined.ts'
import { atStart, onEvents, type Slice } from './state.ts'
import { type RunsById, runsById, withRun } from './studies.ts'

interface ResearchSlice {
  /** The latest state of each deep research; of earlier ones once the library has been loaded. */
  research: RunsById<ResearchState>
  researchLoaded: boolean
  /** Why the last load failed. */
  researchError: string | null
  loadResearch(): Promise<void>
}

// After a break of the event stream, an open panel catches up.
atStart({ load: async (state) => state.ui.right === 'research' && state.loadResearch().catch(() => {}) })
onEvents({ research: (run, set) => set(({ research }) => ({ research: withRun(research, run) })) })

export const research: Slice<ResearchSlice> = (set, get) => ({
  research: {},
  researchLoaded: false,
  researchError: null,
  loadResearch: joined(async () => {
    const before = get().research
    const { reports } = await api<{ reports: ResearchState[] }>('/api/research').catch((error) => {
      set({ researchError: errorText(error) })
      throw error
    })
    // An event that has overtaken the list is the newer word.
    const known = Object.values(get().research)
    const kept = known.filter((run) => run !== before[run.id])
    set({
      research: runsById([...reports, ...kept], get().research),
      researchLoaded: true,
      researchError: null,
    })
  }),
})
