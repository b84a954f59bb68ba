import { findingLine, type PullRequestRef, pullRequestName, REVIEW_EVENTS } from '../../common/code-host.ts'
import { errorText } from '../../common/errors.ts'
import { memberIn } from '../../common/owners.ts'
import { asText } from '../../common/text.ts'
import type { Caller, ToolArgs, ToolDefinition } from '../../common/tools.ts'
import { listPullRequests, listRepos, pullRequestPath } from '../code-host/github-rest.ts'
import { buildReviewPayload, describePayload, postReview } from '../code-host/post-review.ts'
import { runReviewForPR } from '../code-host/review-runs.ts'
import { fields, textParameters, wholeArgument } from './arguments.ts'

const REVIEW_TIMEOUT = 600_000
const POST_TIMEOUT = 120_000

const REPO = textParameters('owner', 'repo')
const PULL_REQUEST = { ...REPO, number: { type: 'integer' } }

const refOf = ({ owner, repo, number }: ToolArgs): PullRequestRef => ({
  owner: asText(owner),
  repo: asText(repo),
  number: Number(asText(number)),
})

const repoName = ({ owner, repo }: ToolArgs) => `${asText(owner)}/${asText(repo)}`

function payloadOf(args: ToolArgs, ctx: Caller) {
  const { app } = ctx
  const request = {
    reviewId: asText(args.review_id),
    summary: asText(args.summary),
    event: asText(args.event).toUpperCase(),
  }
  return buildReviewPayload(app, refOf(args), request, memberIn(app, app.approvals.ownerOf(ctx)))
}

function whatIsPosted(args: ToolArgs, ctx: Caller): string {
  try {
    return describePayload(payloadOf(args, ctx))
  } catch (error) {
    // The call fails with the same words.
    return errorText(error)
  }
}

export const pullRequestTools: ToolDefinition[] = [
  {
    name: 'github_repos',
    category: 'github',
    risk: 'read',
    description:
      'List the GitHub repos visible to the connected GitHub account (gh CLI on desktop, the org saved token in web mode).',
    parameters: fields([], { page: { type: 'integer' } }),
    label: () => 'GitHub: list repos',
    async run({ page }, { app }) {
      const repos = await listRepos(app, wholeArgument(page, 1, 1))
      const lines = repos.map(
        (repo) => `- ${repo.full_name}${repo.private ? ' (private)' : ''} — ${repo.html_url}`,
      )
      return lines.join('\n') || 'No repos found.'
    },
  },
  {
    name: 'github_pull_requests',
    category: 'github',
    risk: 'read',
    description: 'List open pull requests for a GitHub repo.',
    parameters: fields(['owner', 'repo'], REPO),
    label: (args) => `PRs: ${repoName(args)}`,
    async run(args, { app }) {
      const lines = (await listPullRequests(app, refOf(args))).map(
        ({ number, title, draft, head, base }) =>
          `- #${number} ${title}${draft ? ' (draft)' : ''} (${head} -> ${base})`,
      )
      return lines.join('\n') || 'No open pull requests.'
    },
  },
  {
    name: 'review_pull_request',
    category: 'github',
    risk: 'agents',
    description:
      'Review a pull request diff with a Crouton lens swarm (correctness, security, edge cases) plus a verifier, returning severity-ranked findings tied to file:line. Nothing is posted to GitHub.',
    parameters: fields(['owner', 'repo', 'number'], PULL_REQUEST),
    label: (args) => `Review PR #${asText(args.number)}: ${repoName(args)}`,
    timeoutMs: REVIEW_TIMEOUT,
    async run(args, ctx) {
      const { app, chatId, signal } = ctx
      const caller = { owner: app.approvals.ownerOf(ctx), chatId, signal }
      const { review } = await runReviewForPR(app, refOf(args), caller)
      const skipped = review.skipped.map(({ filename }) => filename).join(', ')
      return [
        review.summary,
        review.findings.map(findingLine).join('\n') || 'No findings.',
        `review_id for post_pr_review: ${review.id}`,
        ...(skipped ? [`Skipped: ${skipped}`] : []),
      ].join('\n')
    },
  },
  {
    name: 'post_pr_review',
    category: 'github',
    risk: 'remote',
    description:
      'Post a PR review to GitHub (inline comments + summary). Only runs after the user clicks Allow on the approval card; a Deny posts nothing. By default posts as COMMENT, never approves or merges.',
    parameters: fields(['owner', 'repo', 'number'], {
      ...PULL_REQUEST,
      ...textParameters('review_id', 'summary'),
      event: { type: 'string', enum: REVIEW_EVENTS },
    }),
    mustBePossible: async (args) => void pullRequestPath(refOf(args)),
    label: (args) => `Post review: ${pullRequestName(refOf(args))}`,
    summary: (args, ctx) =>
      `Post a review on ${repoName(args)} PR #${refOf(args).number} (inline comments + summary). Nothing is posted until you Allow.${ctx ? `\n\n${whatIsPosted(args, ctx)}` : ''}`,
    timeoutMs: POST_TIMEOUT,
    async run(args, ctx) {
      const { id, url } = await postReview(ctx.app, refOf(args), payloadOf(args, ctx))
      return `Posted review${id ? ` ${id}` : ''}${url ? ` — ${url}` : ''}.`
    },
  },
]
