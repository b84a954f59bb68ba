import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

interface Waiting {
  method: string
  resolve: (result: any) => void
  reject: (error: Error) => void
}

/**
 * A conversation with the whole web engine or with one page, worker or frame of it: commands are sent,
 * events listened for (`session.on('Page.loadEventFired', …)`).
 */
export class Session extends EventEmitter<Events & { closed: [] }> {
  protected readonly write: (message: object) => void
  readonly id: string | undefined
  readonly #waiting: Map<number, Waiting> = new Map()
  static #last = 0
  closed = false

  constructor(write: (message: object) => void, id?: string) {
    super()
    this.setMaxListeners(0)
    this.write = write
    this.id = id
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...[params]: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    if (this.closed) return Promise.reject(new Error(`${method}: the page has gone`))
    const id = ++Session.#last
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject })
      this.write({ id, method, params, sessionId: this.id })
    })
  }

  /** Takes what the engine sent to this session. */
  receive(message: Message): void {
    if (message.method) {
      this.emit(message.method as any, message.params as any)
      return
    }
    const waiting = this.#waiting.get(message.id!)
    this.#waiting.delete(message.id!)
    if (message.error) waiting?.reject(new Error(message.error.message))
    else waiting?.resolve(message.result)
  }

  end(): void {
    if (this.closed) return
    this.closed = true
    for (const { method, reject } of this.#waiting.values()) reject(new Error(`${method}: the page has gone`))
    this.#waiting.clear()
    this.emit('closed')
  }
}

interface Message {
  id?: number
  sessionId?: string
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

/** Speaks with a web engine over its pipe; `attach` opens a conversation with one page. */
export class Connection extends Session {
  readonly #sessions: Map<string, Session> = new Map()

  constructor(input: Writable, output: Readable) {
    super((message) => void input.write(`${JSON.stringify(message)}\0`))
    input.on('error', () => this.end())
    output.on('error', () => this.end())
    output.on('close', () => this.end())

    let begun: Buffer[] = []
    output.on('data', (chunk: Buffer) => {
      let start = 0
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        const message = Buffer.concat([...begun, chunk.subarray(start, end)])
        begun = []
        start = end + 1
        this.#dispatch(JSON.parse(message.toString()))
      }
      if (start < chunk.length) begun.push(chunk.subarray(start))
    })
  }

  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true })
    return this.session(sessionId)
  }

  /** The conversation that `Target.attachedToTarget` announced. */
  session(id: string): Session {
    return this.#sessions.get(id)!
  }

  override end(): void {
    super.end()
    for (const session of this.#sessions.values()) session.end()
    this.#sessions.clear()
  }

  #dispatch(message: Message): void {
    const { method, params, sessionId } = message as Message & { params: { sessionId: string } }
    if (method === 'Target.attachedToTarget') {
      this.#sessions.set(params.sessionId, new Session(this.write, params.sessionId))
    }
    const session = sessionId ? this.#sessions.get(sessionId) : this
    session?.receive(message)
    if (method === 'Target.detachedFromTarget') {
      this.#sessions.get(params.sessionId)?.end()
      this.#sessions.delete(params.sessionId)
    }
  }
}
