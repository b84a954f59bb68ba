import { StatusError } from '../../common/errors.ts'
import type { Live, StagedRun, StudyRun } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

/** A study that has failed goes on from its last finished step. What had failed in it is tried anew. */
export async function continueStudy<R extends StudyRun>(runs: StudyRuns<R>, run: Live<R>): Promise<void> {
  if (run.status !== 'failed') throw new StatusError(409, 'It goes on already, or has not failed.')
  runs.kind.forgetFailures?.(run)
  run.status = 'running'
  // The note of the failure may still wait for its chat.
  run.stopper.abort()
  await run.work

  const { cp } = run
  const { stages = {} } = cp as Partial<StagedRun['cp']>
  for (const progress of Object.values(stages)) Object.assign(progress, { active: null, round: 0 })
  Object.assign(cp, { posted: false, continued: (cp.continued ?? 0) + 1 })
  Object.assign(run, { stage: 'going on', error: null, endedAt: null, untold: undefined })
  void runs.drive(run)
}
