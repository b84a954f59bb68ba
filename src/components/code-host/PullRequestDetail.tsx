import { ExternalLink } from 'lucide-react'
import { type ChecksSummary, listSkipped } from '../../../common/code-host.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { bringIntoView } from '../widgets/in-view.ts'
import { Badge, type BadgeTone, Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { DiffView } from './DiffView.tsx'
import { Findings } from './Findings.tsx'
import { startFixAgent } from './fix-agent.ts'
import type { Opened, Reviewing } from './reviewing.ts'

const SKIPPED_NAMED = 5
const CHECK_TONES: Partial<Record<ChecksSummary['status'], BadgeTone>> = { success: 'ok', failure: 'bad' }

interface DetailProps {
  opened: Opened
  work: Reviewing
}

export function PullRequestDetail({ opened, work }: DetailProps) {
  const { pr, checks, skipped, gaps, review, files } = opened
  const isNewest = !review?.head_sha || !pr.head_sha || review.head_sha === pr.head_sha
  return (
    <section className="stack" aria-label="PR detail">
      <div
        // A pull request opens below a list that may fill the panel, or far above the form of the local review.
        ref={bringIntoView}
        className="stack code-host-head"
      >
        <h3 dir="auto">{pr.title}</h3>
        <p className="note">{`${pr.head} -> ${pr.base}${pr.draft ? ' · draft (review on request)' : ''}`}</p>
        {checks && (
          <p className="note">
            <Badge tone={CHECK_TONES[checks.status]}>{checks.conclusion ?? checks.status}</Badge> CI checks (
            {checks.runs.length})
          </p>
        )}
        {skipped.length > 0 && (
          <p className="text-note text-warn">
            Skipped {skipped.length} file(s): {listSkipped(skipped.slice(0, SKIPPED_NAMED))}
            {skipped.length > SKIPPED_NAMED && '…'}
          </p>
        )}
        {gaps.map((gap) => (
          <p key={gap} className="text-note text-warn">
            {gap}
          </p>
        ))}
        <Actions opened={opened} work={work} />
      </div>
      {review && !isNewest && (
        <p className="text-note text-warn">
          This review is older than the newest push. Review again to have that read too.
        </p>
      )}
      {review && <Findings findings={review.findings} />}
      <DiffView files={files} />
    </section>
  )
}

/** What can be done with a pull request; a local review belongs to none, and gets no buttons. */
function Actions({ opened: { at, pr, review }, work }: DetailProps) {
  const { busy, run } = useWork()
  const isReviewing = !!at && work.reviewPhase === 'reviewing'
  const isPosting = work.reviewPhase === 'posting'
  const fix = () =>
    run('fix', () => startFixAgent(review!), 'Fix agent started. Watch it in the Agents panel.')
  return (
    <div className="actions">
      <ActionButton
        size="sm"
        variant="primary"
        disabled={!at || isReviewing}
        onClick={() => work.review(at!)}
      >
        {isReviewing && <Spinner />}
        {isReviewing ? 'Reviewing…' : 'Review now'}
      </ActionButton>
      <ActionButton
        size="sm"
        disabled={!at || !review || isPosting}
        onClick={() => work.postReview(at!, review!)}
      >
        {isPosting && <Spinner />}
        {isPosting ? 'Posting…' : 'Post review'}
      </ActionButton>
      <ActionButton
        size="sm"
        variant="ghost"
        disabled={!at || !review?.findings.length || !!busy}
        onClick={fix}
      >
        Fix findings
      </ActionButton>
      {pr.html_url && (
        <a className="link code-host-link" href={pr.html_url} target="_blank" rel="noreferrer">
          Open on GitHub <ExternalLink />
        </a>
      )}
    </div>
  )
}
