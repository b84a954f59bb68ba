/**
 * A scripted model server. In a test:
 *
 *     const model = await startModelServer()
 *     model.reply('Hello.', { tools: [{ name: 'read_file', args: { path: 'a.txt' } }] }, 'It says hi.')
 *     model.reply({ status: 429, retryAfter: 1 }, { text: 'Half an ans', ends: 'broken' })
 *     model.answer = (call) => (call.body.tools ? 'With tools.' : 'Without.')
 *     …
 *     expect(model.calls[0].body.messages).toHaveLength(2)
 *     await model.close()
 *
 * Its `url` serves as the address of the model router, of a local server and of the local agent server.
 * Started as a program (`npm run model`) it stands in for a local server of the default settings.
 */
import type { ServerResponse } from 'node:http'
import { FakeServer, type ReceivedRequest, sendJson } from './http-server.ts'
import { countUsage, streamAnswer, wholeText } from './model-stream.ts'

export interface FakeToolCall {
  name: string
  /** A text is sent as it stands. */
  args?: Record<string, unknown> | string
  id?: string
}

export interface Answer {
  /** A text goes out word by word, a list piece by piece as it stands. A promise in it holds the rest back. */
  text?: string | (string | Promise<unknown>)[]
  reasoning?: Answer['text']
  reasoningDetails?: unknown[]
  tools?: FakeToolCall[]
  /** Milliseconds, or a promise, before the reply begins. */
  wait?: number | Promise<unknown>
  /** Milliseconds between two pieces. */
  pace?: number
  /** Estimated when absent; null reports none. */
  usage?: Record<string, unknown> | null
  finish?: string | null
  /** Sent as they stand before everything else: comments, events by name, garbage (`frame` makes one). */
  frames?: (string | Uint8Array)[]
  /**
   * How it ends after its last piece: the connection is torn ("broken"), closed in good order without a
   * closing word ("cut"), kept open in silence ("stalled"), or an error is reported in the stream.
   */
  ends?: 'broken' | 'cut' | 'stalled' | { code?: number | string; message?: string }
}

export interface Refusal {
  status: number
  message?: string
  /** Seconds, or a date. */
  retryAfter?: number | string
  wait?: Answer['wait']
  /** The whole body, in place of `message`. */
  body?: unknown
}

export type Reply = string | Answer | Refusal
export type Script = Reply | ((call: ReceivedRequest) => Reply | Promise<Reply>)

/** What the fake lists: free, paid and blind models, in the router's form with a local server's fields. */
export const FAKE_MODELS = [
  describeModel('stealth/crouton-alpha', 'Crouton Alpha', { context: 1_000_000 }),
  describeModel('fake/small-free', 'Small Free', { inputs: ['text'] }),
  describeModel('fake/paid', 'Paid', { price: '0.000002' }),
]

export function describeModel(
  id: string,
  name: string,
  { context = 128_000, inputs = ['text', 'image', 'file'], price = '0' } = {},
) {
  return {
    id,
    name,
    description: `${name}, a scripted model.`,
    context_length: context,
    architecture: { input_modalities: inputs },
    pricing: { prompt: price, completion: price, request: '0' },
    supported_parameters: ['tools', 'reasoning'],
    reasoning: null as Record<string, unknown> | null,
  }
}

export class ModelServer extends FakeServer {
  models: Record<string, unknown>[] = FAKE_MODELS
  /** Answers whatever the queue has no reply for. */
  answer: Script = (call) => `You said: ${lastUserText(call)}`
  /** Chats ask for their title in the background: it never takes a reply from the queue. */
  title: Script = 'A scripted chat'
  /** The same for the to-dos that are looked for after every answer. */
  todos: Script = '{"items":[]}'
  private queue: Script[] = []

  constructor() {
    super()
    this.on('GET /models', () => ({ data: this.models }))
    this.on('GET /health', () => ({ status: 'ok' }))
    this.on('POST /chat/completions', (call, res) => this.complete(call, res))
  }

  /** The address to give as the base of any provider. */
  get url(): string {
    return `${this.origin}/v1`
  }

  /** The completion requests, without those for titles and to-dos. */
  get calls(): ReceivedRequest[] {
    return this.requests.filter(
      (request) => request.path.endsWith('/chat/completions') && !asksTitle(request) && !asksTodos(request),
    )
  }

  /** Puts replies into the queue; each answers one request. */
  reply(...scripts: Script[]): this {
    this.queue.push(...scripts)
    return this
  }

  private async complete(call: ReceivedRequest, res: ServerResponse): Promise<void> {
    const aside = asksTitle(call) ? this.title : asksTodos(call) ? this.todos : undefined
    const script = aside ?? this.queue.shift() ?? this.answer
    const reply = typeof script === 'function' ? await script(call) : script
    const answer = typeof reply === 'string' ? { text: reply } : reply
    await (typeof answer.wait === 'number'
      ? new Promise((go) => setTimeout(go, Number(answer.wait)))
      : answer.wait)
    if ('status' in answer) return refuse(res, answer)
    if (call.body.stream) return streamAnswer(res, call.body, answer)
    const content = wholeText(answer.text)
    sendJson(res, 200, {
      id: 'fake',
      model: call.body.model,
      provider: 'Fake',
      choices: [{ index: 0, finish_reason: 'stop', message: { role: 'assistant', content } }],
      usage: answer.usage ?? countUsage(call.body, content),
    })
  }
}

export async function startModelServer(port = 0): Promise<ModelServer> {
  return new ModelServer().listen(port)
}

/** The text of the newest message that a person wrote. */
export function lastUserText(call: ReceivedRequest): string {
  const message = call.body.messages.findLast((one: { role: string }) => one.role === 'user')
  const content = message?.content ?? ''
  if (typeof content === 'string') return content
  return content.map((part: { text?: string }) => part.text ?? '').join(' ')
}

function asksTitle(call: ReceivedRequest): boolean {
  return call.body.messages?.length === 1 && /\btitle for this chat\b/.test(lastUserText(call))
}

export const asksTodos = (call: ReceivedRequest): boolean =>
  String(call.body?.messages?.[0]?.content).startsWith('You extract concrete to-dos')

function refuse(res: ServerResponse, { status, message = 'Refused', retryAfter, body }: Refusal): void {
  const headers = retryAfter === undefined ? {} : { 'retry-after': String(retryAfter) }
  sendJson(res, status, body ?? { error: { code: status, message } }, headers as Record<string, string>)
}

// Not awaited: the program imports this very file.
if (import.meta.main) import('./model-program.ts')
