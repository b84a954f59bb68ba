/** Where a new paragraph or slide goes, and how that is told. */
import { asText, cutLine } from '../../common/text.ts'
import { refuse } from './model.ts'
import type { Op } from './operations.ts'
import { patternOf } from './paragraph-edits.ts'

const MAX_LABEL = 40

/** The index of what is to be new; nothing when no place is named. `texts` are what is there, from the first. */
export function wantedPlace(op: Op, texts: string[], what: 'paragraph' | 'slide'): number | undefined {
  const named = ['after', 'before', 'index', 'section'].filter((field) => isWish(op[field]))
  if (named.length > 1) refuse(`${named.join(' and ')} may name two places: give one of them.`)
  if (isWish(op.after)) return indexNamed(op.after, texts, what) + 1
  if (isWish(op.before)) return indexNamed(op.before, texts, what)
  if (!isWish(op.index)) return
  const index = Number(op.index)
  return index === texts.length || index in texts ? index : refuse(noSuch(op.index, texts, what))
}

/** Some models fill in every field. */
export const isWish = (value: unknown) => value != null && value !== ''

const noSuch = (wish: unknown, { length }: string[], what: string) =>
  `no ${what} ${asText(wish)}. There are ${length}, counted from 0.`

/** By words of it, or by its index. */
function indexNamed(wish: unknown, texts: string[], what: string): number {
  const words = asText(wish).trim()
  const pattern = patternOf(words, 'i')
  const all = [...texts.keys()].filter((index) => pattern.test(texts[index]))
  const same = all.filter((index) => texts[index].trim().length === words.length)
  const found = typeof wish === 'number' ? [] : same.length ? same : all
  if (found.length > 1)
    refuse(`"${words}" stands in ${what} ${found.join(', ')}. Give more of its words, or its index.`)
  if (found.length) return found[0]
  if (/^\d+$/.test(words)) return Number(words) in texts ? Number(words) : refuse(noSuch(wish, texts, what))
  return refuse(`no ${what} says "${words}". Copy some words as they stand there.`)
}

/** `texts` have the new one already. */
export function tellPlace(texts: string[], at: number): string {
  const [above, below] = [texts[at - 1], texts[at + 1]].map((text) => text && `"${cutLine(text, MAX_LABEL)}"`)
  if (above && below) return ` between ${above} and ${below}`
  return above ? ` at the end, after ${above}` : below ? ` before ${below}` : ''
}
