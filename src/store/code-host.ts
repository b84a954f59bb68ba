import { type PullRequestRef, pullRequestName, type ReviewFinding } from '../../common/code-host.ts'
import { onEvents, type Slice } from './state.ts'

interface ReviewProgress {
  status: 'reviewing' | 'ready' | 'done'
  findings?: ReviewFinding[]
  reviewId?: string
}

interface CodeHostSlice {
  /** What was last heard of each review, by "<owner>/<repo>#<number>". A review that fails sends no event. */
  githubReviews: Record<string, ReviewProgress>
}

const becomes =
  (ref: PullRequestRef, progress: ReviewProgress) =>
  ({ githubReviews }: CodeHostSlice) => ({
    githubReviews: { ...githubReviews, [pullRequestName(ref)]: progress },
  })

onEvents({
  'github.review.started': (ref, set) => set(becomes(ref, { status: 'reviewing', findings: [] })),
  'github.review.done': (done, set) => set(becomes(done, { status: 'ready', reviewId: done.reviewId })),
  'github.review.posted': (ref, set) => set(becomes(ref, { status: 'done' })),
})

export const codeHost: Slice<CodeHostSlice> = () => ({ githubReviews: {} })
