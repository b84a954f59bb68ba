import { isDeepStrictEqual } from 'node:util'
import { errorText } from '../../common/errors.ts'
import { MINUTE, sleep, unlessStopped } from '../../common/time.ts'
import { isUrgent } from '../system/background.ts'
import type { FittedRequest } from './fit-request.ts'

/** Agents' requests that may wait at the server for their first word. What it works on does not count. */
const MOST_WAITING = 8
/** Just before the silence would count as a failure of the server. */
const SENT_ANEW_AFTER = 28 * MINUTE
/** Milliseconds after which a server has let go of an answer that it was writing. */
const LETTING_GO = 100
/** So long a server may read what the next request begins with. */
const LONGEST_READING = 2 * MINUTE

/** How a request ends that nobody misses, when the person asks something. */
export class GivenUp extends Error {
  override message = 'Given up, since others need the server.'
}

/** By its words of now, and those of some versions before. */
const OUT_OF_ROOM = /context size has been exceeded|too big compared to KV size/i

/** How an answer ends that shared its server's room with others. It may be asked for again. */
export class OutOfRoom extends Error {
  override message =
    'The model server had no room for several answers at once, and cut this one off. Ask again: now it gets one at a time.'
}

/** How an agent's answer ends that gives way to the person's. It is asked for again. */
export class GaveWay extends Error {
  override message = 'Given up for the person, who asks something.'
}

/** Sends a request that the signal takes back, and calls `onPiece` with each piece of its answer. */
type Send<T> = (signal: AbortSignal | undefined, onPiece: () => void) => Promise<T>

type Content = Pick<FittedRequest, 'messages' | 'tools' | 'maxTokens'>

/** What is to be known of a request. */
interface Place {
  signal?: AbortSignal
  /** Nobody misses the answer when the person asks something. */
  isAside?: boolean
  content?: Content
}

/** A request that nobody misses, until its end. */
interface Aside {
  content?: Content
  drop: AbortController
  isSent: boolean
  /** The server has read the request. */
  begun: Promise<void>
}

/** Whether a request goes on as another one does, but for the last message of that. */
function beginAlike(one?: Content, next?: Content): boolean {
  const shared = (one?.messages.length ?? 0) - 1
  if (shared < 1) return false
  const begin = ({ tools, messages }: Content) => [tools, messages.slice(0, shared)]
  return !!next && isDeepStrictEqual(begin(one!), begin(next))
}

/**
 * What a server only reads is answered with one word. An Ollama that is left between the first piece of so short an
 * answer and the last never gives another, so once begun it is heard to its end.
 */
const toItsEnd =
  <T>(send: Send<T>): Send<T> =>
  (signal) => {
    const leaving = new AbortController()
    const leave = () => leaving.abort()
    signal?.addEventListener('abort', leave)
    return send(leaving.signal, () => signal?.removeEventListener('abort', leave))
  }

/** A request at the server, until its end. */
interface AtWork {
  hasCompany: boolean
}

/** An agent's request until its answer begins, or one that nobody misses and that waits among them. */
interface Waiting {
  /** Takes the request back from the server, if it is there. */
  sent?: AbortController
  /** Lets the request go to the server. */
  go(sent: AbortController): void
}

/**
 * A local server answers a few requests at a time, in the order in which they came, so the long line stands
 * here. While the person waits for a first word, agents stand back: what the server has not begun to answer is
 * taken back, and sent again afterwards. It keeps its place in the line.
 */
export class LocalLine {
  /** How many of the person's requests wait for their first word. */
  #awaited = 0
  /** Agents' requests, in the order in which they came. The first of them wait at the server. */
  #line = new Set<Waiting>()
  /** Requests that nobody misses, and that are dropped when the person asks something. */
  #asides = new Set<Aside>()
  /**
   * The end of the newest of them. They go one after the other, mostly at the end of one talk: side by side, a server
   * with several slots would read that talk once for each.
   */
  #asidesEnd: Promise<unknown> = Promise.resolve()
  /** When the server last sent a piece of any answer. */
  #heardAt = 0
  /** What the server works on. */
  #atWork = new Set<AtWork>()
  /**
   * By itself a llama-server answers four at once in the room of one, and ends them all when that is full. Once it has
   * done so, it gets one request at a time, and those of agents give way to the person's.
   */
  #sharesRoom = false
  /** The end of all that the person has asked for. */
  #personsEnd: Promise<unknown> = Promise.resolve()
  /** Takes agents' requests back from the server, also while it writes the answer. */
  #ofAgents = new Set<AbortController>()

  /** Nobody waits at the server for anything. */
  get isFree(): boolean {
    return !this.#awaited && !this.#line.size && !this.#asides.size
  }

  /** The server went away, and may come back with other settings. */
  forgetRoom(): void {
    this.#sharesRoom = false
  }

