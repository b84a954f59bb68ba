import type { ServerResponse } from 'node:http'
import { estimateTokens } from '../../common/tokens.ts'
import { estimateRequest } from '../../core/models/window.ts'
import type { Answer, FakeToolCall } from './model-server.ts'
import { countTokens } from './prompt-reader.ts'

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
    /** Lets all pieces go, and tells the whole text. */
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

export function countUsage(body: any, output: string, figures?: Figures) {
  return {
    prompt_tokens: figures?.tokens ?? estimateRequest(body.messages, body.tools),
    completion_tokens: figures ? countTokens(output) : estimateTokens(output),
    cost: 0,
  }
}

/** What a server counted of one request, where it counts. */
export interface Figures {
  tokens: number
  anew: number
  ms: number
}

/** How the pieces of an answer are written for the one who asked. */
export interface Wire {
  type: string
  piece(delta: Record<string, unknown>, finish?: string): string
  tool(call: FakeToolCall, index: number): string[]
  end(finish: string | null, answer: Answer): string[]
  failure(error: unknown): string
}

/** The way of `/v1`, which nearly all servers share. */
function eventWire(body: any, figures?: Figures): Wire {
  const piece: Wire['piece'] = (delta, finish) =>
    frame({
      id: 'fake',
      object: 'chat.completion.chunk',
      model: body.model,
      choices: [{ index: 0, delta, finish_reason: finish ?? null }],
    })
  return {
    type: 'text/event-stream',
    piece,
    tool: (call, index) => toolFragments(call, index).map((fragment) => piece({ tool_calls: [fragment] })),
    end(finish, answer) {
      const text = wholeText(answer.text)
      const usage = answer.usage === undefined ? countUsage(body, text, figures) : answer.usage
      const timings = figures && {
        cache_n: figures.tokens - figures.anew,
        prompt_n: figures.anew,
        prompt_ms: figures.ms,
      }
      return [
        ...(finish ? [piece({}, finish)] : []),
        ...(usage ? [frame({ choices: [], usage, ...(timings && { timings }) })] : []),
        frame('[DONE]'),
      ]
    },
    failure: (error) => frame({ error }),
  }
}

/** Sends an answer the way that model servers stream it. */
export async function streamAnswer(
  res: ServerResponse,
  body: any,
  answer: Answer,
  figures?: Figures,
  wire: Wire = eventWire(body, figures),
): Promise<void> {
  const { pace = 0, ends } = answer
  const send = async (data: string | Uint8Array) => {
    if (res.destroyed || res.writableEnded) return
    await new Promise((sent) => res.write(data, sent))
    if (pace) await new Promise((go) => setTimeout(go, pace))
  }
  const speak = async (text: Pieces, delta: (piece: string) => Record<string, unknown>) => {
    for (const piece of pieces(text))
      await (typeof piece === 'string' ? send(wire.piece(delta(piece))) : piece)
  }

  if (res.writableEnded) return
  res.writeHead(200, { 'content-type': wire.type })
  res.flushHeaders()
  for (const extra of answer.frames ?? []) await send(extra)
  await speak(answer.reasoning, (reasoning) => ({ reasoning }))
  if (answer.reasoningDetails) await send(wire.piece({ reasoning_details: answer.reasoningDetails }))
  do await speak(answer.text, (content) => ({ content }))
  while (answer.endless && !res.destroyed)
  for (const [index, tool] of (answer.tools ?? []).entries())
    for (const piece of wire.tool(tool, index)) await send(piece)

  if (ends === 'broken') return void res.destroy()
  if (ends === 'cut') return void res.end()
  if (ends === 'stalled') return
  if (ends) return void res.end(wire.failure(ends))

  const { finish = answer.tools ? 'tool_calls' : 'stop' } = answer
  for (const last of wire.end(finish, answer)) await send(last)
  res.end()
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
