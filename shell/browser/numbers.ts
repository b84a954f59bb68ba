/** What a number of a reading stands for, as the scripts in the page find it. */
export interface Numbered {
  frameId: string
  reading: number
  index: number
}

/** The elements of one document that have got a number. */
export interface Part {
  frameId: string
  from: number
  count: number
}

/** Models look back no further; nor do pages (`page/read.js`). */
export const READINGS_KEPT = 50

/** The numbers that a tab's elements had in each reading: an answer means those that its model saw. */
export class Numbers {
  readonly #readings: { id: number; at: number; parts: Part[] }[] = []
  #count = 0

  begin = () => ++this.#count

  keep(id: number, parts: Part[]): void {
    this.#readings.push({ id, at: Date.now(), parts })
    if (this.#readings.length > READINGS_KEPT) this.#readings.shift()
  }

  /** As of the latest reading, or of the latest that was there at that time. */
  find(ref: number, seenAt = Number.POSITIVE_INFINITY): Numbered | undefined {
    const seen = this.#readings.findLast(({ at }) => at <= seenAt)
    let index = ref - 1
    for (const { frameId, from, count } of seen?.parts ?? []) {
      if (index >= 0 && index < count) return { frameId, reading: seen!.id, index: from + index }
      index -= count
    }
  }
}
