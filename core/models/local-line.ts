import { MINUTE, unlessStopped } from '../../common/time.ts'
import { isUrgent } from '../system/background.ts'

/** Agents' requests that may wait at the server for their first word. What it works on does not count. */
const MOST_WAITING = 8
/** Just before the silence would count as a failure of the server. */
const SENT_ANEW_AFTER = 28 * MINUTE

/** Sends a request that the signal takes back, and calls `onPiece` with each piece of its answer. */
type Send<T> = (signal: AbortSignal | undefined, onPiece: () => void) => Promise<T>

/**
 * A local server answers a few requests at a time, in the order in which they came, so the long line stands
 * here. While the person waits for a first word, agents stand back: what the server has not begun to answer is
 * taken back, and sent again afterwards.
 */
export class LocalLine {
  /** How many of the person's requests wait for their first word. */
  #awaited = 0
  /** Agents' requests that are not sent yet, in order, and how each is let go. */
  #line = new Map<AbortController, () => void>()
  /** Those that wait at the server. */
  #waiting = new Set<AbortController>()
  /** When the server last sent a piece of any answer. */
  #heardAt = 0

  run<T>(request: Send<T>, signal?: AbortSignal): Promise<T> {
    const send: Send<T> = (signal, onPiece) =>
      request(signal, () => {
        this.#heardAt = Date.now()
        onPiece()
      })
    return isUrgent() ? this.#first(send, signal) : this.#behind(send, signal)
  }

  async #first<T>(send: Send<T>, signal?: AbortSignal): Promise<T> {
    let isAwaited = true
    const begun = () => {
      if (!isAwaited) return
      isAwaited = false
      this.#awaited--
      this.#letGo()
    }
    this.#awaited++
    for (const request of this.#waiting) request.abort()
    try {
      return await send(signal, begun)
    } finally {
      begun()
    }
  }

  async #behind<T>(send: Send<T>, signal?: AbortSignal): Promise<T> {
    for (;;) {
      const request = new AbortController()
      let timer: NodeJS.Timeout | undefined
      const begun = () => {
        clearTimeout(timer)
        if (this.#waiting.delete(request)) this.#letGo()
      }
      const turn = new Promise<void>((go) => this.#line.set(request, go))
      this.#letGo()
      try {
        await unlessStopped(turn, signal)
        const sentAt = Date.now()
        // A server that answers others is merely busy.
        timer = setTimeout(() => this.#heardAt > sentAt && request.abort(), SENT_ANEW_AFTER).unref()
        return await send(AbortSignal.any([request.signal, ...(signal ? [signal] : [])]), begun)
      } catch (error) {
        if (!request.signal.aborted || signal?.aborted) throw error
      } finally {
        this.#line.delete(request)
        begun()
      }
    }
  }

  #letGo(): void {
    for (const [request, go] of this.#line) {
      if (this.#awaited || this.#waiting.size >= MOST_WAITING) return
      this.#line.delete(request)
      this.#waiting.add(request)
      go()
    }
  }
}
