/** What the program itself reads of the code host. Of each list it takes the first page only. */
import type { App } from '../../common/app.ts'
import type {
  ChangedFile,
  CheckRun,
  ChecksOutcome,
  ChecksSummary,
  PullRequestRef,
  PullRequestSummary,
  RepoRef,
  RepoSummary,
} from '../../common/code-host.ts'
import { StatusError } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import { asText } from '../../common/text.ts'
import { callGitHub } from './requests.ts'

const PER_PAGE = { repos: 100, pullRequests: 30, files: 100, checks: 50 }
/** "." and ".." would lead elsewhere, also when they are encoded. */
const NAME = /^(?!\.\.?$)[\w.-]+$/

type Account = { login: string } | null
type RawRepo = Omit<RepoSummary, 'owner'> & { owner: Account }
type Branch = { ref: string; sha: string }

interface RawPullRequest extends Omit<PullRequestSummary, 'head' | 'base' | 'head_sha' | 'user'> {
  head: Branch
  base: Branch
  user: Account
  body: string | null
  state: string
  changed_files?: number
}

export interface Refusal {
  message?: string
  errors?: (string | { message?: string })[]
}

/** A GET, or with a body a POST. A refusal fails with the code host's own status and words. */
export async function githubFetch<Reply>(app: App, path: string, body?: object): Promise<Reply | null> {
  const post = body && { method: 'POST', body, headers: { 'Content-Type': 'application/json' } }
  const { status, text } = await callGitHub(app, { method: 'GET', path, ...post })
  const reply = safeJson<Reply | null>(text, null)
  if (status < 200 || status > 299) throw new StatusError(status, wordsOf(status, reply ?? {}))
  return reply
}

/** "Unprocessable Entity" alone helps nobody: the reason stands in `errors`. */
export function wordsOf(status: number, { message, errors }: Refusal): string {
  const reasons = listOf(errors).map((error) => (typeof error === 'string' ? error : asText(error?.message)))
  const said = asText(message) || `GitHub answered ${status}`
  return [reasons.length ? said.replace(/\.$/, '') : said, ...new Set(reasons)].filter(Boolean).join(': ')
}

const listOf = <T>(value: T[] | null | undefined): T[] => (Array.isArray(value) ? value : [])

function repoPath({ owner, repo }: RepoRef): string {
  if (NAME.test(owner) && NAME.test(repo)) return `/repos/${owner}/${repo}`
  throw new StatusError(400, 'Give owner and repo as the two halves of a name such as "octo/hello-world".')
}

export function pullRequestPath(ref: PullRequestRef): string {
  if (Number.isSafeInteger(ref.number) && ref.number > 0) return `${repoPath(ref)}/pulls/${ref.number}`
  throw new StatusError(400, 'The number of a pull request is a whole number from 1.')
}

/** The most recently changed first. */
export async function listRepos(app: App, page = 1): Promise<RepoSummary[]> {
  const path = `/user/repos?sort=updated&per_page=${PER_PAGE.repos}&page=${page}`
  return listOf(await githubFetch<RawRepo[]>(app, path)).map((repo) => ({
    id: repo.id,
    full_name: repo.full_name,
    name: repo.name,
    owner: repo.owner?.login,
    private: !!repo.private,
    html_url: repo.html_url,
    default_branch: repo.default_branch,
    updated_at: repo.updated_at,
  }))
}

/** The open pull requests, the most recently changed first. */
export async function listPullRequests(app: App, repo: RepoRef): Promise<PullRequestSummary[]> {
  const query = `state=open&sort=updated&direction=desc&per_page=${PER_PAGE.pullRequests}`
  return listOf(await githubFetch<RawPullRequest[]>(app, `${repoPath(repo)}/pulls?${query}`)).map(summaryOf)
}

export async function getPullRequest(app: App, ref: PullRequestRef) {
  const raw = await githubFetch<RawPullRequest>(app, pullRequestPath(ref))
  if (!raw?.head) throw new StatusError(502, 'GitHub answered with something that is no pull request.')
  return { pr: { ...summaryOf(raw), body: raw.body, state: raw.state }, fileCount: raw.changed_files ?? 0 }
}

const summaryOf = (pr: RawPullRequest): PullRequestSummary => ({
  number: pr.number,
  title: pr.title,
  draft: !!pr.draft,
  html_url: pr.html_url,
  head: pr.head.ref,
  base: pr.base.ref,
  head_sha: pr.head.sha,
  user: pr.user?.login,
  created_at: pr.created_at,
  updated_at: pr.updated_at,
})

export async function listFiles(app: App, ref: PullRequestRef): Promise<ChangedFile[]> {
  const path = `${pullRequestPath(ref)}/files?per_page=${PER_PAGE.files}`
  const files = await githubFetch<ChangedFile[]>(app, path)
  if (!Array.isArray(files))
    throw new StatusError(502, 'GitHub answered with something that is no file list.')
  return files
}

/** Never fails. */
export async function getChecks(app: App, repo: RepoRef, sha: string): Promise<ChecksSummary> {
  try {
    const path = `${repoPath(repo)}/commits/${encodeURIComponent(sha)}/check-runs?per_page=${PER_PAGE.checks}`
    const reply = await githubFetch<{ check_runs: CheckRun[] }>(app, path)
    const runs = reply!.check_runs.map(({ name, status, conclusion, html_url }) => {
      return { name, status, conclusion, html_url }
    })
    const outcome = outcomeOf(runs.map(({ conclusion }) => conclusion))
    return { status: outcome, conclusion: outcome, runs }
  } catch {
    return { status: 'unknown', conclusion: null, runs: [] }
  }
}

const FAILED = ['failure', 'timed_out', 'action_required', 'startup_failure']
/** The code host itself gives up what has not ended for two weeks. */
const GIVEN_UP = ['cancelled', 'stale']
const PASSED = ['success', 'skipped', 'neutral']

function outcomeOf(conclusions: CheckRun['conclusion'][]): ChecksOutcome {
  const isOneOf = (list: string[]) => (one: string | null) => !!one && list.includes(one)
  if (conclusions.some(isOneOf(FAILED))) return 'failure'
  if (conclusions.some(isOneOf(GIVEN_UP))) return 'cancelled'
  return conclusions.length && conclusions.every(isOneOf(PASSED)) ? 'success' : 'pending'
}
