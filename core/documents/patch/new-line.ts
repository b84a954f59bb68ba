/** A new paragraph among those of a Word document, or a new row of a table in it. */
import { HEADING_MARK, LONGEST_HEADING, numberingOf, withoutNumbering } from '../edits/headings.ts'
import { asPoint, isPoint, isRow } from '../edits/rows-and-points.ts'
import { refuse } from '../model.ts'
import { findLine } from './lines.ts'
import { elementOf, replaced } from './markup.ts'
import { paragraphLike } from './paragraph.ts'
import { rowAround, UNIQUE, withNewRow } from './table-rows.ts'
import type { Block } from './word.ts'

/** Some files name these styles and have none. */
const HEADING = /<w:pStyle w:val="(?:Heading|Title)|<w:outlineLvl\b/i
const STYLE = /<w:pStyle w:val="([^"]+)"/

export const hasHeadingStyle = ({ xml, headings }: Block): boolean =>
  HEADING.test(xml) || !!headings?.has(STYLE.exec(xml)?.[1] ?? '')

/** By its style or by its look. */
export function isHeading(block: Block): boolean {
  if (hasHeadingStyle(block)) return true
  const {
    xml,
    texts: [text = ''],
  } = block
  const runs = xml.match(/<w:r[ >].*?<\/w:r>/gs)?.filter((run) => run.includes('<w:t')) ?? []
  return (
    text.length < LONGEST_HEADING &&
    runs.length > 0 &&
    runs.every((run) => /<w:b(?:\/| w:val="(?:1|true)")/.test(run))
  )
}

/** Points of a list and rows of a table, besides what has a number. */
const OWN_LINE = /^(?:[-*•] |\|)|\t/

/**
 * Models give a heading with the text below it, or several points, as one paragraph. Other lines stay together, as those
 * of an address.
 */
export function paragraphsIn(text: string): string[] {
  const [first] = text.split('\n', 1)
  const areOwn = HEADING_MARK.test(first) || OWN_LINE.test(first) || numberingOf(first) !== ''
  return text.split(areOwn ? /\s*\n\s*/ : /\s*\n\s*\n\s*/)
}

/** Some programs give each heading the list 0, which is none. */
const LISTED =
  /<w:numPr\b(?!>(?:<w:ilvl [^>]*>)?<w:numId w:val="0")|<w:pStyle w:val="(?:List(?:Bullet|Number)|Aufz)/
const LIST_MARK = /^(?:[-*•]|\d{1,3}[.)])\s+/
const BULLET = /^[-*•]\s+/

const NUMBER = /^[^\d\s-]*\s?(\d+)/
const numberAt = (text = '') => Number(NUMBER.exec(text)?.[1] ?? Number.NaN)
/** Points that a model may add or miscount. */
const MOST_AHEAD = 5

/** The text as one more point where that is one. Word itself draws most marks, and counts most numbers. */
export function textLike(text: string, like: Block): string {
  const numbering = numberingOf(text)
  const [own, counted] = [text, like.number].map(numberAt)
  // "1. July" behind point 3 is a day.
  if (own < counted || own > counted + MOST_AHEAD) return text
  // "30 days" begins with no number of a clause.
  if (like.number && /\D/.test(numbering) && numbering === numberingIn(like)) return withoutNumbering(text)
  if (!like.number && !LISTED.test(like.xml)) return asPoint(text, like.texts[0])
  // Where Word counts no number, "3. May" is a day.
  return text.replace(like.number === '' ? BULLET : LIST_MARK, '')
}

/** The text in place of that of a paragraph: marks that this one did not have are those of Word. */
export function textInPlace(text: string, old: Block): string {
  const [words] = old.texts
  if (HEADING_MARK.test(words) || LIST_MARK.test(words)) return text
  const own = text.replace(HEADING_MARK, '')
  if (!old.number && !LISTED.test(old.xml)) return own
  const isNumber = !old.number || numberAt(own) === numberAt(old.number)
  return isNumber ? textLike(own, old) : own.replace(BULLET, '')
}

/** As a person reads it. */
const numberingIn = ({ number, texts }: Block) => numberingOf(number ? `${number} ` : texts[0])

export const isParagraph = ({ xml, texts }: Block): boolean =>
  texts.length === 1 && elementOf(xml)?.name === 'p'

/**
 * Tells the points of lists in which a new text has no place: "1. Call" below a list of three steps would be counted as
 * the fourth, and has no bullet.
 */
