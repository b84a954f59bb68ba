import type {
  Graph,
  SavedWorkflow,
  Workflow,
  WorkflowEvent,
  WorkflowRun,
} from '../../common/workflows/workflow.ts'
import { api, post } from '../api/client.ts'
import { listRefresher, refresher } from './joined.ts'
import { keepSame } from './lists.ts'
import { atStart, type GetState, onEvents, type SetState, type Slice } from './state.ts'

const SHOWN_RUNS = 3

export type WorkflowDraft = Pick<Workflow, 'id' | 'name'> & Graph

interface WorkflowsSlice {
  /** The newest first; read when the panel opens, and after each change made there. */
  workflows: Workflow[]
  /** Until the list has loaded, an empty one does not mean that there are no workflows. */
  workflowsLoaded: boolean
  /** The editor's copy of the open workflow. It outlasts the panel, which closes for any other. */
  workflowDraft: WorkflowDraft | null
  /** The newest runs of the open workflow. */
  workflowRuns: WorkflowRun[]
  refreshWorkflows(): Promise<void>
  refreshWorkflowRuns(): Promise<void>
  /** What was changed in other workflows and not saved, by their ids. */
  keptWorkflows: Record<string, WorkflowDraft>
  /** Null goes back to the list. What was not saved waits until the workflow is opened again. */
  openWorkflow(workflow: Workflow | null): void
  editWorkflow(change: (draft: WorkflowDraft) => Partial<WorkflowDraft>): void
  /** Opens the new workflow. Creating and saving both give the core's warnings. */
  createWorkflow(name: string, graph: Graph): Promise<string[]>
  saveWorkflow(draft: WorkflowDraft): Promise<string[]>
  /** The toast that tells of the deletion offers to take it back. */
  deleteWorkflow(id: string): Promise<void>
  /** Runs the saved version; the result goes into the open chat. */
  runWorkflow(id: string): Promise<void>
  retryWorkflowNode(runId: string, nodeId: string): Promise<void>
}

// After a break of the event stream, an open panel catches up.
atStart({
  load: async (state) =>
    state.ui.right === 'workflows' && Promise.all([state.refreshWorkflows(), state.refreshWorkflowRuns()]),
})

function follow({ workflowId }: WorkflowEvent, _: SetState, get: GetState): void {
  if (workflowId === get().workflowDraft?.id) void get().refreshWorkflowRuns()
}
onEvents({ 'workflow.run': follow, 'workflow.node': follow, 'workflow.done': follow })

export const draftOf = ({ id, name, nodes, edges }: Workflow): WorkflowDraft => ({ id, name, nodes, edges })

export const workflows: Slice<WorkflowsSlice> = (set, get) => ({
  workflows: [],
  workflowsLoaded: false,
  workflowDraft: null,
  workflowRuns: [],
  keptWorkflows: {},

  refreshWorkflows: listRefresher(set, 'workflows', { workflowsLoaded: true }),
  refreshWorkflowRuns: refresher(async () => {
    const id = get().workflowDraft?.id
    if (!id) return
    const { runs } = await api<{ runs: WorkflowRun[] }>(`/api/workflows/${id}/runs?limit=${SHOWN_RUNS}`)
    if (id === get().workflowDraft?.id) set({ workflowRuns: keepSame(get().workflowRuns, runs) })
  }),

  openWorkflow(workflow) {
    set(({ workflowDraft: left, workflows, keptWorkflows }) => {
      const saved = workflows.find(({ id }) => id === left?.id)
      const isChanged = left && saved && keepSame(left, draftOf(saved)) !== left
      const { [left?.id ?? '']: _, ...others } = keptWorkflows
      const kept = isChanged ? { ...others, [left.id]: left } : others
      const workflowDraft = workflow && (kept[workflow.id] ?? draftOf(workflow))
      return { workflowDraft, workflowRuns: [], keptWorkflows: kept }
    })
    void get().refreshWorkflowRuns()
  },
  editWorkflow: (change) =>
    set(({ workflowDraft: draft }) => ({ workflowDraft: draft && { ...draft, ...change(draft) } })),

  async createWorkflow(name, graph) {
    const { workflow, warnings } = await post<SavedWorkflow>('/api/workflows', { name, ...graph })
    await get().refreshWorkflows()
    get().openWorkflow(workflow)
    return warnings
  },
  async saveWorkflow(draft) {
    const { id, ...parts } = draft
    const { workflow, warnings } = await post<SavedWorkflow>(`/api/workflows/${id}`, parts)
    await get().refreshWorkflows()
    // An emptied name or label has been filled in. Whoever has typed on meanwhile keeps that.
    if (get().workflowDraft === draft) set({ workflowDraft: keepSame(draft, draftOf(workflow)) })
    return warnings
  },
  async deleteWorkflow(id) {
    await post(`/api/workflows/${id}/remove`)
    // The editor closes before the list forgets the workflow, so that unsaved changes come back with it.
    get().openWorkflow(null)
    await get().refreshWorkflows()
    get().offerUndo('Workflow deleted', async () => {
      const workflow = await post<Workflow>(`/api/workflows/${id}/restore`)
      await get().refreshWorkflows()
      get().openWorkflow(workflow)
    })
  },
  async runWorkflow(id) {
    await post(`/api/workflows/${id}/run`, { chatId: get().chatId })
    await get().refreshWorkflowRuns()
  },
  async retryWorkflowNode(runId, nodeId) {
    await post(`/api/workflows/runs/${runId}/retry-node`, { nodeId })
    await get().refreshWorkflowRuns()
  },
})
