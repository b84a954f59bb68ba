import type { ServerResponse } from 'node:http'
import { estimateTokens } from '../../common/tokens.ts'
import type { Answer, FakeToolCall } from './model-server.ts'

/** One event of the stream. */
export const frame = (data: unknown) => `data: ${typeof data === 'string' ? data : JSON.stringify(data)}\n\n`

/**
 * A text of which each piece goes out when the test asks for it:
 *
 *     const words = dictate(['One ', 'two '])
 *     model.reply({ text: words.text })
 *     await shows(words.next())
 */
export function dictate(words: string[]) {
  const turns = words.map(() => Promise.withResolvers<void>())
  let said = 0
  return {
    text: words.flatMap((word, index) => [turns[index].promise, word]),
    /** Lets the next piece go, and tells the text until there. */
    next(): string {
      turns[said++].resolve()
      return words.slice(0, said).join('')
    },
    /** Lets everything go. */
    rest(): string {
      for (const turn of turns) turn.resolve()
      return words.join('')
    },
  }
}

/** For an answer's `wait`: each call is one arrival, and all are held until `count` have come. */
export function heldUntil(count: number): () => Promise<void> {
  const all = Promise.withResolvers<void>()
  return () => {
    if (--count === 0) all.resolve()
    return all.promise
  }
}

type Pieces = Answer['text']

const pieces = (text: Pieces = []) => (typeof text === 'string' ? (text.match(/\S+\s*|\s+/g) ?? []) : text)

export const wholeText = (text: Pieces) =>
  pieces(text)
    .filter((piece) => typeof piece === 'string')
    .join('')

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

  const speak = async (text: Pieces, delta: (piece: string) => Record<string, unknown>) => {
    for (const piece of pieces(text)) await (typeof piece === 'string' ? chunk(delta(piece)) : piece)
  }

  res.writeHead(200, { 'content-type': 'text/event-stream' })
  res.flushHeaders()
  for (const extra of answer.frames ?? []) await send(extra)
  await speak(answer.reasoning, (reasoning) => ({ reasoning }))
  if (answer.reasoningDetails) await chunk({ reasoning_details: answer.reasoningDetails })
  await speak(answer.text, (content) => ({ content }))
  for (const [index, tool] of (answer.tools ?? []).entries())
    for (const fragment of toolFragments(tool, index)) await chunk({ tool_calls: [fragment] })

  if (ends === 'broken') return void res.destroy()
  if (ends === 'cut') return void res.end()
  if (ends === 'stalled') return
  if (ends) return void res.end(frame({ error: ends }))

  const { finish = answer.tools ? 'tool_calls' : 'stop' } = answer
  if (finish) await chunk({}, finish)
  const usage = answer.usage === undefined ? countUsage(body, wholeText(answer.text)) : answer.usage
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
