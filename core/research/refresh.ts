/** The same plan researched again, as the report's next version. */
import { localDate } from '../../common/dates.ts'
import type { DossierEntry, ResearchState, SourcesDiff } from '../../common/research.ts'
import {
  deepResearchState,
  type Edition,
  type LiveResearch,
  type ResearchRun,
  type ResearchRuns,
} from './run.ts'

export const STILL_RUNNING = 'That report is still running.'

/** Gives the run's state once it has ended, however it did. */
export async function refreshDeepResearch(runs: ResearchRuns, run: LiveResearch): Promise<ResearchState> {
  const { cp } = run
  // A pipeline that has just been stopped needs a moment to notice.
  if (run.signal.aborted) await run.work
  if (run.status === 'running') throw new Error(STILL_RUNNING)
  cp.before = editionOf(cp)
  cp.today = localDate()
  // A refresh posts nothing.
  Object.assign(cp, editionOf({ version: cp.version + 1 }), { stages: {}, posted: true })
  Object.assign(run, { status: 'running', stage: 'refreshing', note: '', error: null, endedAt: null })
  await runs.drive(run)
  return deepResearchState(run)
}

/** Names every field, so that it takes the whole place of another. */
function editionOf({ version, followed, items, unanswered, dossier, report, diff }: Edition): Edition {
  return { version, followed, items, unanswered, dossier, report, diff }
}

/** When a run ends: a refresh that did not finish leaves the report as it was. */
export function settleRefresh({ status, cp }: ResearchRun): void {
  if (cp.before && status !== 'done') Object.assign(cp, editionOf(cp.before))
  delete cp.before
}

export function diffDossiers(old: DossierEntry[], fresh: DossierEntry[]): SourcesDiff {
  const only = (these: DossierEntry[], others: DossierEntry[]) =>
    these.map(({ url }) => url).filter((url) => !others.some((other) => other.url === url))
  return { added: only(fresh, old), removed: only(old, fresh) }
}
