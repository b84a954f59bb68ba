import type { App } from '../../../common/app.ts'
import type { PullRequestRef } from '../../../common/code-host.ts'
import { StatusError } from '../../../common/errors.ts'
import { is } from '../../../common/shape.ts'
import type { CallerContext } from '../../../common/tools.ts'
import { listPullRequests, listRepos } from '../../code-host/github-rest.ts'
import {
  buildReviewPayload,
  describePayload,
  postReview,
  type ReviewPayload,
} from '../../code-host/post-review.ts'
import { getPullRequestDetail } from '../../code-host/pull-request.ts'
import { localReview, runReviewForPR } from '../../code-host/review-runs.ts'
import { wholeArgument } from '../../tools/arguments.ts'
import type { Routes } from '../route.ts'

/** Where the card says that the question comes from. */
const PANEL = 'the pull-request panel'

const text = is.orNull(is.text)
const POST = {
  reviewId: text,
  findings: is.orNull(is.list(is.record({}))),
  summary: text,
  event: text,
  chatId: text,
}

const refOf = ({ owner, repo, n }: Record<'owner' | 'repo' | 'n', string>): PullRequestRef => ({
  owner,
  repo,
  number: Number(n),
})

/** Repositories, pull requests and their reviews. */
export function registerCodeHostRoutes({ host, open }: Routes, app: App): void {
  open('GET', '/api/github/repos', async ({ query }) => ({
    repos: await listRepos(app, wholeArgument(query.get('page'), 1, 1)),
  }))

  open('GET', '/api/github/prs', async ({ query }) => {
    const [owner, repo] = [query.get('owner'), query.get('repo')]
    if (!owner || !repo) throw new StatusError(400, 'owner and repo are required')
    return { prs: await listPullRequests(app, { owner, repo }) }
  })

  open('GET', '/api/github/prs/:owner/:repo/:n', async ({ params, owner }) => {
    const ref = refOf(params)
    return { ...(await getPullRequestDetail(app, ref)), review: app.reviews.newestOf(ref, owner) }
  })

  open('POST', '/api/github/prs/:owner/:repo/:n/review', async ({ params, who }) => {
    const { review, detail } = await runReviewForPR(app, refOf(params), { owner: who?.user })
    const { pr, files, skipped, checks } = detail
    return { review, detail: { pr, files, skipped, checks } }
  })

  open('POST', '/api/github/prs/:owner/:repo/:n/post-review', POST, async ({ params, body, who, owner }) => {
    const ref = refOf(params)
    const payload = buildReviewPayload(app, ref, body, owner)
    await askToPost(app, ref, payload, { owner: who?.user, chatId: body.chatId, via: PANEL })
    return { posted: true, ...(await postReview(app, ref, payload)) }
  })

  host('POST', '/api/github/local-review', { folder: is.text, base: is.text }, ({ body, who }) => {
    if (app.tenant) throw new StatusError(403, 'Local review is only on the desktop app.')
    return localReview(app, body, { owner: who?.user })
  })
}

/** Asks by the same rules as when a model posts. */
async function askToPost(
  { approvals }: App,
  ref: PullRequestRef,
  payload: ReviewPayload,
  ctx: CallerContext,
) {
  const tool = 'post_pr_review'
  if (!approvals.needed(tool, 'remote', ctx)) return
  const summary = `Post a review on ${ref.owner}/${ref.repo} PR #${ref.number}\n\n${describePayload(payload)}`
  const answer = await approvals.request({ tool, risk: 'remote', args: { ...ref }, summary, ctx })
  if (answer === 'deny') throw new StatusError(403, 'Denied by the user')
}