  run<T>(request: Send<T>, place: Place = {}): Promise<T> {
    const send: Send<T> = async (signal, onPiece) => {
      const own: AtWork = { hasCompany: this.#atWork.size > 0 }
      for (const other of this.#atWork) other.hasCompany = true
      this.#atWork.add(own)
      try {
        return await request(signal, () => {
          this.#heardAt = Date.now()
          onPiece()
        })
      } catch (error) {
        if (!own.hasCompany || !OUT_OF_ROOM.test(errorText(error))) throw error
        this.#sharesRoom = true
        throw new OutOfRoom()
      } finally {
        this.#atWork.delete(own)
        this.#letGo()
      }
    }
    if (place.isAside) return this.#aside(send, place)
    return isUrgent() ? this.#first(send, place) : this.#behind(send, place)
  }

  async #aside<T>(send: Send<T>, { signal, content }: Place): Promise<T> {
    if (this.#awaited && !this.#sharesRoom) throw new GivenUp()
    const begun = Promise.withResolvers<void>()
    const aside: Aside = { content, drop: new AbortController(), isSent: false, begun: begun.promise }
    const stop = AbortSignal.any([aside.drop.signal, ...(signal ? [signal] : [])])
    const before = this.#asidesEnd
    const answer = unlessStopped(before, stop).then(async () => {
      const waiting: Waiting = { go() {} }
      try {
        // A chat's title and to-dos come between the answers of agents.
        if (this.#sharesRoom) {
          this.#line.add(waiting)
          await unlessStopped(this.#turnOf(waiting), stop)
        }
        aside.isSent = true
        const ask = content?.maxTokens === 1 ? toItsEnd(send) : send
        return await ask(stop, begun.resolve)
      } finally {
        if (this.#line.delete(waiting)) this.#letGo()
      }
    })
    this.#asides.add(aside)
    const letGo = answer.catch(async () => {
      // Who drops it for the person waits for that.
      if (aside.isSent && !aside.drop.signal.aborted) await sleep(LETTING_GO)
    })
    this.#asidesEnd = Promise.all([before, letGo]).then(() => {})
    try {
      return await answer
    } catch (error) {
      throw aside.drop.signal.aborted ? new GivenUp() : error
    } finally {
      this.#asides.delete(aside)
      begun.resolve()
    }
  }

  async #first<T>(send: Send<T>, { signal, content }: Place): Promise<T> {
    let isAwaited = true
    const begun = () => {
      if (!isAwaited) return
      isAwaited = false
      this.#awaited--
      this.#letGo()
    }
    this.#awaited++
    for (const { sent } of this.#line) sent?.abort()
    if (this.#sharesRoom) for (const sent of this.#ofAgents) sent.abort()
    const before = this.#personsEnd
    const { promise, resolve: end } = Promise.withResolvers<void>()
    this.#personsEnd = Promise.all([before, promise]).then(() => {})
    try {
      if (this.#sharesRoom) await unlessStopped(before, signal)
      await unlessStopped(Promise.all([...this.#asides].map((aside) => this.#drop(aside, content))), signal)
      return await send(signal, begun)
    } finally {
      begun()
      end()
    }
  }

  /**
   * A server that is stopped while it reads stays busy with that for a while, and reads the next request from its
   * beginning in another slot. So what both begin with is read to its end.
   */
  async #drop(aside: Aside, next?: Content): Promise<void> {
    if (aside.isSent && beginAlike(aside.content, next))
      await unlessStopped(aside.begun, AbortSignal.timeout(LONGEST_READING)).catch(() => {})
    aside.drop.abort()
    if (aside.isSent && this.#asides.has(aside)) await sleep(LETTING_GO)
  }

  async #behind<T>(send: Send<T>, { signal }: Place): Promise<T> {
    const waiting: Waiting = { go() {} }
    let timer: NodeJS.Timeout | undefined
    const begun = () => {
      clearTimeout(timer)
      if (this.#line.delete(waiting)) this.#letGo()
    }
    this.#line.add(waiting)
    try {
      for (;;) {
        const sent = await unlessStopped(this.#turnOf(waiting), signal)
        const sentAt = Date.now()
        this.#ofAgents.add(sent)
        // A server that answers others is merely busy.
        timer = setTimeout(() => this.#heardAt > sentAt && sent.abort(), SENT_ANEW_AFTER).unref()
        try {
          return await send(AbortSignal.any([sent.signal, ...(signal ? [signal] : [])]), begun)
        } catch (error) {
          if (!sent.signal.aborted || signal?.aborted) throw error
          if (!this.#line.has(waiting)) throw new GaveWay()
          clearTimeout(timer)
        } finally {
          this.#ofAgents.delete(sent)
        }
      }
    } finally {
      begun()
    }
  }

  #turnOf(waiting: Waiting): Promise<AbortController> {
    return new Promise((go) => {
      Object.assign(waiting, { go, sent: undefined })
      this.#letGo()
    })
  }

  #letGo(): void {
    if (this.#awaited || (this.#sharesRoom && this.#atWork.size)) return
    for (const waiting of this.#line.values().take(this.#sharesRoom ? 1 : MOST_WAITING)) {
      if (!waiting.sent) waiting.go((waiting.sent = new AbortController()))
    }
  }
}
