import type { App } from '../../common/app.ts'
import { StatusError } from '../../common/errors.ts'
import type { Viewer } from '../../common/owners.ts'
import { claimCount, libraryOf, type ResearchState, reportSources } from '../../common/research.ts'
import { hasEnded } from '../../common/studies.ts'
import { paragraphs } from '../../common/text.ts'
import { optional } from '../store/form.ts'
import { failureNote, postOnce } from '../studies/notes.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { runDeepResearch } from './pipeline.ts'
import { settleRefresh } from './refresh.ts'
import { unansweredNote } from './report.ts'
import {
  countsOf,
  DEFAULT_NAME,
  deepResearchState,
  KIND,
  type LiveResearch,
  type ResearchRun,
  type ResearchRuns,
} from './run.ts'

const DEEP_RESEARCH: StudyKind<ResearchRun> = {
  noun: 'deep research run',
  folder: 'deep-research',
  form: {
    name: '',
    goal: '',
    contextPaths: [''],
    swarms: [''],
    unfinished: {},
    cp: {
      plan: optional({ questions: [''] }),
      unanswered: optional(['']),
      report: optional(''),
      dossier: optional([{}]),
    },
  },
  isWhole: ({ cp }) => cp.version > 0 && !!cp.stages && Array.isArray(cp.attachments),
  pipeline: runDeepResearch,
  announce: (app, run) => app.events.emit('research', deepResearchState(run)),
  // The files of the new version are being written: there is no way back to the old one.
  tooLateToStop: ({ status, stage }) => status === 'running' && stage === 'saving report',
  ending(_, run) {
    delete run.cp.approvalId
    settleRefresh(run)
  },
  finished(runs, run) {
    const { version, dossier = [], unanswered = [], report } = run.cp
    const counts = countsOf(dossier)
    const text = paragraphs(
      `**Deep research finished: ${counts.sources} sources, ${claimCount(counts)}, ${counts.conflicts} conflicts.**`,
      unansweredNote(unanswered),
      report,
    )
    const meta = { researchId: run.id, version, sources: reportSources(dossier) }
    return postOnce(runs, run, { text, source: KIND, meta })
  },
  forgetFailures({ cp }) {
    if (cp.file) throw new StatusError(409, 'Its last report stands. "Refresh" researches it anew.')
  },
  failed: failureNote(DEFAULT_NAME, KIND, 'researchId', ({ cp }) => cp.report),
}

export const createResearch = (app: App): ResearchRuns => new StudyRuns(app, DEEP_RESEARCH)

/** All reports, also those of earlier launches. */
export async function listDeepResearch(runs: ResearchRuns, viewer: Viewer): Promise<ResearchState[]> {
  await runs.loadFromDisk()
  return libraryOf(runs.list(viewer).map(deepResearchState))
}

/** For whatever changes a report. */
export async function reportOf(runs: ResearchRuns, id: string, viewer: Viewer): Promise<LiveResearch> {
  const run = await runs.find(id, viewer)
  if (!run) throw new Error('No such deep research report.')
  return run
}

/** A removed report comes back. If it was being written, that goes on from the last finished step. */
export async function bringBackDeepResearch(
  runs: ResearchRuns,
  id: string,
  viewer: Viewer,
): Promise<LiveResearch> {
  const { run, wasUnderWay } = await runs.bringBack(id, viewer)
  if (!wasUnderWay || run.status !== 'stopped' || run.cp.file) return run
  // The agents of a step were stopped with it. What they had found stays.
  for (const progress of Object.values(run.cp.stages)) Object.assign(progress, { active: null, round: 0 })
  Object.assign(run, { status: 'running', stage: 'going on', note: '', endedAt: null })
  void runs.drive(run)
  return run
}

/** A finished run is marked too; its report stays. */
export function stopDeepResearch(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  if (hasEnded(run)) runs.end(run, 'stopped')
  return runs.stop(run)
}
