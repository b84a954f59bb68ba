/** A run walks its nodes one at a time, and ends at the first that fails or is denied. */

import { errorText } from '../../common/errors.ts'
import { hasEnded } from '../../common/studies.ts'
import { topologicalOrder } from '../../common/workflows/graph.ts'
import type { NodeRunState, WorkflowEvent, WorkflowNode } from '../../common/workflows/workflow.ts'
import { EACH, maybe } from '../store/form.ts'
import { USAGE } from '../store/forms.ts'
import { assertNotStopped } from '../studies/run.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { GRAPH } from './graph-form.ts'
import { Denial, NODE_WORK } from './nodes.ts'
import { postIntoChat } from './output.ts'
import { promptOf } from './prompt.ts'
import { type LiveRun, queued, type WorkflowRuns } from './run.ts'

const OUTPUT_IN_EVENT = 4000

export const WORKFLOW_RUNS: WorkflowRuns['kind'] = {
  noun: 'workflow run',
  folder: 'workflows-runs',
  indent: 1,
  // Its nodes tell how far it is.
  unsaved: ['stage'],
  form: {
    workflowName: '',
    workflow: GRAPH,
    nodes: { [EACH]: { output: maybe(''), error: maybe(''), usage: USAGE } },
  },
  isWhole: ({ workflow, nodes }) =>
    workflow.nodes.length > 0 && workflow.nodes.every(({ id }) => nodes[id].status),
  pipeline: walk,
  announce: ({ events }, run) => events.emit(hasEnded(run) ? 'workflow.done' : 'workflow.run', eventOf(run)),
  failed: tellFailure,
}

const eventOf = ({ id, workflowId, owner, status }: LiveRun): WorkflowEvent => ({
  runId: id,
  workflowId,
  owner,
  status,
})

async function walk(runs: WorkflowRuns, run: LiveRun): Promise<undefined> {
  const order = topologicalOrder(run.workflow)
  if (order.length < run.workflow.nodes.length) throw new Error('The graph has a cycle.')
  for (const node of order) {
    if (run.nodes[node.id].status !== 'done') await runNode(runs, run, node)
    if (hasEnded(run)) return
  }
}

async function runNode(runs: WorkflowRuns, run: LiveRun, node: WorkflowNode): Promise<void> {
  const { app } = runs
  const state = run.nodes[node.id]
  const tell = (more?: Pick<NodeRunState, 'output' | 'error'>) =>
    app.events.emit('workflow.node', { ...eventOf(run), nodeId: node.id, nodeStatus: state.status, ...more })
  const end = (outcome: Partial<NodeRunState>) => {
    Object.assign(state, outcome, { endedAt: Date.now() })
    runs.save(run)
    tell({ output: state.output.slice(0, OUTPUT_IN_EVENT), error: state.error })
  }

  assertNotStopped(run)
  Object.assign(state, { status: 'running', startedAt: state.startedAt ?? Date.now() })
  runs.save(run)
  tell()
  try {
    const output = await NODE_WORK[node.type]({ app, runs, run, node, state, prompt: promptOf(run, node) })
    assertNotStopped(run)
    end({ status: 'done', output })
  } catch (error) {
    const isDenied = error instanceof Denial
    // Cut off by a quit or an update, the node has not failed: it goes on afterwards.
    if (run.signal.aborted || (app.restarting && !isDenied)) throw error
    // Run and node end in the same save: after a kill between two, the node would run again unasked.
    run.status = isDenied ? 'cancelled' : 'failed'
    end({ status: isDenied ? 'denied' : 'failed', error: hideSecrets(app, errorText(error)) })
    if (!isDenied) throw error
    runs.end(run, 'cancelled')
  }
}

/** The chat has been promised a result. */
function tellFailure(runs: WorkflowRuns, run: LiveRun) {
  const node = run.workflow.nodes.find(({ id }) => run.nodes[id].status === 'failed')
  const why = node
    ? ` at "${node.label}": ${run.nodes[node.id].error}\n\nWhat had finished is kept. Retry that step in the Workflows panel.`
    : `: ${run.error}`
  const text = `Workflow "${run.workflowName}" stopped with an error${why}`
  return postIntoChat(runs, run, `failed_${run.endedAt}`, text)
}

/** Sets the run going again. It passes over every node that is done. */
export function retryNode(runs: WorkflowRuns, run: LiveRun, nodeId: string): void {
  if (!Object.hasOwn(run.nodes, nodeId)) throw new Error(`No node "${nodeId}" in this run.`)
  if (run.nodes[nodeId].status === 'done')
    throw new Error('That node already finished; retry a failed node instead.')
  if (!hasEnded(run)) throw new Error('This run is still going; retry a node once it has ended.')

  // The node at which it ended runs again whichever was named, and must not take up the agents that failed it.
  for (const [id, { status }] of Object.entries(run.nodes)) if (status !== 'done') run.nodes[id] = queued()
  // A note of the failure that still waits for its chat is out of date.
  run.stopper.abort()
  Object.assign(run, { status: 'running', endedAt: null, untold: undefined })
  void runs.drive(run)
}
