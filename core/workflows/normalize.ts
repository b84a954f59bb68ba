/** Makes a workflow's parts of whatever a request holds. Whether they fit together is asked afterwards. */
import { uid } from '../../common/ids.ts'
import { recordOf } from '../../common/records.ts'
import { asText } from '../../common/text.ts'
import {
  type Graph,
  isNodeType,
  MAX_LABEL,
  NODE_LABELS,
  type NodeType,
  type WorkflowEdge,
  type WorkflowNode,
} from '../../common/workflows/workflow.ts'

/** Where nodes stand that name no place. */
const GRID = { margin: 40, columns: 4, across: 190, down: 130 }

export interface WorkflowInput {
  name?: unknown
  nodes?: unknown
  edges?: unknown
}

type Parts = Graph & { name: string }

/** What the input leaves out stays as it was. */
export function normalize({ name, nodes, edges }: WorkflowInput, previous?: Parts): Parts {
  return {
    name:
      asText(name ?? previous?.name)
        .trim()
        .slice(0, MAX_LABEL) || 'Untitled workflow',
    nodes: Array.isArray(nodes) ? nodes.map(recordOf).map(cleanNode) : (previous?.nodes ?? []),
    edges: Array.isArray(edges) ? edges.map(recordOf).map(cleanEdge) : (previous?.edges ?? []),
  }
}

function numberOr(value: unknown, otherwise: number): number {
  const number = Number.parseFloat(asText(value))
  return Number.isFinite(number) ? number : otherwise
}

function cleanNode(node: Record<string, unknown>, position: number): WorkflowNode {
  const type = asText(node.type)
  const label = asText(node.label) || (isNodeType(type) ? NODE_LABELS[type] : type) || 'Node'
  return {
    id: asText(node.id) || uid('n_'),
    type: (type || 'agent') as NodeType,
    label: label.slice(0, MAX_LABEL),
    config: recordOf(node.config),
    x: numberOr(node.x, GRID.margin + (position % GRID.columns) * GRID.across),
    y: numberOr(node.y, GRID.margin + Math.floor(position / GRID.columns) * GRID.down),
  }
}

const cleanEdge = ({ id, from, to, label }: Record<string, unknown>): WorkflowEdge => ({
  id: asText(id) || uid('e_'),
  from: asText(from),
  to: asText(to),
  label: asText(label),
})
