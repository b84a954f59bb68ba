/** Posting has two steps, so that the person is asked about the very text that goes out. */
import type { App } from '../../common/app.ts'
import {
  type PostedReview,
  type PullRequestRef,
  REVIEW_EVENTS,
  type ReviewEvent,
  type ReviewFinding,
} from '../../common/code-host.ts'
import { StatusError } from '../../common/errors.ts'
import { codeBlock } from '../../common/markdown.ts'
import type { Viewer } from '../../common/owners.ts'
import { checked, is } from '../../common/shape.ts'
import { githubFetch, pullRequestPath } from './github-rest.ts'
import { dedupeAndRank } from './review/findings.ts'
import { belongsTo } from './saved-reviews.ts'

const KINDS: Record<ReviewEvent, string> = {
  COMMENT: 'Comment',
  APPROVE: 'Approve',
  REQUEST_CHANGES: 'Request changes',
}

interface PostRequest {
  reviewId?: string | null
  /** Used when there is no saved review of that id. */
  findings?: unknown[] | null
  summary?: string | null
  event?: string | null
}

/** What the code host takes to create a review. */
export interface ReviewPayload {
  body: string
  event: ReviewEvent
  /** Without the commit, the lines would be taken for those of whatever was pushed since. */
  commit_id?: string
  comments: { path: string; line: number; side: 'RIGHT'; body: string }[]
}

/** No refusal here may say "denied" or "403": the panel takes those for the person's own. */
export function buildReviewPayload(app: App, ref: PullRequestRef, request: PostRequest, viewer: Viewer) {
  const { reviewId, findings: own, summary, event } = request
  const saved = reviewId ? app.reviews.get(reviewId, viewer) : undefined
  if (reviewId && !saved && !own?.length) {
    throw new StatusError(
      404,
      'There is no such review. Review the pull request again, and post that review.',
    )
  }
  if (saved && !belongsTo(saved, ref)) {
    throw new StatusError(
      409,
      'That review was not made for this pull request, so it cannot be posted there.',
    )
  }
  const findings = saved?.findings ?? dedupeAndRank(own ?? [])
  const payload: ReviewPayload = {
    body: summary || saved?.summary || 'Reviewed by Brennic AI.',
    event: checked(is.oneOf(...REVIEW_EVENTS), event || 'COMMENT', 'event'),
    commit_id: saved?.head_sha,
    comments: findings.filter(({ line }) => line > 0).map(commentOf),
  }
  return payload
}

function commentOf({ file, line, severity, title, message, suggestion }: ReviewFinding) {
  const parts = [
    title && `**${title}** (${severity})`,
    message,
    suggestion && `\n\n${codeBlock(suggestion, 'suggestion')}`,
  ]
  return { path: file, line, side: 'RIGHT' as const, body: parts.filter(Boolean).join('\n\n') }
}

/** For the card that asks: the kind of review, and every word of it. */
export function describePayload({ event, body, comments }: ReviewPayload): string {
  const inline = comments.map(({ path, line, body }) => `${path}:${line}\n${body.replace(/\n{2,}/g, '\n')}`)
  return [`${KINDS[event]}, with ${comments.length} inline comment(s):\n${body}`, ...inline].join('\n\n')
}

export async function postReview(
  app: App,
  ref: PullRequestRef,
  payload: ReviewPayload,
): Promise<PostedReview> {
  const path = `${pullRequestPath(ref)}/reviews`
  const reply = await githubFetch<{ id?: number; html_url?: string }>(app, path, payload)
  const posted = { id: reply?.id, url: reply?.html_url }
  app.events.emit('github.review.posted', { ...ref, ...posted })
  return posted
}
