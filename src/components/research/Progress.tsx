import type { ResearchState } from '../../../common/research.ts'
import { Spinner } from '../widgets/marks.tsx'

/** What a run is doing, or why it failed. */
export function Progress({ run: { status, stage, error } }: { run: ResearchState }) {
  if (status === 'failed' && error) return <p className="research-note">{error}</p>
  if (status !== 'running') return null
  return (
    <p className="research-note actions" role="status">
      <Spinner /> {stage || 'Working'}…
    </p>
  )
}
