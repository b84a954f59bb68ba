import { sleep } from './time.ts'

/** Runs at most `size` tasks at once and starts them at least `gapMs` apart, in the order in which they came. */
export class Limiter {
  size: number
  gapMs: number
  active = 0
  queue: (() => void)[] = []
  lastStart = 0

  constructor(size: number, gapMs = 0) {
    this.size = size
    this.gapMs = gapMs
  }

  async run<T>(task: () => Promise<T> | T): Promise<T> {
    // A freed slot is handed to the first waiter as it stands, so that no newcomer slips in.
    if (this.active < this.size) this.active++
    else await new Promise<void>((resolve) => this.queue.push(resolve))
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

/** Remembers values for `ttl` milliseconds; reading does not renew them. */
export class TtlCache<K, V> {
  ttl: number
  max: number
  map = new Map<K, { at: number; v: V }>()

  constructor(ttlMs: number, max = 5000) {
    this.ttl = ttlMs
    this.max = max
  }

  get(key: K): V | undefined {
    const entry = this.map.get(key)
    if (!entry) return undefined
    if (Date.now() - entry.at <= this.ttl) return entry.v
    this.map.delete(key)
  }

  set(key: K, value: V): void {
    if (this.map.size >= this.max) this.map.delete(this.map.keys().next().value as K)
    this.map.set(key, { at: Date.now(), v: value })
  }
}
