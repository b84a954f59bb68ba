import { is } from '../../common/shape.ts'
import { isNodeType } from '../../common/workflows/workflow.ts'
import { TEXT } from '../store/forms.ts'

/** As a workflow and each of its runs store it. */
export const GRAPH = {
  nodes: [
    { id: TEXT, type: is.required(is.kind('a type of node', isNodeType)), label: '', config: {}, x: 0, y: 0 },
  ],
  edges: [{ id: TEXT, from: TEXT, to: TEXT, label: '' }],
}
