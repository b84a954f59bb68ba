import type { Graph } from '../../../common/workflows/workflow.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { removeEdge } from './edits.ts'

export function Connections({ nodes, edges }: Graph) {
  const labelOf = (id: string) => nodes.find((node) => node.id === id)?.label ?? id
  return (
    <ul className="workflows-connections">
      {edges.map(({ id, from, to }) => {
        const text = `${labelOf(from)} → ${labelOf(to)}`
        return (
          <li key={id}>
            <span className="me-auto truncate" dir="ltr">
              {text}
            </span>
            <ActionButton
              size="sm"
              variant="ghost"
              aria-label="Remove connection"
              aria-description={text}
              onClick={() => removeEdge(id)}
            >
              Remove
            </ActionButton>
          </li>
        )
      })}
    </ul>
  )
}
