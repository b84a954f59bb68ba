import type { ServerResponse } from 'node:http'
import type { EventName, ServerEvents } from '../../common/events.ts'

const PING_EVERY = 20_000
const MAX_UNREAD = 8 * 1024 * 1024
const DELTA_DELAY = 40

const HEAD = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-cache, no-transform',
  Connection: 'keep-alive',
  'X-Accel-Buffering': 'no',
}

/** For one client: false drops the event, true lets it pass, a record takes the payload's place. */
export type EventFilter = (type: EventName, payload: any) => boolean | object | undefined

/** Events that carry text as it is written: `text` continues the part's text from position `at` on. */
type DeltaName = {
  [Name in EventName]: ServerEvents[Name] extends { text: string; at: number } ? Name : never
}[EventName]

interface Outgoing {
  type: EventName
  data: unknown
  /** Made once for all clients that get the event as it is. */
  frame?: string
}

const frame = (type: EventName, data: unknown) => `event: ${type}\ndata: ${JSON.stringify(data)}\n\n`

function frameFor(event: Outgoing, filter?: EventFilter): string {
  const answer = filter ? filter(event.type, event.data) : true
  if (!answer) return ''
  return answer === true ? (event.frame ??= frame(event.type, event.data)) : frame(event.type, answer)
}

/** Carries server events to every open interface. */
export class EventHub {
  clients = new Map<ServerResponse, EventFilter | undefined>()
  listeners: ((type: EventName, payload: unknown) => void)[] = []
  pending = new Map<string, { type: DeltaName; data: { text: string } }>()
  /** Notices that wait for a client that may hear them. */
  unheard: Outgoing[] = []
  timer: NodeJS.Timeout | undefined
  flushAt = 0
  pingEvery: number

  constructor({ pingEvery = PING_EVERY } = {}) {
    this.pingEvery = pingEvery
  }

  /** Starts the stream of one client; it ends when the connection closes. */
  attach(client: ServerResponse, filter?: EventFilter): void {
    if (client.destroyed) return
    client.writeHead(200, HEAD)
    client.write(': connected\n\n')
    this.clients.set(client, filter)
    const waiting = this.unheard
    this.unheard = waiting.filter((notice) => !frameFor(notice, filter))
    this.#send(waiting.filter((notice) => !this.unheard.includes(notice)))

    // A page that has frozen reads nothing; it connects again when it wakes and loads the state anew.
    let behind = false
    const ping = setInterval(() => {
      const wasBehind = behind
      behind = client.writableLength > MAX_UNREAD
      if (behind && wasBehind) client.destroy()
      else client.write(': ping\n\n')
    }, this.pingEvery)
    client.on('error', () => {})
    client.on('close', () => {
      clearInterval(ping)
      this.clients.delete(client)
    })
  }

  /** Calls back on every event but streamed text, for what this process itself does then. */
  listen(heard: (type: EventName, payload: unknown) => void): void {
    this.listeners.push(heard)
  }

  /** Sends an event, after all text that was gathered before it. */
  emit<Name extends EventName>(type: Name, payload: ServerEvents[Name]): void {
    this.#send([...this.#takePending(), { type, data: payload }])
    for (const heard of this.listeners) heard(type, payload)
  }

  /** Says what the person must not miss: it waits for an interface that may hear it, and there until it is seen. */
  tellPerson(toast: ServerEvents['toast']): void {
    const notice: Outgoing = { type: 'toast', data: { ...toast, waits: true } }
    const isHeard = [...this.clients.values()].some((filter) => frameFor(notice, filter))
    if (isHeard) this.#send([notice])
    else this.unheard.push(notice)
  }

  /**
   * Sends a piece of streamed text. The first piece of a part goes out at once; later ones with the same
   * key are gathered for `delay` milliseconds and go out as one.
   */
  delta<Name extends DeltaName>(
    type: Name,
    key: string,
    base: Omit<ServerEvents[Name], 'text'> & { at: number },
    text: string,
    delay = DELTA_DELAY,
  ): void {
    const gathered = this.pending.get(key)
    if (gathered) gathered.data.text += text
    else this.pending.set(key, { type, data: { ...base, text } })
    if (base.at === 0) {
      this.flush()
      return
    }
    const due = Date.now() + delay
    if (this.timer && this.flushAt <= due) return
    clearTimeout(this.timer)
    this.flushAt = due
    this.timer = setTimeout(() => this.flush(), delay)
  }

  /** Sends all gathered text now. */
  flush(): void {
    this.#send(this.#takePending())
  }

  #takePending(): Outgoing[] {
    clearTimeout(this.timer)
    this.timer = undefined
    const events = [...this.pending.values()]
    this.pending.clear()
    return events
  }

  /** One write per client, however many events there are. A client that fails keeps nothing from the others. */
  #send(events: Outgoing[]): void {
    if (!events.length) return
    for (const [client, filter] of this.clients) {
      let frames = ''
      for (const event of events) {
        try {
          frames += frameFor(event, filter)
        } catch (error) {
          console.error(`The event ${event.type} did not reach a client:`, error)
        }
      }
      try {
        if (frames) client.write(frames)
      } catch {}
    }
  }
}
