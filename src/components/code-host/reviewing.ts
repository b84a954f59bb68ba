import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type {
  LocalReview,
  PostedReview,
  PrReview,
  PullRequestDetail,
  PullRequestSummary,
  RepoSummary,
} from '../../../common/code-host.ts'
import { errorText, StatusError } from '../../../common/errors.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'

type Phase = 'idle' | 'fetching' | 'ready' | 'reviewing' | 'posting' | 'done' | 'error'

/** Of two requests for one subject only the later is heard. */
type Subject = 'repos' | 'list' | 'pull request' | 'local' | 'post'

/** What stands under review. It is replaced whole, so the buttons always act on what is seen. */
export interface Opened extends Pick<PullRequestDetail, 'files' | 'skipped' | 'gaps'> {
  /** The pull request; absent for a local review, like `checks`. */
  at?: { repo: string; number: number }
  pr: Pick<PullRequestSummary, 'title' | 'head' | 'base'> & Partial<PullRequestSummary>
  checks?: PullRequestDetail['checks']
  review?: PrReview
}

const UNAUTHORIZED = 401
const DENIED = /denied|403/i

export type Reviewing = ReturnType<typeof useReviewing>

/** The state of the pull-request panel, which goes with it, and all that it asks of the core. */
export function useReviewing() {
  const [repos, setRepos] = useState<RepoSummary[]>([])
  const [repo, setRepo] = useState('')
  const [prs, setPrs] = useState<PullRequestSummary[]>([])
  const [opened, setOpened] = useState<Opened>()
  const [{ reviewPhase, error }, setState] = useState<{ reviewPhase: Phase; error?: string }>({
    reviewPhase: 'fetching',
  })
  const asked = useRef(new Map<Subject, unknown>()).current
  const { toast } = useAppStore.getState()

  /** Gives nothing when the request failed, or is no longer of interest. */
  async function follow<Reply>(subject: Subject, from: Phase, to: Phase, request: Promise<Reply>) {
    asked.set(subject, request)
    setState({ reviewPhase: from })
    const outcome = await request.then(
      (reply) => ({ reply, reviewPhase: to }),
      (error) => ({ reply: undefined, reviewPhase: 'error' as const, error: withHint(error) }),
    )
    if (asked.get(subject) !== request) return
    setState(outcome)
    return outcome.reply
  }

  async function listPullRequests(fullName: string) {
    const [owner, name] = halvesOf(fullName)
    const request = api<{ prs: PullRequestSummary[] }>(`/api/github/prs?owner=${owner}&repo=${name}`)
    const reply = await follow('list', 'fetching', 'idle', request)
    if (reply) setPrs(reply.prs)
  }

  async function refresh() {
    const reply = await follow(
      'repos',
      'fetching',
      'idle',
      api<{ repos: RepoSummary[] }>('/api/github/repos'),
    )
    if (!reply) return
    setRepos(reply.repos)
    if (repo && reply.repos.some(({ full_name }) => full_name === repo)) await listPullRequests(repo)
    else await chooseRepo(reply.repos[0]?.full_name ?? '')
  }

  async function chooseRepo(fullName: string) {
    for (const subject of ['repos', 'list', 'pull request'] as const) asked.delete(subject)
    setRepo(fullName)
    setPrs([])
    setOpened((opened) => (opened?.at ? undefined : opened))
    if (fullName) await listPullRequests(fullName)
  }

  /** Shows a pull request with its newest saved review. */
  async function show(at: Place) {
    const request = api<PullRequestDetail & Pick<Opened, 'review'>>(pathOf(at))
    const detail = await follow('pull request', 'fetching', 'ready', request)
    if (detail) setOpened({ ...detail, at })
  }

  /** A review that was begun before this panel was opened tells its end only to the store. */
  const finished = useAppStore(
    ({ githubReviews }) => opened?.at && githubReviews[nameOf(opened.at)]?.reviewId,
  )
  const showFinished = useEffectEvent(() => {
    if (opened?.at && finished !== opened.review?.id && reviewPhase !== 'reviewing') void show(opened.at)
  })
  useEffect(() => {
    if (finished) showFinished()
  }, [finished])

  const begin = useEffectEvent(refresh)
  useEffect(() => {
    void begin()
    return () => asked.clear()
  }, [asked])

  return {
    repos,
    repo,
    prs,
    opened,
    reviewPhase,
    error,
    refresh,
    chooseRepo,

    async open(number: number) {
      const at = { repo, number }
      setOpened((opened) => opened && { ...opened, review: undefined })
      await show(at)
    },

    async review(at: Place) {
      const request = ask<{ review: PrReview; detail: Omit<Opened, 'gaps'> }>(`${pathOf(at)}/review`, {})
      const reply = await follow('pull request', 'reviewing', 'ready', request)
      // A failure that the panel shows needs no second word.
      if (!reply && asked.get('pull request') !== request) return tellElsewhere(at, request)
      if (!reply) return
      // The files too: the findings name the lines of the newest push.
      setOpened({ ...reply.detail, at, review: reply.review, gaps: reply.review.gaps })
      toast('Review ready', 'ok')
    },

    async reviewLocally(folder: string, base: string) {
      const request = ask<LocalReview>('/api/github/local-review', { folder, base })
      const reply = await follow('local', 'reviewing', 'ready', request)
      if (!reply) return
      const { review, files, skipped } = reply
      setOpened({ pr: review, files, skipped, review, gaps: review.gaps })
      toast('Local review ready', 'ok')
    },

    /** The outcome is told also when the panel has gone while the approval card was open. */
    async postReview(at: Place, { id }: PrReview) {
      const request = ask<PostedReview>(`${pathOf(at)}/post-review`, { reviewId: id, event: 'COMMENT' })
      void follow('post', 'posting', 'done', request)
      try {
        const { url } = await request
        toast(`Posted review${url ? ` — ${url}` : ''}`, 'ok')
      } catch (error) {
        if (DENIED.test(errorText(error))) toast('Posting denied. Nothing was posted.', 'bad')
        else if (!asked.has('post')) toast(errorText(error), 'bad')
      }
    },
  }
}

type Place = NonNullable<Opened['at']>

const nameOf = ({ repo, number }: Place) => `${repo}#${number}`

/** A review takes minutes: its end is told to a person who has gone on to something else. */
async function tellElsewhere(at: Place, request: Promise<unknown>): Promise<void> {
  const { toast } = useAppStore.getState()
  await request.then(
    () => toast(`The review of ${nameOf(at)} is ready. Open it under Pull requests.`, 'ok'),
    (error) => toast(`The review of ${nameOf(at)} failed: ${errorText(error)}`, 'bad'),
  )
}

const halvesOf = (fullName: string) => fullName.split('/').map(encodeURIComponent)
const pathOf = ({ repo, number }: Place) => `/api/github/prs/${halvesOf(repo).join('/')}/${number}`
const ask = <Reply>(path: string, body: object) => post<Reply>(path, body)

/** The code host's words for a refused token, "Bad credentials", do not hold the status. */
function withHint(error: unknown): string {
  const text = errorText(error)
  const isRefused = error instanceof StatusError && error.status === UNAUTHORIZED
  const needsAccount = isRefused || /not connected|401/i.test(text)
  if (!needsAccount || text.includes('Settings > Accounts')) return text
  return `${text.replace(/\.?$/, '.')} Open Settings > Accounts to connect GitHub.`
}
