/**
 * Judges requests as a real model server would: it has a window, counts tokens, and refuses in the very words of
 * its kind. `ModelServer.behaveLike` puts it before the scripted answers.
 */
import type { ServerResponse } from 'node:http'
import { DAY, MINUTE } from '../../common/time.ts'
import type { ReceivedRequest } from './http-server.ts'
import { faultInCalls, faultInFields, faultInMarks, faultInOrder, faultInTools } from './message-rules.ts'
import type { Refusal } from './model-server.ts'
import { faultInNativeChat, fitByDropping } from './ollama-chat.ts'
import { countTokens, PromptReader, renderPrompt } from './prompt-reader.ts'
import { KINDS, refusalOf, type ServerKind } from './server-kinds.ts'

export type Capability = 'completion' | 'tools' | 'vision' | 'thinking' | 'embedding'

export interface ModelTraits {
  /** The window in tokens; of an Ollama, what a request gets that asks for no `num_ctx`. */
  window?: number
  /** The largest window that can be asked for. */
  longest?: number
  can?: Capability[]
  /** The chat template takes messages in any order, call ids of any form and tools with bare fields. */
  easy?: boolean
  /** The largest window for which there is memory; 0 when the model itself has no room. */
  fits?: number
}

export interface Traits extends ModelTraits {
  kind: ServerKind
  /** How many conversations the server works on, and remembers, at once. */
  slots?: number
  /**
   * On one key the router takes so many requests to free variants of models, and counts anew with each minute of the
   * clock, or after so many milliseconds.
   */
  limit?: { requests?: number; every?: number; aDay?: number }
  /** All conversations share the window, as in a llama-server by itself: once that is full, all of them end. */
  sharesRoom?: boolean
  /** How many tokens the server says that it reads in a second; nothing waits for that. */
  speed?: number
  /** How many minutes an Ollama keeps a model by itself, where somebody has set that. */
  keeps?: number
  /** The server still loads its model. */
  loading?: boolean
  /** Models that differ from the rest, by id. A server that has some knows no others. */
  models?: Record<string, ModelTraits>
  /** The server is some years old: its lists name neither windows nor capabilities. */
  old?: boolean
}

/** What a model was given to read. */
export interface Reading {
  model: string
  tokens: number
  /** The tokens that the server did not remember from an earlier request. */
  anew: number
  /** How long the reading took, as the server says. */
  ms: number
  /** Tokens that are left for the answer. */
  room: number
  /** Messages that an Ollama dropped without a word, since they did not fit. */
  lost: number
  /** Pictures that the server dropped because the model cannot see. */
  unseen: number
}

/** What most models can do. */
const USUAL: Capability[] = ['completion', 'tools', 'vision', 'thinking']
const LONGEST = 131_072
const SPEED = 100

export class StrictServer {
  traits: Traits
  readings: Reading[] = []
  /** The words of each refusal. A program that mends its requests by itself shows here what it had to mend. */
  refused: string[] = []
  /** The window with which an Ollama has loaded each model. */
  loaded = new Map<string, number>()
  /** For how many minutes more it keeps each. */
  kept = new Map<string, number>()
  #readers = new Map<string, PromptReader>()
  #atWork = 0
  /** The tokens of what is at work. */
  #inRoom = new Map<ServerResponse, number>()
  #line: (() => void)[] = []
  /** The requests to free models, by key and count. */
  #counted = new Map<string, number>()
  #listed: (model: string) => ModelTraits | undefined

  /** `listed` tells what a list says of a model, where there is one. */
  constructor(traits: Traits, listed: (model: string) => ModelTraits | undefined = () => undefined) {
    this.traits = traits
    this.#listed = listed
  }

