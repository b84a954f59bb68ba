import { Plus, Workflow } from 'lucide-react'
import { countNoun } from '../../../common/text.ts'
import type { Graph } from '../../../common/workflows/workflow.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { PanelHeader } from '../widgets/SidePanel.tsx'
import { useWork } from '../widgets/work.ts'
import { blankGraph, chainOf, workflowTemplates } from './templates.ts'

export function WorkflowList() {
  const workflows = useAppStore((state) => state.workflows)
  const isLoaded = useAppStore((state) => state.workflowsLoaded)
  const kept = useAppStore((state) => state.keptWorkflows)
  const { run } = useWork()
  const { createWorkflow, openWorkflow, toast } = useAppStore.getState()

  const create = (name: string, graph: Graph) =>
    run('create', async () => {
      const warnings = await createWorkflow(name, graph)
      if (warnings.length) toast(warnings.join(' '), 'info')
    })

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
      <section className="card stack">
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
      {isLoaded && !workflows.length && (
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
                  {kept[workflow.id] && ' · unsaved changes'}
                </small>
              </span>
            </button>
          </li>
        ))}
      </ul>
    </>
  )
}
