/** Which paragraphs of a Word document show how a new text looks: those of the entry beside it, or of the text around it. */
import { areNumberedAlike, isShortLine } from '../edits/headings.ts'
import { isGap } from './gaps.ts'
import { hasHeadingStyle } from './heading-styles.ts'
import { linesIn } from './lines.ts'
import { BULLET, counted, isListed } from './list-marks.ts'
import { elementOf } from './markup.ts'
import { paragraphLike } from './paragraph.ts'
import type { Block } from './word.ts'

export const isParagraph = ({ xml, texts }: Block): boolean =>
  texts.length === 1 && elementOf(xml)?.name === 'p'

export const isName = (text = '') => isShortLine(text) && !text.includes('\n')

/** Two of the same list: one of an inner list has blanks before it. */
const POINTS = /^[-*•]\s.*\n+[-*•]\s/

const QUESTION = /\s*\?$/
/** With a name an entry begins, and among questions with one. */
const beginAlike = (text: string, other: string) =>
  QUESTION.test(text) === QUESTION.test(other) &&
  [text, other].every((line) => isName(line.replace(QUESTION, '')))

/** What a reader sees of how a paragraph looks. Black is the colour of any text. */
const SEEN = /<w:(?:pStyle|rStyle|numPr|ind|jc|b|i|u|sz|color(?! w:val="(?:auto|000000)")|rFonts)\b[^>]*>/g
const lookOf = ({ xml }: Block): string =>
  paragraphLike(xml, elementOf(xml)!, 'a').match(SEEN)?.join('') ?? ''

/** A look is one of the text if at least this share of it has it: a caption's is none. */
const SHARE_OF_TEXT = 0.25

/** Of paragraphs, the nearest first, that which shows how a text looks. A short line may be another name among names. */
export function textAmong(near: Block[], text: string): Block | undefined {
  if (isName(text)) return near[0]
  const lengths = new Map<string, number>()
  const looks = near.map(lookOf)
  for (const [i, { texts }] of near.entries())
    lengths.set(looks[i], (lengths.get(looks[i]) ?? 0) + texts[0].length)
  const least = SHARE_OF_TEXT * [...lengths.values()].reduce((sum, length) => sum + length, 0)
  return near.find((_, i) => lengths.get(looks[i])! >= least) ?? near[0]
}

/** What a new text stands among, one block for each text, and its place there. */
export interface Around {
  blocks: Block[]
  at: number
  /** Those below an empty paragraph. */
  firsts?: Set<Block>
}

/** Fields are seen through, and so is a table that holds the whole page. */
export function paragraphsAround(blocks: Block[], at: number, isAfter: boolean): Around {
  const owners = blocks.flatMap((block) => block.texts.map(() => block))
  const named = owners[isAfter ? at - 1 : at]
  const isPage = named && elementOf(named.xml)?.name === 'tbl' && named.texts.length * 2 >= owners.length
  if (isPage) return { blocks: insideOf(named), at: at - owners.indexOf(named) }
  const isField = ({ xml }: Block) => elementOf(xml)?.name === 'sdt'
  const all = blocks.flatMap((block) => (isField(block) ? insideOf(block) : block.texts.map(() => block)))
  return { blocks: all, at, firsts: new Set(blocks.filter((_, i) => isGap(blocks[i - 1]))) }
}

/** A block for each text of one that holds several. */
function insideOf(block: Block): Block[] {
  const { xml, texts, headings } = block
  const lines = linesIn(xml)
  return texts.map((_, i) => {
    const { text = '', paragraph } = (lines.length === texts.length && lines[i]) || {}
    return paragraph ? { xml: xml.slice(paragraph.start, paragraph.end), texts: [text], headings } : block
  })
}

/**
 * The lines of a new entry, such as a job in a CV or a question with its answers, each with the paragraph that it looks like;
 * nothing where no entry stands beside it.
 */
export function entryLike(
  { blocks: all, at, firsts }: Around,
  text: string,
  isBefore: boolean,
): { line: string; looks: Block }[] | undefined {
  const lines = text.split(/\s*\n\s*/)
  const isIn = (i: number) => i in all && isParagraph(all[i]) && !hasHeadingStyle(all[i])
  const isAlike = (i: number) => isIn(i) && areNumberedAlike(text, counted(all[i]))
  // Several steps or points are a list.
  if (lines.length < 2 || areNumberedAlike(lines[1], text) || POINTS.test(text)) return

  const isBelow = isBefore || !isIn(at - 1)
  const item = isBelow ? at : numberedAbove()
  const start = isAlike(item) || isBelow ? item : startAbove()
  if (!isIn(start) || !(isAlike(start) || isEntry())) return
  // A question may have its answers in its own paragraph.
  if (all[start].texts[0].includes('\n')) return [{ line: text, looks: all[start] }]
  let end = start + 1
  while (isIn(end) && (isBelow ? lookOf(all[end]) !== lookOf(all[start]) : end < at)) end++
  if (end - start < 2) return
  const entry = lines.map((line, i) => {
    const [own, last] = [all[Math.min(start + i, end - 1)], all[end - 1]]
    // Below the last point there may be more room.
    return { line, looks: i === lines.length - 1 && lookOf(own) === lookOf(last) ? last : own }
  })
  // A sentence is no point among words.
  return entry.some(({ line, looks }) => isListed(looks) && isName(looks.texts[0]) && !isName(line))
    ? undefined
    : entry

  /** Others begin like it, and none goes on below the new one. */
  function isEntry(): boolean {
    const look = lookOf(all[start])
    const isOther = (next: Block) =>
      firsts?.has(next) || lookOf(next) === look || lookOf(next) !== lookOf(all[at - 1])
    const isLast = isBelow || !isIn(at) || isOther(all[at])
    const alike = all.filter((_, i) => isIn(i) && lookOf(all[i]) === look)
    return isLast && alike.length > 1 && beginAlike(lines[0], all[start].texts[0])
  }

  function numberedAbove(): number {
    let i = at - 1
    while (isIn(i) && !isAlike(i)) i--
    return i
  }

  /**
   * Below an empty paragraph, behind the end of the one before it, or a heading. Where no text is known to be a heading, it
   * has as many lines as the new one.
   */
  function startAbove(): number {
    const first = all.findLastIndex((block, i) => i < at && firsts?.has(block))
    const others = all.slice(first + 1, at)
    if (
      (!isIn(at) || firsts?.has(all[at])) &&
      isIn(first) &&
      others.length &&
      others.every((block) => isParagraph(block) && lookOf(block) !== lookOf(all[first]))
    )
      return first
    const last = lookOf(all[at - 1])
    const most = lines.filter((line, i) => !BULLET.test(line) || !BULLET.test(lines[i - 1])).length
    const isHeaded = all.some((block) => isParagraph(block) && hasHeadingStyle(block))
    let [i, count] = [at - 1, 1]
    for (; isIn(i - 1); i--) {
      // Points count together.
      if (isListed(all[i - 1]) && isListed(all[i])) continue
      if (lookOf(all[i - 1]) === last || (++count > most && !isHeaded)) break
    }
    return i
  }
}
