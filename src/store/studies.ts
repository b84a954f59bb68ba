/** What the slices of all studies have in common: each keeps the states of its runs by their ids. */
import { isVoteOpen } from '../../common/focus-groups.ts'
import { hasEnded, WAITING_FOR_VOTE } from '../../common/studies.ts'
import { keepSame } from './lists.ts'
import { type AppState, onEvents } from './state.ts'

export type RunsById<Run> = Record<string, Run>

onEvents({
  'study.forgotten': ({ id }, set) =>
    set(({ research, tournaments, stories, focusGroups, bids }) => ({
      research: withoutRun(research, id),
      tournaments: withoutRun(tournaments, id),
      stories: withoutRun(stories, id),
      focusGroups: withoutRun(focusGroups, id),
      bids: withoutRun(bids, id),
    })),
})

function withoutRun<Run>(runs: RunsById<Run>, id: string): RunsById<Run> {
  const { [id]: _, ...others } = runs
  return others
}

/** Whether a run still stands above the agents. */
export const isListed = (
  run: { status: string; endedAt?: number | null },
  { clearedAt }: Pick<AppState, 'clearedAt'>,
): boolean => !hasEnded(run) || (run.endedAt ?? 0) > clearedAt

/** The runs with one that an event has brought. */
export const withRun = <Run extends { id: string }>(runs: RunsById<Run>, run: Run): RunsById<Run> => ({
  ...runs,
  [run.id]: keepSame(runs[run.id], run),
})

/** The runs of a list that was loaded, which takes the place of what was known. */
export const runsById = <Run extends { id: string }>(list: Run[], known?: RunsById<Run>): RunsById<Run> =>
  keepSame(known, Object.fromEntries(list.map((run) => [run.id, run])))

/** The runs with the reply to a request, unless the event of the run's end has overtaken it. */
export const withReply = <Run extends { id: string; status: string }>(runs: RunsById<Run>, run: Run) =>
  runs[run.id] && hasEnded(runs[run.id]) && !hasEnded(run) ? runs : withRun(runs, run)

/** How many studies wait for the person's vote. */
export const countVotes = ({ tournaments, focusGroups }: AppState): number =>
  Object.values(tournaments).filter((run) => !hasEnded(run) && run.stage === WAITING_FOR_VOTE).length +
  Object.values(focusGroups).filter(isVoteOpen).length
