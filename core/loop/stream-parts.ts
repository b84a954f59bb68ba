import type { ToolPart, ToolStatus } from '../../common/chats/messages.ts'
import type { Sink } from '../../common/tools.ts'
import type { AnswerCallbacks } from '../models/complete.ts'
import { CallFilter } from './written-calls.ts'

/** The server's words for the end of a step; with any other it is still at work. */
const ENDINGS = new Map<string | undefined, ToolStatus>([
  ['completed', 'done'],
  ['done', 'done'],
  ['error', 'error'],
  ['failed', 'error'],
  ['denied', 'denied'],
])

interface PartStream extends Required<Omit<AnswerCallbacks, 'onOutOfRoom'>> {
  /** Gives the tool calls that the model wrote as text, which are not shown, and the words before them. */
  endText(): ReturnType<CallFilter['end']>
  /** Ends the steps of which the server has not reported the end: after its answer, nobody will. No text is held on. */
  close(ending: Pick<ToolPart, 'status' | 'result'>): void
}

/**
 * Shows one model call as it streams: its words, its thoughts, and the tools that the model's server runs itself.
 * `callable` are the tools that the model may call.
 */
export function streamInto(sink: Sink, callable: string[] = []): PartStream {
  let text: number | undefined
  let reasoning: number | undefined
  const serverTools = new Map<string, number>()
  const open = new Set<number>()
  const words = new CallFilter(callable, (piece) => {
    text ??= sink.addPart({ type: 'text', text: '' })
    sink.appendText(text, piece)
  })
  const onReasoning = (piece: string) => {
    reasoning ??= sink.addPart({ type: 'reasoning', text: '' })
    sink.appendText(reasoning, piece)
  }
  return {
    onText: (piece) => words.hear(piece),
    onReasoning,
    endText: () => words.end(),
    onTextWasThought() {
      const held = words.restart()
      if (held) onReasoning(held)
      if (text === undefined) return
      sink.updatePart(text, { type: 'reasoning' })
      reasoning ??= text
      text = undefined
    },
    onRestart() {
      words.restart()
      for (const part of [text, reasoning]) if (part !== undefined) sink.updatePart(part, { text: '' })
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
      const ending = ENDINGS.get(status)
      if (ending) {
        open.delete(part)
        sink.updatePart(part, { status: ending, endedAt: Date.now() })
      } else if (known === undefined) open.add(part)
      text = undefined
    },
    close(ending) {
      words.open()
      for (const part of open) sink.updatePart(part, { ...ending, endedAt: Date.now() })
      open.clear()
    },
  }
}
