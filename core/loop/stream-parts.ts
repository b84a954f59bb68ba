import type { Sink } from '../../common/tools.ts'
import type { CompleteOptions } from '../models/complete.ts'

/** Shows one model call as it streams: its words, its thoughts, and the tools that the model's server runs itself. */
export function streamInto(sink: Sink): Required<NonNullable<CompleteOptions['callbacks']>> {
  let text: number | undefined
  let reasoning: number | undefined
  const serverTools = new Map<string, number>()
  return {
    onText(piece) {
      text ??= sink.addPart({ type: 'text', text: '' })
      sink.appendText(text, piece)
    },
    onReasoning(piece) {
      reasoning ??= sink.addPart({ type: 'reasoning', text: '' })
      sink.appendText(reasoning, piece)
    },
    onToolProgress({ toolCallId: id = '', tool: name = '', label, emoji = '', status }) {
      const known = serverTools.get(id)
      const part =
        known ??
        sink.addPart({
          type: 'tool',
          id,
          name,
          label: `${emoji} ${label || name}`.trim(),
          args: {},
          status: 'running',
          external: true,
          startedAt: Date.now(),
        })
      serverTools.set(id, part)
      const isDone = status === 'completed'
      if (isDone || known !== undefined) {
        sink.updatePart(part, { status: isDone ? 'done' : status, endedAt: Date.now() })
      }
      text = undefined
    },
  }
}