function ofOtherLists(blocks: Block[], place: number, text: string, isBefore: boolean) {
  const beside = blocks.slice(Math.max(0, place - (isBefore ? 1 : 0))).slice(0, 2)
  const last = blocks.slice(0, place + 1).findLast(({ number }) => number)
  const goesOn = numberAt(last?.number) + 1 === numberAt(text)
  const hasBullet = ({ number, xml }: Block) => number === '' && LISTED.test(xml)
  return (block: Block): boolean =>
    !beside.includes(block) &&
    !hasHeadingStyle(block) &&
    (block.number ? !goesOn : hasBullet(block) && /^\d/.test(text))
}

/**
 * The paragraph whose look a new one takes: clauses look like clauses, and a text below a heading is none. `given` is
 * the text as a model wrote it, and `isInList` tells that it came with others of its kind.
 */
export function paragraphFor(
  blocks: Block[],
  place: number,
  given: string,
  { isBefore = false, isInList = false } = {},
): Block | undefined {
  // A letter paper has none yet.
  if (place < 0) return
  const isOfOther = ofOtherLists(blocks, place, given, isBefore)
  const near = [blocks[place], ...blocks.slice(0, place).reverse(), ...blocks.slice(place + 1)].filter(
    (block) => isParagraph(block) && !isOfOther(block),
  )
  const text = given.replace(HEADING_MARK, '')
  const numbering = numberingOf(text)
  const isNoHeading = isInList || text.length > LONGEST_HEADING || /[.;,]$/.test(text)
  const same =
    text === given
      ? near.find(
          (block) => numbering && numberingIn(block) === numbering && !(isNoHeading && isHeading(block)),
        )
      : near.find((block) => isHeading(block) || (given.startsWith('[') && block.xml.includes('<w:numPr>')))
  const isListed = (block: Block) => !isHeading(block) && (LISTED.test(block.xml) || isPoint(block.texts[0]))
  const alike = same ?? near.find((block) => isPoint(text) && isListed(block))
  if (alike) return alike
  const isOther = (block: Block) =>
    isHeading(block) || isPoint(block.texts[0]) !== isPoint(textLike(text, block))
  const [nearest] = near
  if (!nearest || !isOther(nearest)) return nearest
  // Below a heading it looks like what stands there; below a new one like the text of the chapters before.
  const [below, above] = [blocks.slice(place + 1), blocks.slice(0, place).reverse()].map((all) =>
    all.filter(isParagraph),
  )
  if (below.length && !isOther(below[0])) return below[0]
  const isText = (block: Block) => !isOther(block) && !LISTED.test(block.xml) && !isPoint(block.texts[0])
  return [...above, ...below].find(isText) ?? PLAIN
}

const PLAIN: Block = { xml: '<w:p/>', texts: [''] }

/** What parts a new heading from the text above, where others like it have an empty paragraph there. */
export function gapFor(blocks: Block[], model?: Block): string {
  if (!model || !isHeading(model)) return ''
  const numbering = numberingOf(model.texts[0])
  const isGap = (block?: Block) =>
    block?.texts.length === 0 &&
    elementOf(block.xml)?.name === 'p' &&
    !/<w:(?:drawing|pict|object|sectPr|br)\b/.test(block.xml)
  const other = blocks.findIndex(
    (block, i) =>
      isGap(blocks[i - 1]) &&
      block.texts.length === 1 &&
      numberingOf(block.texts[0]) === numbering &&
      isHeading(block),
  )
  return other > 0 ? blocks[other - 1].xml.replace(UNIQUE, '') : ''
}

/** The XML of a block with one more line beside that one. `like` is a paragraph with the look of the new one. */
export function withNewLine(
  { xml, texts }: Block,
  index: number,
  text: string,
  { isBefore, like, gap }: { isBefore: boolean; like?: string; gap: string },
): string {
  const line = findLine(xml, texts, index) ?? refuse(`nothing can be added beside "${texts[index]}".`)
  const cell = line.cells?.find(Boolean)
  // A text below a table is none of its rows.
  const isInside = isBefore || index < texts.length - 1 || isRow(text)
  if (cell && isInside) return withNewRow(xml, texts, index, text, { isBefore, row: rowAround(xml, cell)! })
  const { start, end } = line.paragraph ?? { start: 0, end: xml.length }
  const model = like ?? xml.slice(start, end)
  const at = isBefore ? start : end
  const own = paragraphLike(model, elementOf(model)!, text)
  return replaced(xml, at, at, isBefore ? own + gap : gap + own)
}
