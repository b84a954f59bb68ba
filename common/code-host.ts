/** `owner` is the repository's here, not a web user. */
export interface RepoRef {
  owner: string
  repo: string
}

export interface PullRequestRef extends RepoRef {
  number: number
}

export const pullRequestName = ({ owner, repo, number }: PullRequestRef) => `${owner}/${repo}#${number}`

export interface RepoSummary {
  id: number
  full_name: string
  name: string
  owner?: string
  private: boolean
  html_url: string
  default_branch: string
  updated_at: string
}

export interface PullRequestSummary {
  number: number
  title: string
  draft: boolean
  html_url: string
  /** Names of branches. */
  head: string
  base: string
  head_sha: string
  /** The author; absent when the account is gone. */
  user?: string
  created_at: string
  updated_at: string
}

export interface CheckRun {
  name: string
  status: string
  conclusion: string | null
  html_url: string | null
}

export type ChecksOutcome = 'failure' | 'cancelled' | 'success' | 'pending'

export interface ChecksSummary {
  /** "unknown" when the checks could not be read. */
  status: ChecksOutcome | 'unknown'
  conclusion: ChecksOutcome | null
  runs: CheckRun[]
}

/** A changed file as the code host lists it. */
export interface ChangedFile {
  filename: string
  previous_filename?: string
  status?: string
  changes?: number
  /** The changed lines; absent for a binary file, a mere rename, and a change that is too large. */
  patch?: string
}

export interface PullRequestDetail {
  pr: PullRequestSummary & { body: string | null; state: string }
  /** The files that a review reads. */
  files: DiffFile[]
  rawFiles: ChangedFile[]
  skipped: SkippedFile[]
  truncated: boolean
  /** Sentences about what else is missing from `files`. */
  gaps: string[]
  checks: ChecksSummary
  diff: string
}

export interface DiffLine {
  type: '+' | '-' | ' '
  content: string
  /** The line's number in the new version; a removed line has none. */
  newLine: number | null
}

export interface DiffHunk {
  header: string
  oldStart: number
  newStart: number
  lines: DiffLine[]
}

export interface DiffFile {
  filename: string
  oldFilename: string | null
  additions: number
  deletions: number
  hunks: DiffHunk[]
  /** All of the file's section below the "diff --git" line. */
  patch: string
}

export interface SkippedFile {
  filename: string
  reason: string
}

export const listSkipped = (skipped: SkippedFile[]): string =>
  skipped.map(({ filename, reason }) => `${filename} (${reason})`).join('; ')

/** How grave findings are, the gravest first. */
export const SEVERITY_ORDER = ['critical', 'high', 'medium', 'low'] as const
export type Severity = (typeof SEVERITY_ORDER)[number]

export interface ReviewFinding {
  file: string
  /** The line in the new version; 0 when the finding names none. */
  line: number
  severity: Severity
  title: string
  message: string
  /** May be empty. */
  suggestion: string
}

/** A finding as models read it. */
export const findingLine = ({ severity, file, line, title, message }: ReviewFinding): string =>
  `- [${severity}] ${file}:${line} ${title}: ${message}`

export const REVIEW_EVENTS = ['COMMENT', 'APPROVE', 'REQUEST_CHANGES'] as const
export type ReviewEvent = (typeof REVIEW_EVENTS)[number]

export interface PrReview {
  id: string
  /** The web user who ran the review. */
  owner: string | null
  /** "<owner>/<repo>", or "local:<folder>". */
  repo: string
  /** 0 for a local review. */
  number: number
  title: string
  head: string
  base: string
  /** The commit whose lines the findings name; pull requests only, like `checks`. */
  head_sha?: string
  findings: ReviewFinding[]
  skipped: SkippedFile[]
  /** Sentences about what else was not read. The summary ends with them. */
  gaps: string[]
  summary: string
  checks?: ChecksSummary
  createdAt: number
  status: 'ready'
  local?: true
}

export interface LocalReview {
  review: PrReview
  /** The repository's top folder. */
  toplevel: string
  files: DiffFile[]
  skipped: SkippedFile[]
}

export interface PostedReview {
  id?: number
  url?: string
}
