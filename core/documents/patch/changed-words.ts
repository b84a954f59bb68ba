/** What to exchange in a text to get another one: the words that both have stay. */
import { FORMULA } from '../../../common/written/formulas.ts'

/** Characters. Comparing longer texts word by word takes seconds. */
const LONGEST_COMPARED = 2000

const isLetter = (sign = '') => /[\p{L}\p{Nd}]/u.test(sign)

const WORDS = /([\p{L}\p{Nd}]+)/u

/** What to exchange in a text, from `start` to `end`. */
export interface Change {
  start: number
  end: number
  words: string
}

/** What to exchange in `old` to get `text`, in its order. Words that both have stay. */
export function* changesOf(old: string, text: string, from = 0): Generator<Change> {
  const { start, end, words } = difference(old, text)
  if (start === end && !words) return
  const shared = sharedWords(old.slice(start, end), words)
  if (!shared) return yield { start: from + start, end: from + end, words }
  const { length } = shared
  const [inOld, inText] = [start + shared.inOld, start + shared.inText]
  yield* changesOf(old.slice(0, inOld), text.slice(0, inText), from)
  yield* changesOf(old.slice(inOld + length), text.slice(inText + length), from + inOld + length)
}

/** Where the longest words in a row stand that both texts have. */
function sharedWords(old: string, text: string) {
  if (Math.max(old.length, text.length) > LONGEST_COMPARED || FORMULA.test(text)) return
  const others = text.split(WORDS)
  let longest: { inOld: number; inText: number; length: number } | undefined
  let above: number[] = []
  let endInOld = 0
  for (const word of old.split(WORDS)) {
    endInOld += word.length
    let endInText = 0
    above = others.map((other, i) => {
      endInText += other.length
      const length = other === word ? word.length + (above[i - 1] ?? 0) : 0
      if (word.trim() && length > (longest?.length ?? 0))
        longest = { inOld: endInOld - length, inText: endInText - length, length }
      return length
    })
  }
  return longest
}

/** One stretch to exchange in `old` to get `text`: whole words. */
function difference(old: string, text: string): Change {
  const shortest = Math.min(old.length, text.length)
  let start = 0
  while (start < shortest && old[start] === text[start]) start++
  let tail = 0
  while (tail < shortest - start && old.at(-1 - tail) === text.at(-1 - tail)) tail++
  if (isLetter(old[start]) || isLetter(text[start])) while (start && isLetter(old[start - 1])) start--
  const lastOf = (whole: string) => whole[whole.length - tail - 1]
  if (isLetter(lastOf(old)) || isLetter(lastOf(text))) while (tail && isLetter(old.at(-tail))) tail--
  return { start, end: old.length - tail, words: text.slice(start, text.length - tail) }
}
