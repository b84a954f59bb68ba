import { sleep } from './time.ts'

/** Ends the wait of somebody in a line. */
export type Waiter<About = unknown> = (() => void) & { isUrgent: boolean } & About

/**
 * Resolves once somebody calls the waiter. An urgent one stands behind the other urgent ones, before everybody else;
 * any other at the end, or at `place`. Whose signal fires leaves the line, with "aborted".
 */
export function joinLine<About extends { isUrgent: boolean }>(
  line: Waiter<About>[],
  about: About,
  signal?: AbortSignal,
  place = line.length,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const leave = () => {
      line.splice(line.indexOf(waiter), 1)
      reject(new Error('aborted'))
    }
    const go = () => {
      signal?.removeEventListener('abort', leave)
      resolve()
    }
    const waiter = Object.assign(go, about)
    if (signal?.aborted) return reject(new Error('aborted'))
    signal?.addEventListener('abort', leave, { once: true })
    const firstToWait = about.isUrgent ? line.findIndex((other) => !other.isUrgent) : -1
    line.splice(firstToWait < 0 ? place : firstToWait, 0, waiter)
  })
}

/** Runs at most `size` tasks at once and starts them at least `gapMs` apart, in the order in which they came. */
export class Limiter {
  size: number
  gapMs: number
  /** Tells of each task that has to wait whether it may go before the others. */
  isUrgent: () => boolean
  active = 0
  queue: Waiter[] = []
  lastStart = 0

  constructor(size: number, gapMs = 0, isUrgent = () => false) {
    this.size = size
    this.gapMs = gapMs
    this.isUrgent = isUrgent
  }

  /** Whose signal fires leaves the line, with "aborted"; a task that has begun goes on. */
  async run<T>(task: () => Promise<T> | T, signal?: AbortSignal): Promise<T> {
    if (signal?.aborted) throw new Error('aborted')
    // A freed slot is handed to the first waiter as it stands, so that no newcomer slips in.
    if (this.active < this.size) this.active++
    else await joinLine(this.queue, { isUrgent: this.isUrgent() }, signal)
    try {
      const now = Date.now()
      // A clock that was set back must hold nobody up.
      const last = Math.min(this.lastStart, now + this.size * this.gapMs)
      const wait = Math.max(0, last + this.gapMs - now)
      this.lastStart = now + wait
      if (wait > 0) await sleep(wait)
      return await task()
    } finally {
      const next = this.queue.shift()
      if (next) next()
      else this.active--
    }
  }
}

/** Runs the tasks of one key one after the other, and those of different keys side by side. */
export class Turns {
  #queues = new Map<string, Limiter>()

  async run<T>(key: string, task: () => Promise<T>): Promise<T> {
    const queue = this.#queues.get(key) ?? new Limiter(1)
    this.#queues.set(key, queue)
    try {
      return await queue.run(task)
    } finally {
      if (!queue.active) this.#queues.delete(key)
    }
  }
}

/** Remembers values for `ttl` milliseconds; reading does not renew them. */
export class TtlCache<K, V> {
  ttl: number
  max: number
  map = new Map<K, { until: number; v: V }>()

  constructor(ttlMs: number, max = 5000) {
    this.ttl = ttlMs
    this.max = max
  }

  get(key: K): V | undefined {
    const entry = this.map.get(key)
    if (!entry) return undefined
    if (Date.now() <= entry.until) return entry.v
    this.map.delete(key)
  }

  set(key: K, value: V, ttl = this.ttl): void {
    if (this.map.size >= this.max) this.map.delete(this.map.keys().next().value as K)
    this.map.set(key, { until: Date.now() + ttl, v: value })
  }
}
