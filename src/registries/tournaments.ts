import { later } from '../slots/later.ts'
import { runStrips, statusRows } from '../slots/runs.ts'
import type { AppState } from '../store/state.ts'
import { isListed } from '../store/studies.ts'

const running = ({ tournaments }: AppState) =>
  Object.values(tournaments).find(({ status }) => status === 'running')

runStrips.add(200, {
  view: later(() => import('../components/tournaments/TournamentStrip.tsx'), 'TournamentStrip'),
  hasRuns: (state) => Object.values(state.tournaments).some((run) => isListed(run, state)),
})
statusRows.add(200, {
  label: 'Tournament',
  value: (state) => running(state)?.line,
  isBusy: (state) => !!running(state),
})
