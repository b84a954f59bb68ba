import type { ServerResponse } from 'node:http'
import { estimateTokens } from '../../common/tokens.ts'
import type { Answer, FakeToolCall } from './model-server.ts'

/** One event of the stream. */
export const frame = (data: unknown) => `data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

export function pieces(text: string | string[] = []): string[] {
  return typeof text === 'string' ? (text.match(/\S+\s*|\s+/g) ?? []) : text
}

export function countUsage(body: any, output: string) {
  return {
    prompt_tokens: estimateTokens(body.messages),
    completion_tokens: estimateTokens(output),
    cost: 0,
  }
}

/** Sends an answer the way that model servers stream it. */
export async function streamAnswer(res: ServerResponse, body: any, answer: Answer): Promise<void> {
  const { pace = 0, ends } = answer
  const send = async (data: string | Uint8Array) => {
    if (res.destroyed) return
    await new Promise((sent) => res.write(data, sent))
    if (pace) await new Promise((go) => setTimeout(go, pace))
  }
  const chunk = (delta: Record<string, unknown>, finish: string | null = null) =>
    send(
      frame({
        id: 'fake',
        object: 'chat.completion.chunk',
        model: body.model,
        choices: [{ index: 0, delta, finish_reason: finish }],
      }),
    )

  res.writeHead(200, { 'content-type': 'text/event-stream' })
  res.flushHeaders()
  for (const extra of answer.frames ?? []) await send(extra)
  for (const reasoning of pieces(answer.reasoning)) await chunk({ reasoning })
  if (answer.reasoningDetails) await chunk({ reasoning_details: answer.reasoningDetails })
  for (const content of pieces(answer.text)) await chunk({ content })
  for (const [index, tool] of (answer.tools ?? []).entries())
    for (const fragment of toolFragments(tool, index)) await chunk({ tool_calls: [fragment] })

  if (ends === 'broken') return void res.destroy()
  if (ends === 'cut') return void res.end()
  if (ends === 'stalled') return
  if (ends) return void res.end(frame({ error: ends }))

  const { finish = answer.tools ? 'tool_calls' : 'stop' } = answer
  if (finish) await chunk({}, finish)
  const usage = answer.usage === undefined ? countUsage(body, pieces(answer.text).join('')) : answer.usage
  if (usage) await send(frame({ choices: [], usage }))
  res.end(frame('[DONE]'))
}

/** A call arrives in pieces: first its name, then its arguments in two halves. */
function toolFragments({ name, args = {}, id }: FakeToolCall, index: number): Record<string, unknown>[] {
  const text = typeof args === 'string' ? args : JSON.stringify(args)
  const middle = Math.ceil(text.length / 2)
  return [
    { index, id: id ?? `call_fake_${callNumber++}`, function: { name, arguments: '' } },
    { index, function: { arguments: text.slice(0, middle) } },
    { index, function: { arguments: text.slice(middle) } },
  ]
}

let callNumber = 1
