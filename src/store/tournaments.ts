import { hasEnded } from '../../common/studies.ts'
import type { TournamentState } from '../../common/tournaments.ts'
import { announceEnd } from './announcer.ts'
import { atStart, onEvents, type Slice } from './state.ts'
import { type RunsById, runsById, withRun } from './studies.ts'

interface TournamentsSlice {
  /** The latest state of each tournament of this launch. */
  tournaments: RunsById<TournamentState>
}

atStart({ take: (payload, state) => ({ tournaments: runsById(payload.tournaments, state.tournaments) }) })
onEvents({
  tournament(run, set, get) {
    const before = get().tournaments[run.id]
    set(({ tournaments }) => ({ tournaments: withRun(tournaments, run) }))
    if (before && !hasEnded(before)) announceEnd('Tournament', run.status, `: ${run.name}`)
  },
})

export const tournaments: Slice<TournamentsSlice> = () => ({ tournaments: {} })
