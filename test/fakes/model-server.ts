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
 * It takes whatever it is sent, until it is told to behave like a real server, with a window, tokens of its own
 * and rules (`Traits` lists what can be set):
 *
 *     model.behaveLike('llama-server')
 *     model.behaveLike({ kind: 'ollama', window: 4096, can: ['completion', 'tools'], slots: 1 })
 *     …
 *     expect(model.refused).toEqual([])
 *     expect(model.readings.at(-1)!.anew).toBeLessThan(100)
 *
 * In a test of the whole program it is a strict llama-server by itself, and another with
 * `await start({ server: 'ollama' })`. Replies are taken from the queue only by
 * requests that such a server accepts. What is sent ahead, to be answered with one token, takes none. Where all
 * slots are at work, a request waits.
 *
 * `const comeBack = await model.goAway()` closes it for a while. With `model.writesCalls = 'fenced'` it writes its
 * tool calls as text, as small models do.
 *
 * Its `url` is the address of a local server and of the local agent server, its `routerUrl` that of the model
 * router, which has a behaviour of its own.
 * Started as a program (`npm run model`) it stands in for a local server of the default settings.
 */
import type { ServerResponse } from 'node:http'
import { FakeServer, type ReceivedRequest, sendJson } from './http-server.ts'
import { countUsage, streamAnswer, wholeText } from './model-stream.ts'
import type { OllamaState } from './ollama.ts'
import { lineWire } from './ollama-chat.ts'
import { cutToRoom } from './prompt-reader.ts'
import type { ServerKind } from './server-kinds.ts'
import { listModels, playKind, traitsOfLocal, traitsOfRouted } from './server-lists.ts'
import { type Reading, StrictServer, type Traits } from './strict-server.ts'
import { WRITTEN_CALLS } from './written-calls.ts'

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
  /** The text comes again and again, as small models do it, until its room is used up or nobody listens. */
  endless?: boolean
  /** Milliseconds, or a promise, before the reply begins. */
  wait?: number | Promise<unknown>
  /** Milliseconds between two pieces. */
  pace?: number
  /** The usage that is reported: estimated when absent, none for null. */
  usage?: Record<string, unknown> | null
  finish?: string | null
  /**
   * Pieces that are sent as they stand before everything else: comments, events by name, garbage (`frame`
   * makes one).
   */
  frames?: (string | Uint8Array)[]
  /**
   * How the answer ends after its last piece: the connection is torn ("broken"), closed in good order without
   * a closing word ("cut"), kept open in silence ("stalled"), or an error is reported in the stream.
   */
  ends?: 'broken' | 'cut' | 'stalled' | { code?: number | string; message?: string }
}

export interface Refusal {
  status: number
  message?: string
  /** Seconds, or a date. */
  retryAfter?: number | string
  headers?: Record<string, string>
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
  { context = 128_000, inputs = ['text', 'image', 'file'], price = '0', remembered = '' } = {},
) {
  return {
    id,
    name,
    description: `${name}, a scripted model.`,
    context_length: context,
    architecture: { input_modalities: inputs },
    pricing: {
      prompt: price,
      completion: price,
      request: '0',
      ...(remembered && { input_cache_read: remembered }),
    },
    supported_parameters: ['tools', 'reasoning'],
    reasoning: null as Record<string, unknown> | null,
  }
}

export class ModelServer extends FakeServer {
  models: Record<string, unknown>[] = FAKE_MODELS
  /** Answers whatever the queue has no reply for. */
  answer: Script = (call) => `You said: ${lastUserText(call)}`
  /** The title that chats ask for in the background, which takes no reply from the queue. */
  title: Script = 'A scripted chat'
  /** The to-dos that are looked for after every answer, which take no reply from the queue either. */
  todos: Script = '{"items":[]}'
  /** The model writes its tool calls as text, in this form, and the server does not read them out of it. */
  writesCalls?: keyof typeof WRITTEN_CALLS
  /** What the server has installed and loaded, once it behaves like an Ollama. */
  ollama?: OllamaState
  /** What judges requests to the local server and to the router; without it everything is taken. */
  #strict: { local?: StrictServer; router?: StrictServer } = {}
  #queue: Script[] = []

