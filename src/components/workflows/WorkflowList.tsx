import { Plus, Workflow } from 'lucide-react'
import { useState } from 'react'
import { countNoun } from '../../../common/text.ts'
import type { Graph } from '../../../common/workflows/workflow.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { blankGraph, chainOf, workflowTemplates } from './templates.ts'

export function WorkflowList() {
  const workflows = useAppStore((state) => state.workflows)
  const [isCreating, setCreating] = useState(false)
  const { createWorkflow, openWorkflow, toast } = useAppStore.getState()

  async function create(name: string, graph: Graph): Promise<void> {
    if (isCreating) return
    setCreating(true)
    const warn = (warnings: string[]) => warnings.length && toast(warnings.join(' '), 'info')
    await toastFailure(createWorkflow(name, graph).then(warn))
    setCreating(false)
  }

  return (
    <>
      <PanelHeader
        title="Workflows"
        actions={
          <ActionButton
            size="sm"
            variant="soft"
            icon={Plus}
            onClick={() => create('New workflow', blankGraph())}
          >
            New workflow
          </ActionButton>
        }
      />
      <section className="card workflows-templates">
        <h3>Templates</h3>
        <div className="actions">
          {Object.entries(workflowTemplates).map(([name, steps]) => (
            <ActionButton
              key={name}
              size="sm"
              aria-label={`New workflow from template ${name}`}
              onClick={() => create(name, chainOf(steps))}
            >
              {name}
            </ActionButton>
          ))}
        </div>
      </section>
      {!workflows.length && (
        <p className="empty">
          No workflows yet. Start from a template or a blank canvas, connect nodes, save, then run it whenever
          you need it.
        </p>
      )}
      <ul className="workflows-saved">
        {workflows.map((workflow) => (
          <li key={workflow.id}>
            <button
              type="button"
              className="row"
              aria-label={`Open workflow ${workflow.name}`}
              onClick={() => openWorkflow(workflow)}
            >
              <Workflow />
              <span>
                <bdi>{workflow.name}</bdi>
                <small>
                  {countNoun(workflow.nodes.length, 'node')} ·{' '}
                  {countNoun(workflow.edges.length, 'connection')}
                </small>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  )
}
