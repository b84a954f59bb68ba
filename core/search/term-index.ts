import { tokenizer } from '../../common/words.ts'
import { breather } from '../system/breather.ts'
import type { SearchEntry } from './entries.ts'

const CHUNK_LENGTH = 800
/** Fewer removed chunks than this are not worth a sweep. */
const MIN_LITTER = 1000

/** `follow-up` and `user_id` are one term each. */
export const tokenize = tokenizer(
  'the and for are but not you all any can had her his how its our out per this that what when where which who ' +
    'why with from into over under about after before between could would should there their them then than just',
  String.raw`_\-`,
)

/** A piece of an entry's text; it is scored by itself, and gives the snippet. */
export interface Chunk {
  entry: SearchEntry
  /** The number of the entry's first chunk; the others follow it. */
  first: number
  text: string
}

/** Which chunks hold which term. */
export class TermIndex {
  /** By their numbers. A removed one leaves a gap, and its number stays under its terms until the next sweep. */
  chunks: (Chunk | undefined)[] = []
  size = 0
  #litter = 0
  #firsts = new Map<SearchEntry, number>()
  /** By the first sign of the term: a search for beginnings walks one of these, and none grows very large. */
  #terms = new Map<number, Map<string, number[]>>()

  addEntry(entry: SearchEntry): void {
    const first = this.chunks.length
    this.#firsts.set(entry, first)
    const heading = tokenize(`${entry.title} ${entry.subtitle}`)
    let start = 0
    do {
      const end = chunkEnd(entry.text, start)
      const number = this.chunks.push({ entry, first, text: entry.text.slice(start, end) }) - 1
      for (const term of heading) this.#note(term, number)
      // Where a text without spaces was cut, the pair of signs across the cut belongs here.
      for (const term of tokenize(entry.text.slice(start, end + 1))) this.#note(term, number)
      this.size++
      start = end
    } while (start < entry.text.length)
  }

  removeEntry(entry: SearchEntry): void {
    for (let number = this.#firsts.get(entry)!; this.chunks[number]?.entry === entry; number++) {
      this.chunks[number] = undefined
      this.size--
      this.#litter++
    }
    this.#firsts.delete(entry)
  }

  /** The numbers of the chunks that hold the term. */
  holders(term: string): number[] {
    return this.#terms.get(term.charCodeAt(0))?.get(term) ?? []
  }

  /** The same for each longer term that begins with it. */
  *holdersOfLonger(beginning: string): Generator<number[]> {
    for (const [term, numbers] of this.#terms.get(beginning.charCodeAt(0)) ?? []) {
      if (term.length > beginning.length && term.startsWith(beginning)) yield numbers
    }
  }

  /** Forgets removed chunks once they outnumber the others. */
  async sweep(): Promise<void> {
    if (this.#litter < Math.max(MIN_LITTER, this.size)) return
    this.#litter = 0
    const breathe = breather()
    for (const terms of this.#terms.values()) {
      for (const [term, numbers] of terms) {
        const left = numbers.filter((number) => this.chunks[number])
        if (left.length) terms.set(term, left)
        else terms.delete(term)
        await breathe()
      }
    }
  }

  #note(term: string, number: number): void {
    let terms = this.#terms.get(term.charCodeAt(0))
    if (!terms) {
      terms = new Map()
      this.#terms.set(term.charCodeAt(0), terms)
    }
    const numbers = terms.get(term)
    if (!numbers) terms.set(term, [number])
    else if (numbers[numbers.length - 1] !== number) numbers.push(number)
  }
}

/** Before a space where there is one: half a word is never found. */
function chunkEnd(text: string, start: number): number {
  const end = start + CHUNK_LENGTH
  if (end >= text.length) return text.length
  const space = text.slice(start, end + 1).lastIndexOf(' ')
  return space > 0 ? start + space : end
}
