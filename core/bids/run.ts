import type { BidState } from '../../common/bids.ts'
import { errorLine, type Live, type StudyRun, shownFolder, waitNote } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'

export const DEFAULT_NAME = 'Bid pack'
/** In the usage ledger, and as the source of its note. */
export const KIND = 'bid-pack'

export interface BidRequirement {
  /** R1, R2 … */
  id: string
  /** Of the tender. */
  section: string
  text: string
  type: string
  /** YYYY-MM-DD, or empty. */
  deadline: string
  must_have: boolean
}

/** The requirements of one part, which have no numbers yet. */
export type Extraction = Omit<BidRequirement, 'id'>[]

export interface ComplianceRow extends BidRequirement {
  /** A requirement that no draft cites is missing when it is a must-have, and else assumed. */
  status: 'covered' | 'missing' | 'assumed'
  /** The title of the first draft that cites it. */
  proposal_section: string
  source_section: string
}

export interface Source {
  label: string
  text: string
}

export interface Section {
  key: string
  title: string
}

export interface Draft extends Section {
  text: string
}

export interface BidRun extends StudyRun {
  attachmentIds: string[]
  contextPaths: string[]
  /** The only place that a price may come from. */
  pricingNotes: string
  cp: StudyRun['cp'] & {
    texts?: Source[]
    /** Sources, or parts of one, that gave no text or no readable extraction: the matrix may lack their clauses. */
    unread?: string[]
    /** What each part of the sources held, until all are read; null where no reply could be used. */
    extracted?: Record<string, Extraction | null>
    requirements?: BidRequirement[]
    /** The router has refused the response format. */
    noFormat?: boolean
    drafts?: Draft[]
    /** Of the section that is being written: how many pieces it has, and those that are there. */
    pieces?: { count: number; texts: string[] }
    pricing?: string
    compliance?: ComplianceRow[]
    coverage?: number
    proposal?: string
    exported?: boolean
  }
}

export type LiveBid = Live<BidRun>
export type Bids = StudyRuns<BidRun>

export function bidState(run: BidRun): BidState {
  const { id, name, status, stage, startedAt, endedAt = null, owner = null, cp } = run
  const requirements = cp.requirements?.length ?? 0
  const coverage = cp.coverage ?? 0
  const file = shownFolder(run, cp.claimedDir)
  const line = {
    running: `${stage}${waitNote(run)}: ${requirements} requirements extracted, ${coverage}% must-have coverage`,
    done: `finished: ${requirements} requirements, ${coverage}% must-have coverage${file && !owner ? `; saved in ${file}` : ''}`,
    stopped: 'stopped',
    failed: errorLine(run),
  }[status]
  return { id, name, status, stage, line, requirements, coverage, file, startedAt, endedAt, owner }
}