  of(model: string): Required<ModelTraits> {
    const { kind, models, ...shared } = this.traits
    const traits = { ...this.#listed(model), ...shared, ...models?.[model] }
    return {
      window: KINDS[kind].window,
      longest: LONGEST,
      can: USUAL,
      easy: false,
      fits: Infinity,
      ...traits,
    }
  }

  /**
   * Waits for a free slot, which is the request's until it is answered; false when its sender left before. An Ollama
   * that is left between the first and the last piece of a short answer never gets its slot back.
   */
  async slotFor(res: ServerResponse, { isShort }: { isShort: boolean }): Promise<boolean> {
    const slots = this.traits.slots ?? KINDS[this.traits.kind].slots
    if (this.#atWork >= slots) await new Promise<void>((go) => this.#line.push(go))
    else this.#atWork++
    const leave = () => {
      if (this.traits.kind === 'ollama' && isShort && res.headersSent && !res.writableEnded) return
      const next = this.#line.shift()
      if (next) next()
      else this.#atWork--
    }
    if (res.destroyed) leave()
    else res.once('close', leave)
    return !res.destroyed
  }

  /** Ends all that is at work when a request finds no room beside it. */
  hasRoom(res: ServerResponse, { model, tokens }: Reading): boolean {
    if (!this.traits.sharesRoom) return true
    this.#inRoom.set(res, tokens)
    res.once('close', () => this.#inRoom.delete(res))
    if (this.#inRoom.values().reduce((sum, each) => sum + each) <= this.of(model).window) return true
    const error = '{"error":{"code":500,"message":"Context size has been exceeded.","type":"server_error"}}'
    for (const each of this.#inRoom.keys()) {
      if (each.headersSent) each.end(`data: ${error}\n\n`)
      else each.writeHead(500, { 'content-type': 'application/json' }).end(error)
    }
    return false
  }

  /** What the model reads, or why it reads nothing. */
  judge(call: ReceivedRequest): Reading | Refusal {
    const verdict = this.#judge(call)
    if ('status' in verdict) this.refused.push(wordsOf(verdict.body))
    else this.readings.push(verdict)
    return verdict
  }

  #judge(call: ReceivedRequest): Reading | Refusal {
    const { path, body } = call
    const { traits } = this
    const { kind, models, slots, speed = SPEED } = traits
    const words = KINDS[kind]
    const isNative = path.endsWith('/api/chat')
    const refuse = (refusal: [number, string, Record<string, unknown>?]) =>
      refusalOf(isNative ? { body: (error) => ({ error }) } : words, refusal)

    const { model, messages, tools } = body
    const { can, easy, fits, longest, window: usual } = this.of(model)
    const tooMany = kind === 'router' && /[:/]free$/.test(model) && this.#countFree(call)
    if (tooMany) return tooMany
    if (traits.loading) return refuse([503, 'Loading model'])
    if (models && !models[model]) return refuse(words.unknown(model))
    if ((body.options?.num_ctx ?? usual) > fits)
      return refuse([500, 'model requires more system memory (8.6 GiB) than is available (3.0 GiB)'])
    if (!can.includes('completion') && words.noChat) return refuse(words.noChat(model))
    if (tools?.length && !can.includes('tools') && words.noTools) return refuse(words.noTools(model))
    const effort = isNative ? body.think : body.reasoning_effort
    if (effort === 'minimal' && kind === 'ollama')
      return refuse([
        400,
        `invalid reasoning value: 'minimal' (must be "high", "medium", "low", "max", or "none")`,
      ])
    if (effort && effort !== 'none' && !can.includes('thinking') && words.noThinking)
      return refuse(words.noThinking(model))

    const misfit = isNative && faultInNativeChat(body)
    if (misfit) return refuse([400, misfit])
    const pictures = picturesIn(messages)
    const isBlind = !can.includes('vision')
    if (pictures.length && isBlind && words.noPictures) return refuse(words.noPictures(model))
    if (
      kind === 'ollama' &&
      !isBlind &&
      pictures.some((one) => !/^(data:image\/(png|jpeg|webp);|\/9j|iVBOR|UklGR)/.test(one))
    )
      return refuse([400, 'invalid image input'])

    const fault =
      faultInCalls(messages) ??
      (kind === 'router' ? (faultInTools(tools) ?? faultInMarks(messages)) : undefined)
    if (fault) return refuse([400, fault])
    const complaint = kind !== 'router' && !easy && (faultInOrder(messages) ?? faultInFields(tools))
    if (complaint) return refuse(words.template(complaint))

    const reader = this.#readers.getOrInsertComputed(model, () => new PromptReader(slots ?? words.slots))
    const window = kind === 'ollama' ? Math.min(longest, body.options?.num_ctx ?? usual) : usual
    if (this.loaded.get(model) !== window) reader.forget()
    this.loaded.set(model, window)
    this.kept.set(model, Number.parseInt(body.keep_alive ?? traits.keeps ?? 5, 10))

    const output: number | undefined = isNative ? body.options?.num_predict : body.max_tokens
    const size = { tokens: countTokens(renderPrompt(body)), window, output }
    const countsOutput = kind === 'vllm' || kind === 'router'
    const cuts = kind === 'ollama' && !(isNative && body.truncate === false)
    if (!cuts && size.tokens + (countsOutput ? (output ?? 0) : 0) >= window)
      return refuse(words.tooLong(size))
    const kept = cuts ? fitByDropping(body, window) : messages
    const { tokens, anew } = reader.read(renderPrompt({ messages: kept, tools }))
    // An Ollama forgets its beginning and goes on for ever, unless it is told not to.
    const isEndless = kind === 'ollama' && !(isNative && body.shift === false)
    return {
      model,
      tokens: Math.min(tokens, window),
      anew: Math.min(anew, window),
      ms: (anew / speed) * 1000,
      room: Math.min(output && output > 0 ? output : Infinity, isEndless ? Infinity : window - tokens),
      lost: messages.length - kept.length,
      unseen: isBlind ? pictures.length : 0,
    }
  }

  #countFree({ headers }: ReceivedRequest): Refusal | undefined {
    const { requests = 20, every = MINUTE, aDay = 1000 } = this.traits.limit ?? {}
    const counts = [
      { name: 'min. ', most: requests, span: every },
      { name: 'day. Add 10 credits to unlock 1000 free model requests per day', most: aDay, span: DAY },
    ].map(({ name, most, span }) => {
      const until = (Math.floor(Date.now() / span) + 1) * span
      const key = `${headers.authorization} ${name} ${until}`
      return { name, most, until, key, taken: this.#counted.get(key) ?? 0 }
    })
    const full = counts.find(({ taken, most }) => taken >= most)
    if (full) return tooMany(full)
    for (const { key, taken } of counts) this.#counted.set(key, taken + 1)
  }

  /** The model remembers its own answer too. */
  keep({ model }: Reading, answer: string): void {
    this.#readers.get(model)?.keep(answer)
  }
}

function tooMany({ name, most, until }: { name: string; most: number; until: number }): Refusal {
  const headers = {
    'X-RateLimit-Limit': String(most),
    'X-RateLimit-Remaining': '0',
    'X-RateLimit-Reset': String(until),
  }
  const message = `Rate limit exceeded: free-models-per-${name}`
  // Despite their name they often come in the body alone.
  return { status: 429, body: { error: { message, code: 429, metadata: { headers } } } }
}

const wordsOf = (body: any): string => body.error.message ?? body.error

const picturesIn = (messages: any[]): string[] =>
  messages.flatMap(({ content, images = [] }) => [
    ...images,
    ...(Array.isArray(content) ? content : []).flatMap((part) => part.image_url?.url ?? []),
  ])
