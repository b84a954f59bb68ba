import { getHeapStatistics } from 'node:v8'
import { joinLine, type Waiter } from '../../common/limits.ts'
import { isUrgent } from '../system/background.ts'

const MEMORY_HOLD_FROM = 32
const MEMORY_HOLD_SHARE = 0.7
const RECHECK_MS = 1000

/** The share of this process's heap that is in use. Requests on their way lie beside it, and count too. */
function heapUse(): number {
  const heap = getHeapStatistics()
  return (heap.used_heap_size + heap.external_memory) / heap.heap_size_limit
}

interface Options {
  heapUse?: () => number
  recheckMs?: number
}

/**
 * Lets requests start in the order in which they came, the person's before those of agents: at most `limit()`
 * at once, and none while memory runs short.
 */
export class Gate {
  /** Asked at every check; 0, less or no number means no cap. */
  limit: () => number
  heapUse: () => number
  recheckMs: number
  active = 0
  queue: Waiter[] = []
  /** How often a start was refused for memory. */
  heldForMemory = 0
  timer: NodeJS.Timeout | undefined

  constructor(limit: () => number, options: Options = {}) {
    this.limit = limit
    this.heapUse = options.heapUse ?? heapUse
    this.recheckMs = options.recheckMs ?? RECHECK_MS
  }

  async run<T>(task: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    if (this.queue.length || !this.mayStart()) await this.wait(signal)
    else this.active++
    try {
      return await task()
    } finally {
      this.active--
      this.wake()
    }
  }

  mayStart(): boolean {
    const cap = this.limit()
    if (cap > 0 && this.active >= cap) return false
    if (this.active < MEMORY_HOLD_FROM || this.heapUse() <= MEMORY_HOLD_SHARE) return true
    this.heldForMemory++
    return false
  }

  wait(signal?: AbortSignal): Promise<void> {
    const turn = joinLine(this.queue, { isUrgent: isUrgent() }, signal)
    this.wake()
    return turn
  }

  wake(): void {
    while (this.queue.length && this.mayStart()) {
      this.active++
      this.queue.shift()!()
    }
    if (!this.queue.length || this.timer) return
    this.timer = setTimeout(() => {
      this.timer = undefined
      this.wake()
    }, this.recheckMs).unref()
  }
}
