/** A study that asks the person to vote, and goes on without them after a while. */
import { notFound, StatusError } from '../../common/errors.ts'
import { hasEnded, WAITING_FOR_VOTE } from '../../common/studies.ts'
import { upperFirst } from '../../common/text.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../config.ts'
import type { Live, Run, StudyRun } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

const VOTE_TIMEOUT_MS = 10 * 60_000

/** When a vote that opens now closes by itself. Saved with the vote, it holds across a restart. */
export const voteDeadline = (): number =>
  Date.now() + (Number(process.env.BRENNIC_VOTE_TIMEOUT_MS) || VOTE_TIMEOUT_MS)

/**
 * Asks, and waits until the person has voted, the time is up or the run is hurried. Fails when it is stopped.
 * What the vote is about must stand in the run by now: it is saved and announced here.
 */
export async function holdVote<R extends StudyRun>(
  runs: StudyRuns<R>,
  run: Live<R>,
  expiresAt: number,
  hasVoted: () => boolean,
): Promise<void> {
  runs.enter(run, WAITING_FOR_VOTE)
  const isOpen = () => !hasVoted() && !run.hurried && Date.now() < expiresAt
  // The panel with the vote may be closed.
  const text = `${upperFirst(runs.kind.noun)} "${run.name}" waits for your vote in the Agents panel`
  if (isOpen()) runs.app.events.emit('toast', { kind: 'info', text })
  while (isOpen()) await sleep(config.votePoll, run.signal)
}

/** A vote route's whole work. `record` notes the vote in the run, or says that it is none. */
export function castVote<R extends Run>(
  runs: StudyRuns<R> | undefined,
  id: string,
  record: (run: Live<R>) => boolean,
  refusal: string,
): { ok: true } {
  const run = runs?.get(id)
  if (!runs || !run || hasEnded(run)) throw notFound()
  if (!record(run)) throw new StatusError(400, refusal)
  runs.publish(run)
  return { ok: true }
}
