/**
 * Where a new paragraph or slide goes, and how that is told. The rule is the same for documents made here and by others:
 * 1. The place that an edit names, by words or by a number. A chapter "after" the heading of another follows its text, and
 *    a part of it what stands above the other parts (`next-chapter.ts`).
 * 2. Else a row goes below the last entry of its table, and "4. …" behind "3. …" or, where clauses have texts, behind that.
 * 3. Else it is the end; if signatures stand there, the place is asked for.
 */
import { asText, cutLine } from '../../../common/text.ts'
import { checkedText, refuse } from '../model.ts'
import { isTableRule } from '../write/word-table.ts'
import { isChapterMarked, monthOf, numberingOf } from './headings.ts'
import { asNextChapter, lastChapter, levelsOf, type Outline } from './next-chapter.ts'
import { numberAtStart, numberedPlaces } from './numbered-texts.ts'
import type { Op } from './operations.ts'
import { patternOf } from './paragraph-edits.ts'
import { entryAbove, hasTotalBelow, isRow, namedParts, type Row } from './rows-and-points.ts'
import { isSignature, signatureIn } from './signatures.ts'

const MAX_LABEL = 40
/** So many paragraphs may take names, places and days beside the signatures. */
const MAX_SIGNED = 8

/** The index of what is to be new; nothing when no place is named. `texts` are what is there, from the first. */
export function wantedPlace(op: Op, texts: string[], what: 'paragraph' | 'slide'): number | undefined {
  const named = PLACE.filter((field) => isWish(op[field]))
  if (named.length > 1) refuse(`${named.join(' and ')} may name two places: give one of them.`)
  const isBesideRow = isRow(asText(op.text))
  if (isWish(op.after)) return indexNamed(op.after, texts, { what, isBesideRow }) + 1
  if (isWish(op.before)) return indexNamed(op.before, texts, { what, isBesideRow })
  if (!isWish(op.index)) return
  const index = Number(op.index)
  return index === texts.length || index in texts ? index : refuse(noSuch(op.index, texts, what))
}

interface Around<R> extends Pick<Outline, 'levelOf'> {
  /** The rows of each table among the texts. */
  tables: R[][]
  /** What Word counts for each text, as "3.", where that is not a part of it. */
  numbers?: string[]
  /** Of the section that it is to end, if not the whole text: from its first text to behind its last. */
  start?: number
  end?: number
}

/**
 * A new paragraph and its index, by the rule above; `entry` is the row of a table below which it is one more, and `like`
 * the heading of another chapter where it is one.
 */
export function placedParagraph<R extends Row>(
  op: Op,
  texts: string[],
  { levelOf, tables, numbers = [], start = 0, end = texts.length }: Around<R>,
): { at: number; text: string; entry?: R; like?: number } {
  const words = checkedText(op.text, 'paragraph')
  // In a table's row they stand for empty cells.
  const text = words.includes('\t') ? /^\t*/.exec(asText(op.text))![0] + words : words
  const named = wantedPlace(op, texts, 'paragraph')
  const isInside = (index: number) => named === undefined && index >= start && index < end
  const entry = entryAbove(
    tables.filter(([{ index }]) => isInside(index)),
    text,
  )
  if (entry) return { at: entry.index + 1, text, entry }
  const placeOf = numberedPlaces(texts, numbers, (index) => levelOf(index) > 0)
  const outline = { texts, numbers, levelOf, placeOf }
  const before = outline.placeOf(text, -1)
  const at = before === undefined || !isInside(before) ? named : before + 1
  if (at === undefined) {
    const like = isChapterMarked(text) ? lastChapter(levelsOf(outline)) : undefined
    return { at: isSignature(text) ? end : unsigned(texts, end), text, like }
  }
  const isBehind = isWish(op.after) || named === undefined
  const chapter = isBehind && asNextChapter(text, at, outline)
  if (chapter) return { ...chapter, at: unsigned(texts, chapter.at, at) }
  return { at: isBehind && before === at - 1 ? behindPoints(texts, at, text) : at, text }
}

