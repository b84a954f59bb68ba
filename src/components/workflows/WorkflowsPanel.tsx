import { useEffect } from 'react'
import { useAppStore } from '../../store/store.ts'
import { WorkflowEditor } from './WorkflowEditor.tsx'
import { WorkflowList } from './WorkflowList.tsx'
import './workflows.css'

export function WorkflowsPanel() {
  const draft = useAppStore((state) => state.workflowDraft)
  const saved = useAppStore(({ workflows, workflowDraft }) =>
    workflows.find(({ id }) => id === workflowDraft?.id),
  )
  useEffect(() => void useAppStore.getState().refreshWorkflows(), [])

  // One frame for both faces: the focus stays in it when one gives way to the other.
  return (
    <aside className="side workflows" aria-label={saved ? 'Workflow editor' : 'Workflows'} tabIndex={-1}>
      {draft && saved ? <WorkflowEditor key={saved.id} draft={draft} saved={saved} /> : <WorkflowList />}
    </aside>
  )
}
