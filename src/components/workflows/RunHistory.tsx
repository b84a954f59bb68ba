import { Ban, Check, Ellipsis, X } from 'lucide-react'
import { type ComponentType, memo } from 'react'
import { topologicalOrder } from '../../../common/workflows/graph.ts'
import type { NodeStatus, WorkflowNode, WorkflowRun } from '../../../common/workflows/workflow.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { Badge, type BadgeTone, Spinner } from '../widgets/marks.tsx'
import { ScrollingText } from '../widgets/ScrollingText.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { workflowStatusColors } from './status.tsx'

const RUN_TONES: Record<WorkflowRun['status'], BadgeTone> = {
  running: 'accent',
  done: 'ok',
  failed: 'bad',
  cancelled: 'bad',
}

const SIGNS: Record<NodeStatus, ComponentType> = {
  queued: Ellipsis,
  running: Spinner,
  done: Check,
  failed: X,
  denied: Ban,
}

export const RunHistory = memo(function RunHistory() {
  const runs = useAppStore((state) => state.workflowRuns)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
    <section className="stack workflows-runs" aria-label="Run history" tabIndex={0}>
      <h3>Runs</h3>
      {!runs.length && <p className="note">No runs yet. Press Run to execute this pipeline.</p>}
      {runs.map((run) => (
        <Run key={run.id} run={run} />
      ))}
    </section>
  )
})

function Run({ run }: { run: WorkflowRun }) {
  const nodes = topologicalOrder(run.workflow)
  const outputs = nodes.flatMap(({ id, label }) =>
    run.nodes[id].output ? `${label}:\n${run.nodes[id].output}` : [],
  )
  return (
    <article className="stack workflows-run">
      <header>
        <Badge tone={RUN_TONES[run.status]}>{run.status}</Badge>
        <time className="note">{formatLocalDateTime(run.createdAt)}</time>
      </header>
      <ul>
        {nodes.map((node) => (
          <NodeLine key={node.id} run={run} node={node} />
        ))}
      </ul>
      {outputs.length > 0 && (
        <details>
          <summary>Outputs</summary>
          <ScrollingText dir="auto">{outputs.join('\n\n')}</ScrollingText>
        </details>
      )}
    </article>
  )
}

function NodeLine({ run, node: { id, label } }: { run: WorkflowRun; node: WorkflowNode }) {
  const { status, error } = run.nodes[id]
  const Sign = SIGNS[status]
  const retry = () => toastFailure(useAppStore.getState().retryWorkflowNode(run.id, id))
  return (
    <li data-tone={workflowStatusColors[status]}>
      <Sign />
      <span>
        <bdi>{label}</bdi>:{' '}
        <em>
          {status}
          {error && ` — ${error}`}
        </em>
      </span>
      {status === 'failed' && (
        <ActionButton size="sm" aria-label={`Retry ${label}`} onClick={retry}>
          Retry
        </ActionButton>
      )}
    </li>
  )
}
