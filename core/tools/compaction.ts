import { readSpilledResult } from '../loop/spill.ts'
import { fields, ofGroup, text } from './arguments.ts'

export const compactionTools = ofGroup('web', [
  {
    name: 'recall_tool_result',
    risk: 'read',
    description:
      'Read back a large tool result that was spilled to disk. Its id stands in the details of the tool step; the full text comes back.',
    parameters: fields(['id'], { id: text('Tool call id or spilled file name') }),
    label: ({ id }) => `Recall tool result ${id ?? ''}`.trim(),
    run: ({ id }, ctx) => readSpilledResult(ctx.app, id, ctx),
  },
])
