import { safeJson } from '../../common/json.ts'
import { type Figures, type Wire, wholeText } from './model-stream.ts'
import { countTokens, renderPrompt } from './prompt-reader.ts'

const NANOSECONDS = 1_000_000

const FIELD = 'json: cannot unmarshal'

/** What the types of `/api/chat` do not take: it is stricter than the address that others share. */
export function faultInNativeChat({ messages }: { messages: any[] }): string | undefined {
  for (const { content, images = [], tool_calls: calls = [] } of messages) {
    if (typeof content !== 'string')
      return `${FIELD} array into Go struct field ChatRequest.messages.content of type string`
    if (images.some((one: string) => one.startsWith('data:'))) return 'illegal base64 data at input byte 4'
    if (calls.some((call: any) => typeof call.function.arguments !== 'object'))
      return `${FIELD} string into Go struct field ChatRequest.messages.tool_calls.function.arguments of type api.ToolCallFunctionArguments`
  }
}

/** Drops the oldest messages until the rest fits; system messages and the newest stay, whatever becomes of them. */
export function fitByDropping(
  { messages, tools }: { messages: any[]; tools?: unknown[] },
  window: number,
): any[] {
  const size = (list: any[]) => countTokens(renderPrompt({ messages: list, tools }))
  let kept = messages
  while (size(kept) > window) {
    const oldest = kept.findIndex(({ role }, at) => role !== 'system' && at < kept.length - 1)
    if (oldest < 0) break
    kept = kept.toSpliced(oldest, 1)
  }
  return kept
}

/** The way of `/api/chat`: an object in each line, thoughts under another name, calls whole. */
export function lineWire({ model, tools }: { model: string; tools?: unknown[] }, figures: Figures): Wire {
  const line = (rest: object) =>
    `${JSON.stringify({ model, created_at: new Date().toISOString(), ...rest })}\n`
  const say = (message: object) =>
    line({ message: { role: 'assistant', content: '', ...message }, done: false })
  /** With tools, a text that begins like a call is kept back until its end tells whether it is one. */
  let held = ''
  const mayBeCall = (content: unknown) => !!tools?.length && (!!held || /^\s*\{/.test(String(content)))
  let hasBegun = false
  return {
    type: 'application/x-ndjson',
    piece({ content, reasoning }) {
      if (content && !hasBegun && mayBeCall(content)) {
        held += content
        return ''
      }
      hasBegun ||= !!content
      return say({ content, thinking: reasoning })
    },
    tool({ name, args = {}, id }, index) {
      const read = typeof args === 'string' ? safeJson<object | null>(args, null) : args
      // Arguments that make no call come as text.
      if (!read) return [say({ content: args })]
      const call = { id: id ?? `call_${index}${Date.now()}`, function: { index, name, arguments: read } }
      return [say({ tool_calls: [call] })]
    },
    end: (finish, { text }) => [
      ...(held ? [say({ content: held })] : []),
      line({
        message: { role: 'assistant', content: '' },
        done: true,
        // After tool calls, too, the reason is "stop".
        done_reason: finish === 'length' ? 'length' : 'stop',
        prompt_eval_count: figures.tokens,
        prompt_eval_duration: Math.round(figures.ms * NANOSECONDS),
        eval_count: countTokens(wholeText(text)),
        eval_duration: NANOSECONDS,
      }),
    ],
    failure: (error) => `${JSON.stringify({ error: (error as { message?: string }).message })}\n`,
  }
}
