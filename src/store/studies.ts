/** What the slices of all studies have in common: each keeps the states of its runs by their ids. */
import { hasEnded } from '../../common/studies.ts'
import { keepSame } from './lists.ts'

export type RunsById<Run> = Record<string, Run>

/** For a kind's event. */
export const withRun = <Run extends { id: string }>(runs: RunsById<Run>, run: Run): RunsById<Run> => ({
  ...runs,
  [run.id]: keepSame(runs[run.id], run),
})

/** For a list that was loaded: it takes the place of what was known. */
export const runsById = <Run extends { id: string }>(list: Run[], known?: RunsById<Run>): RunsById<Run> =>
  keepSame(known, Object.fromEntries(list.map((run) => [run.id, run])))

/** For the reply to a request, which the event of the run's end may have overtaken. */
export const withReply = <Run extends { id: string; status: string }>(runs: RunsById<Run>, run: Run) =>
  runs[run.id] && hasEnded(runs[run.id]) && !hasEnded(run) ? runs : withRun(runs, run)