  constructor() {
    super()
    this.on('GET /models', (call) => {
      const { local } = this.#strict
      return local && !isRouted(call) ? listModels(this, local, call) : { data: this.models }
    })
    this.on('GET /health', () => ({ status: 'ok' }))
    this.on('POST /chat/completions', (call, res) => this.#complete(call, res))
  }

  /** The address to give as the base of a local server, or of any provider while nothing is to be strict. */
  get url(): string {
    return `${this.origin}/v1`
  }

  get routerUrl(): string {
    return `${this.origin}${ROUTER}/v1`
  }

  /** From now on a local server of this kind stands at `url`, or the model router at `routerUrl`. */
  behaveLike(server: ServerKind | Traits): this {
    const traits = typeof server === 'string' ? { kind: server } : server
    if (traits.kind === 'router') {
      this.#strict.router = new StrictServer(traits, (id) => traitsOfRouted(this.models, id))
      return this
    }
    this.#strict.local = new StrictServer(traits, (id) => traitsOfLocal(this.models, id))
    if (traits.kind === 'ollama') this.on('POST /api/chat', (call, res) => this.#complete(call, res))
    playKind(this, this.#strict.local)
    return this
  }

  /** What the models read, one after the other. */
  get readings(): Reading[] {
    return Object.values(this.#strict).flatMap(({ readings }) => readings)
  }

  get refused(): string[] {
    return Object.values(this.#strict).flatMap(({ refused }) => refused)
  }

  /** The completion requests, without those for titles and to-dos, and what was sent ahead. */
  get calls(): ReceivedRequest[] {
    return this.requests.filter((request) => isChat(request) && this.#aside(request) === undefined)
  }

  /** Puts replies into the queue; each answers one request. */
  reply(...scripts: Script[]): this {
    this.#queue.push(...scripts)
    return this
  }

  /** The answer to what the program asks in the background. */
  #aside(call: ReceivedRequest): Script | undefined {
    if (isSentAhead(call)) return { text: 'Hm', pace: 20, finish: 'length' }
    return asksTitle(call) ? this.title : asksTodos(call) ? this.todos : undefined
  }

  async #complete(call: ReceivedRequest, res: ServerResponse): Promise<void> {
    const strict = isRouted(call) ? this.#strict.router : this.#strict.local
    if (strict && !(await strict.slotFor(res, { isShort: isSentAhead(call) }))) return
    const reading = strict?.judge(call)
    if (reading && 'status' in reading) return refuse(res, reading)
    if (strict && reading && !strict.hasRoom(res, reading)) return
    const script = this.#aside(call) ?? this.#queue.shift() ?? this.answer
    const reply = typeof script === 'function' ? await script(call) : script
    let answer = typeof reply === 'string' ? { text: reply } : reply
    await (typeof answer.wait === 'number'
      ? new Promise((go) => setTimeout(go, Number(answer.wait)))
      : answer.wait)
    if ('status' in answer) return refuse(res, answer)
    if (this.writesCalls && answer.tools)
      answer = { ...answer, text: WRITTEN_CALLS[this.writesCalls](answer.tools), tools: undefined }
    const content = wholeText(answer.text)
    if (strict && reading) {
      answer = cutToRoom(answer, reading.room)
      strict.keep(reading, content)
    }
    if (call.path.endsWith('/api/chat') && reading)
      return streamAnswer(res, call.body, answer, reading, lineWire(call.body, reading))
    if (call.body.stream) return streamAnswer(res, call.body, answer, reading)
    sendJson(res, 200, {
      id: 'fake',
      model: call.body.model,
      provider: 'Fake',
      choices: [{ index: 0, finish_reason: 'stop', message: { role: 'assistant', content } }],
      usage: answer.usage ?? countUsage(call.body, content, reading),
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

const ROUTER = '/router'
const isRouted = ({ path }: ReceivedRequest) => path.startsWith(ROUTER)
const isChat = ({ path }: ReceivedRequest) => /\/(chat\/completions|api\/chat)$/.test(path)

const isSentAhead = ({ body }: ReceivedRequest) => (body.max_tokens ?? body.options?.num_predict) === 1

/** A request for a title comes alone, or as one more message at the end of the talk. */
const asksTitle = (call: ReceivedRequest) => /\btitle for this chat\b/.test(lastUserText(call))

export const asksTodos = (call: ReceivedRequest): boolean =>
  [call.body?.messages?.[0], call.body?.messages?.at(-1)].some((message) =>
    String(message?.content).startsWith('You extract concrete to-dos'),
  )

function refuse(res: ServerResponse, refusal: Refusal): void {
  const { status, message = 'Refused', retryAfter, headers, body } = refusal
  const wait = retryAfter === undefined ? undefined : { 'retry-after': String(retryAfter) }
  sendJson(res, status, body ?? { error: { code: status, message } }, { ...headers, ...wait })
}
