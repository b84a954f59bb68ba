import { later } from '../slots/later.ts'
import { runStrips, statusRows } from '../slots/runs.ts'
import type { AppState } from '../store/state.ts'

const running = ({ tournaments }: AppState) =>
  Object.values(tournaments).find(({ status }) => status === 'running')

runStrips.add(200, {
  view: later(() => import('../components/tournaments/TournamentStrip.tsx'), 'TournamentStrip'),
  hasRuns: ({ tournaments }) => Object.keys(tournaments).length > 0,
})
statusRows.add(200, {
  label: 'Tournament',
  value: (state) => running(state)?.line,
  isBusy: (state) => !!running(state),
})
