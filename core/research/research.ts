import type { App } from '../../common/app.ts'
import type { Viewer } from '../../common/owners.ts'
import { libraryOf, type ResearchState } from '../../common/research.ts'
import { hasEnded } from '../../common/studies.ts'
import { postOnce } from '../studies/notes.ts'
import { type StudyKind, StudyRuns } from '../studies/study-runs.ts'
import { runDeepResearch } from './pipeline.ts'
import { settleRefresh } from './refresh.ts'
import {
  countsOf,
  deepResearchState,
  KIND,
  type LiveResearch,
  type ResearchRun,
  type ResearchRuns,
} from './run.ts'

declare module '../../common/app.ts' {
  interface App {
    research: ResearchRuns
  }
}

const DEEP_RESEARCH: StudyKind<ResearchRun> = {
  noun: 'deep research run',
  folder: 'deep-research',
  saved: [
    'id',
    'name',
    'goal',
    'chatId',
    'owner',
    'contextPaths',
    'startedAt',
    'endedAt',
    'status',
    'stage',
    'error',
    'note',
    'swarms',
    'unfinished',
    'cp',
  ],
  defaults: () => ({ contextPaths: [], swarms: [], unfinished: {} }),
  pipeline: runDeepResearch,
  announce: (app, run) => app.events.emit('research', deepResearchState(run)),
  // The files of the new version are being written: there is no way back to the old one.
  tooLateToStop: ({ status, stage }) => status === 'running' && stage === 'saving report',
  ending(_, run) {
    delete run.cp.approvalId
    settleRefresh(run)
  },
  finished(runs, run) {
    const { sources, claims, conflicts } = countsOf(run.cp.dossier)
    const head = `**Deep research finished: ${sources} sources, ${claims} verified claims, ${conflicts} conflicts.**`
    return post(runs, run, `${head}\n\n${run.cp.report}`)
  },
  failed(runs, run) {
    const { name, error, chatId, owner, cp } = run
    const text = `Deep research "${name}" stopped with an error: ${error}`
    // Without a report it leaves the library, where the person has been watching it.
    if (!chatId && !cp.file) runs.app.events.emit('toast', { kind: 'bad', text, ...(owner && { owner }) })
    return post(runs, run, text)
  },
}

const post = (runs: ResearchRuns, run: LiveResearch, text: string) =>
  postOnce(runs, run, { text, source: KIND, meta: { researchId: run.id, version: run.cp.version } })

export const createResearch = (app: App): ResearchRuns => new StudyRuns(app, DEEP_RESEARCH)

/** Also those of earlier launches. */
export async function listDeepResearch(runs: ResearchRuns, viewer: Viewer): Promise<ResearchState[]> {
  await runs.load()
  return libraryOf(runs.list(viewer).map(deepResearchState))
}

/** For whatever changes a report. */
export async function reportOf(runs: ResearchRuns, id: string, viewer: Viewer): Promise<LiveResearch> {
  const run = await runs.find(id, viewer)
  if (!run) throw new Error('No such deep research report.')
  return run
}

/** A finished run is marked too; its report stays. */
export function stopDeepResearch(runs: ResearchRuns, run: LiveResearch): Promise<void> {
  if (hasEnded(run)) runs.end(run, 'stopped')
  return runs.stop(run)
}
