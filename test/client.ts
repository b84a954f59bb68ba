import { EventSourceParserStream } from 'eventsource-parser/stream'
import type { Chat } from '../common/chats/chats.ts'
import type { AssistantMessage } from '../common/chats/messages.ts'
import type { EventName, ServerEvent, ServerEvents } from '../common/events.ts'
import type { FileMeta } from '../common/files.ts'
import { PATIENCE } from './patience.ts'

/** A refusal of the local API. */
export class Refusal extends Error {
  status: number

  constructor(status: number, text: string) {
    super(text)
    this.status = status
  }
}

async function contentOf(response: Response): Promise<any> {
  const reply = await response.json()
  if (!response.ok) throw new Refusal(response.status, reply.error)
  return reply
}

/** Does over HTTP what the interface does: calls routes and follows the event stream. */
export class Client {
  url = ''
  token = ''
  /** Everything that the stream has brought, oldest first. */
  events: ServerEvent[] = []
  /** Hears every event as it comes. */
  onEvent?: (event: ServerEvent) => void
  #waiting = new Set<() => void>()
  #stream?: AbortController

  /** Connects to a running core and returns once the stream is open. */
  async connect(url: string, token: string): Promise<void> {
    this.url = url
    this.token = token
    this.disconnect()
    const stream = new AbortController()
    this.#stream = stream
    const { body } = await this.fetch('/api/events', { signal: stream.signal })
    void this.#record(body!).catch((error) => {
      if (!stream.signal.aborted && error.message !== 'terminated') throw error
    })
  }

  disconnect(): void {
    this.#stream?.abort()
  }

  async #record(body: ReadableStream<Uint8Array<ArrayBuffer>>): Promise<void> {
    const frames = body.pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream())
    for await (const { event, data } of frames) {
      const one = { type: event, data: JSON.parse(data) } as ServerEvent
      this.events.push(one)
      this.onEvent?.(one)
      for (const look of this.#waiting) look()
    }
  }

  /** The first event of that name that fits, also one that has come already. */
  event<Name extends EventName>(
    name: Name,
    fits: (data: ServerEvents[Name]) => boolean = () => true,
    patience = PATIENCE,
  ): Promise<ServerEvents[Name]> {
    return new Promise((resolve, reject) => {
      let seen = 0
      const end = () => {
        clearTimeout(timer)
        this.#waiting.delete(look)
      }
      const look = () => {
        for (; seen < this.events.length; seen++) {
          const { type, data } = this.events[seen]
          if (type !== name || !fits(data as ServerEvents[Name])) continue
          end()
          return resolve(data as ServerEvents[Name])
        }
      }
      const timer = setTimeout(() => {
        end()
        const names = this.events.slice(-20).map(({ type }) => type)
        reject(new Error(`No fitting "${name}" came in ${patience} ms. The last events: ${names.join(', ')}`))
      }, patience)
      this.#waiting.add(look)
      look()
    })
  }

  fetch(path: string, init: RequestInit = {}): Promise<Response> {
    return fetch(this.url + path, { ...init, headers: { 'x-brennic-token': this.token, ...init.headers } })
  }

  async request(method: string, path: string, body?: unknown): Promise<any> {
    const response = await this.fetch(path, {
      method,
      ...(body !== undefined && {
        body: JSON.stringify(body),
        headers: { 'Content-Type': 'application/json' },
      }),
    })
    return contentOf(response)
  }

  /** Uploads a file as the message box does. In a private chat: `{ private: '1', chat: id }`. */
  async upload(
    name: string,
    content: string | Uint8Array,
    more: Record<string, string> = {},
  ): Promise<FileMeta> {
    const body = typeof content === 'string' ? content : new Uint8Array(content)
    const query = new URLSearchParams({ name, ...more })
    return contentOf(await this.fetch(`/api/upload?${query}`, { method: 'POST', body }))
  }

  get = (path: string) => this.request('GET', path)
  post = (path: string, body?: unknown) => this.request('POST', path, body)
  put = (path: string, body?: unknown) => this.request('PUT', path, body)
  patch = (path: string, body?: unknown) => this.request('PATCH', path, body)
  delete = (path: string, body?: unknown) => this.request('DELETE', path, body)

  /** Sends a message and returns the answer, once it has ended. */
  async ask(chatId: string, text: string, options: Record<string, unknown> = {}): Promise<AssistantMessage> {
    const seen = new Set(this.events)
    await this.post(`/api/chats/${chatId}/send`, { text, ...options })
    const isNew = (data: unknown) => !this.events.find((event) => event.data === data && seen.has(event))
    const done = await this.event('msg.done', (data) => data.chatId === chatId && isNew(data))
    const chat: Chat = await this.get(`/api/chats/${chatId}`)
    return chat.messages.find(({ id }) => id === done.msgId) as AssistantMessage
  }
}
