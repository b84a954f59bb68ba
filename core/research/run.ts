import type { FileMeta } from '../../common/files.ts'
import {
  type DossierEntry,
  isUnchecked,
  type ResearchPlan,
  type ResearchState,
  type SourcesDiff,
} from '../../common/research.ts'
import { type Live, type StagedRun, shownFolder, waitNote } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'

/** What the usage ledger files a run's calls under, and the source of its note. */
export const KIND = 'deep-research'
/** In place of a name of which no file name can be made. */
export const DEFAULT_NAME = 'Deep research'

export interface ResearchRun extends StagedRun {
  contextPaths: string[]
  cp: StagedRun['cp'] & Checkpoint
}

interface Checkpoint extends Edition {
  attachments: FileMeta[]
  plan?: ResearchPlan
  approvalId?: string
  approved?: boolean
  /** The report's folder, once its files are written. */
  file?: string
  /** While a refresh runs: what is put back unless it finishes. */
  before?: Edition
}

/** What one version of the report consists of; a refresh makes all of it anew. */
export interface Edition {
  version: number
  /** The plan as it stood when the agents set out. An edit after that is for the next version. */
  followed?: ResearchPlan
  items?: SourcedClaim[]
  /** Questions for which no agent brought anything usable. */
  unanswered?: string[]
  dossier?: DossierEntry[]
  report?: string
  diff?: SourcesDiff
}

/** What a research agent found, on a page that it really saw. */
export interface SourcedClaim {
  claim: string
  quote: string
  sourceUrl: string
  sourceName: string
  seenDate: string
  publishedDate: string
  sourceType: string
}

export type ResearchRuns = StudyRuns<ResearchRun>
export type LiveResearch = Live<ResearchRun>

export function countsOf(dossier: DossierEntry[] = []) {
  const verified = dossier.filter(({ status }) => status === 'verified')
  return {
    sources: dossier.length,
    claims: verified.flatMap(({ claims }) => claims).length,
    conflicts: dossier.length - verified.length,
    isUnchecked: dossier.some(isUnchecked),
  }
}

/** During a refresh, people go on reading the version that stands. */
export const editionShown = ({ cp }: ResearchRun): Edition => cp.before ?? cp

export function deepResearchState(run: ResearchRun): ResearchState {
  const { id, name, goal, chatId, status, startedAt, cp } = run
  return {
    id,
    name,
    goal,
    chatId,
    owner: run.owner ?? null,
    status,
    stage: run.stage + waitNote(run),
    line: run.note ?? '',
    error: run.error ?? null,
    ...countsOf(editionShown(run).dossier),
    unanswered: editionShown(run).unanswered ?? [],
    file: shownFolder(run, cp.file),
    version: cp.version,
    diff: cp.diff ?? null,
    plan: cp.plan ?? null,
    approvalId: cp.approvalId ?? null,
    startedAt,
    endedAt: run.endedAt ?? null,
  }
}
