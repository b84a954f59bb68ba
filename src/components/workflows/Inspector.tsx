import { MAX_LABEL, type NodeType } from '../../../common/workflows/workflow.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, Select, textInput } from '../widgets/fields.tsx'
import { Connections } from './Connections.tsx'
import { changeNode, removeNode } from './edits.ts'
import { NodeFields, type NodeProps } from './NodeFields.tsx'
import { TYPE_OPTIONS } from './StepList.tsx'

export function Inspector({ graph, node }: NodeProps) {
  const { id, label, type } = node
  const edges = graph.edges.filter(({ from, to }) => from === id || to === id)
  return (
    <section className="card workflows-inspector" aria-label={`Inspector for ${label}`}>
      <header>
        <Field label="Node label">
          <input
            {...textInput(label, (text) => changeNode(id, { label: text }))}
            dir="auto"
            maxLength={MAX_LABEL}
          />
        </Field>
        <Field label="Node type">
          <Select
            value={type}
            options={TYPE_OPTIONS}
            onChange={(type) => changeNode(id, { type: type as NodeType })}
          />
        </Field>
        <ActionButton variant="danger" aria-label={`Delete ${label} node`} onClick={() => removeNode(id)}>
          Delete
        </ActionButton>
      </header>
      <NodeFields graph={graph} node={node} />
      {edges.length > 0 && (
        <div className="field">
          Connections
          <Connections nodes={graph.nodes} edges={edges} />
        </div>
      )}
    </section>
  )
}