const POINT = /^ *(?:[-*•]|\(?[a-z]\)) /i

/** "a) Paris" belongs to the question above it: the next one follows its answers. */
function behindPoints(texts: string[], at: number, text: string): number {
  const isOther = (other: string) => !POINT.test(other) || numberingOf(other) === numberingOf(text)
  const end = texts.findIndex((other, index) => index >= at && isOther(other))
  return end < 0 ? texts.length : end
}

/** Nobody wants a clause below the signatures, and where they begin is not known for sure. */
function unsigned(texts: string[], end: number, start = 0): number {
  const signature = signatureIn(texts.slice(Math.max(start, end - MAX_SIGNED), end))
  if (signature)
    refuse(
      `the text ends with a signature ("${cutLine(signature, MAX_LABEL)}"). Say where the new paragraph goes: "after" takes the last words of the paragraph before it.`,
    )
  return end
}

/** Some models fill in every field. */
export const isWish = (value: unknown) => value != null && value !== ''

const PLACE = ['after', 'before', 'index', 'section']

/** The words by which an edit names its neighbour, if it does. A number names the whole paragraph. */
export function wordsNamed({ after, before }: Op): string {
  const wish = isWish(after) ? after : before
  return typeof wish === 'number' ? '' : asText(wish).trim()
}

const noSuch = (wish: unknown, { length }: string[], what: string) =>
  `no ${what} ${asText(wish)}. There are ${length}, counted from 0.`

interface Wanted {
  what: string
  /** Of a point and a row that say the same, a row is wanted. */
  isBesideRow: boolean
}

/** By words of it, or by its index. */
function indexNamed(wish: unknown, texts: string[], { what, isBesideRow }: Wanted): number {
  const words = asText(wish).trim()
  const pattern = patternOf(words, 'i')
  const all = [...texts.keys()].filter((index) => pattern.test(texts[index]))
  const isWhole = (text: string) => text.trim().length === words.length && text.search(pattern) >= 0
  // "Total" is the row that begins so, not the one of a subtotal.
  const same = all.filter((index) => namedParts(texts[index]).some(isWhole))
  const named = typeof wish === 'number' ? [] : same.length ? same : all
  const alike = named.filter((index) => isRow(texts[index]) === isBesideRow)
  const found = alike.length ? alike : named
  if (found.length > 1)
    refuse(`"${words}" stands in ${what} ${found.join(', ')}. Give more of its words, or its index.`)
  if (found.length) return found[0]
  if (/^\d+$/.test(words)) return Number(words) in texts ? Number(words) : refuse(noSuch(wish, texts, what))
  return refuse(`no ${what} says "${words}". Copy some words as they stand there.`)
}

/** Stands for a paragraph that goes once all edits are made, so that the others keep their numbers until then. */
export const REMOVED = '\0'

/** `texts` have the new one already. */
export function tellPlace(texts: string[], at: number): string {
  const isSeen = (text: string) => !!text && text !== REMOVED && !isTableRule(text)
  const [above, below] = [texts.slice(0, at).findLast(isSeen), texts.slice(at + 1).find(isSeen)].map(
    (text) => text && `"${cutLine(text, MAX_LABEL)}"`,
  )
  if (!above || !below) return above ? ` at the end, after ${above}` : below ? ` before ${below}` : ''
  return ` between ${above} and ${below}${whatIsLeft(texts, at)}`
}

/** What a person would change below a new text, too. */
function whatIsLeft(texts: string[], at: number): string {
  const [own, next] = [texts[at], texts[at + 1]].map(numberAtStart)
  if (own && own === next && !monthOf(texts[at]))
    return `; "${own.trim()}" also stands below: see that the numbers go on`
  return hasTotalBelow(texts, at) ? '; the total below is a text: see that it counts this' : ''
}
