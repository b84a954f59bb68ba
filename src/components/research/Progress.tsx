import type { ResearchState } from '../../../common/research.ts'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner } from '../widgets/marks.tsx'

/** What a run is doing, or why it failed. */
export function Progress({ run: { status, stage, error } }: { run: ResearchState }) {
  if (status === 'failed') return <ErrorLine text={error} />
  if (status !== 'running') return null
  return (
    <p className="research-note actions" role="status">
      <Spinner /> {stage || 'Working'}…
    </p>
  )
}
