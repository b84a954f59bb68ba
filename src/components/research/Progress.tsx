import type { ResearchState } from '../../../common/research.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner } from '../widgets/marks.tsx'

/** What a run is doing, why it failed, or what it could not answer. */
export function Progress({ run: { status, stage, error, unanswered } }: { run: ResearchState }) {
  if (status === 'failed') return <ErrorLine text={error} />
  if (status !== 'running') {
    if (!unanswered.length) return null
    return (
      <p className="note text-warn" dir="auto">
        Nothing was found for: {unanswered.join(' · ')}
      </p>
    )
  }
  return (
    <p className="note actions" role="status">
      <Spinner /> {stage || 'Working'}…
    </p>
  )
}
