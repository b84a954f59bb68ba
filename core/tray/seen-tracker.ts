/** Remembers the last keys, so that nothing is told twice. */
export class SeenTracker {
  #keys = new Set<string>()
  #capacity: number

  constructor(capacity: number) {
    this.#capacity = capacity
  }

  /** True the first time. A repeat keeps its old place, and the oldest key is forgotten first. */
  check(key: string): boolean {
    if (this.#keys.has(key)) return false
    this.#keys.add(key)
    const [oldest] = this.#keys
    if (this.#keys.size > this.#capacity) this.#keys.delete(oldest)
    return true
  }
}
