/** Deep research: one question, a plan that the person approves, and one report with numbered citations. */
import type { CitationSource } from './chats/citations.ts'
import type { StudyState } from './studies.ts'
import { countNoun } from './text.ts'

export interface ResearchPlan {
  questions: string[]
  sourceTypes: string[]
  /** Sites or kinds of sources to avoid. */
  exclude: string[]
  depth: string
}

/** One source that the report may cite. */
export interface DossierEntry {
  /** The source's number in the report, from 1. */
  n: number
  title: string
  url: string
  sourceName: string
  seenDate: string
  publishedDate: string
  sourceType: string
  /** The words that back the first claim, like `quote`. */
  excerpt: string
  quote: string
  claim: string
  claims: string[]
  /** The words that back each of the claims; older reports have only the first. */
  quotes?: string[]
  status: 'verified' | 'disputed'
  /** How many verifiers picked the source. */
  backers: number
}

/** The addresses that a refresh added to the dossier, and those that it took out. */
export interface SourcesDiff {
  added: string[]
  removed: string[]
}

export interface ResearchState extends StudyState {
  goal: string
  chatId: string | null
  owner: string | null
  error: string | null
  sources: number
  /** How many claims the verified sources make. */
  claims: number
  conflicts: number
  /** No verifier has answered, so nobody has checked the claims. */
  isUnchecked: boolean
  /** The questions for which nothing was found. */
  unanswered: string[]
  version: number
  diff: SourcesDiff | null
  plan: ResearchPlan | null
  /** The question to the person, while the plan waits for them. */
  approvalId: string | null
}

export interface ResearchReportDetail extends ResearchState {
  /** The report in Markdown; empty until it is written. */
  report: string
  dossier: DossierEntry[]
}

/** "8 verified claims" */
export const claimCount = ({ claims, isUnchecked }: Pick<ResearchState, 'claims' | 'isUnchecked'>): string =>
  countNoun(claims, isUnchecked ? 'unverified claim' : 'verified claim')

/** Where nobody voted, each source stands with its one agent behind it, and is not disputed either. */
export const isUnchecked = ({ status, backers }: DossierEntry): boolean =>
  status === 'verified' && backers < 2

/** A report's sources as those of an answer, so that its marks lead to them. */
export const reportSources = (dossier: DossierEntry[]): CitationSource[] =>
  dossier.map((source) => {
    const { n, title, url, excerpt, quotes, seenDate, status } = source
    return {
      n,
      id: `src_${n}`,
      kind: 'web',
      title,
      url,
      domain: URL.parse(url)?.hostname ?? '',
      fileName: null,
      fileId: null,
      snippet: excerpt,
      excerpt: quotes?.join('\n\n') ?? excerpt,
      seenAt: Date.parse(seenDate),
      verified: status === 'verified' && !isUnchecked(source),
    }
  })

/** The Research Library, newest first. A run that was stopped without a report has no place in it. */
export const libraryOf = (states: ResearchState[]): ResearchState[] =>
  states.filter((run) => run.file || run.status !== 'stopped').sort((a, b) => b.startedAt - a.startedAt)

/** Whether a run has failed before there was a report, and so can be continued. */
export const canContinue = ({ status, file }: ResearchState): boolean => status === 'failed' && !file

/** Why a refresh brought no new version; nothing when it did. */
export function refreshFailure({ status, error }: ResearchState): string | undefined {
  if (status === 'done') return
  return `${error ?? 'The refresh was stopped.'} The report is as it was.`
}
