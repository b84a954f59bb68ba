/** A new paragraph among those of a Word document, or a new row of a table in it. */
import {
  HEADING_MARK,
  isBoldLine,
  isNextChapter,
  isPartMarked,
  isTitled,
  LONGEST_HEADING,
  numberingOf,
} from '../edits/headings.ts'
import { isPoint, isRow } from '../edits/rows-and-points.ts'
import { refuse } from '../model.ts'
import { firstHeading, hasHeadingStyle, headingAmong, headingLevel, isHeading } from './heading-styles.ts'
import { findLine } from './lines.ts'
import { LISTED, numberingIn, ofOtherLists, textLike } from './list-marks.ts'
import { elementOf, replaced } from './markup.ts'
import { paragraphLike } from './paragraph.ts'
import { rowAround, UNIQUE, withNewRow } from './table-rows.ts'
import type { Block } from './word.ts'

/** Points of a list and rows of a table, besides what has a number. */
const OWN_LINE = /^(?:[-*•] |\|)|\t/

/**
 * Models give a heading with the text below it, or several points, as one paragraph. Other lines stay together, as those
 * of an address.
 */
export function paragraphsIn(text: string): string[] {
  const [first] = text.split('\n', 1)
  const areOwn = HEADING_MARK.test(first) || OWN_LINE.test(first) || numberingOf(first) !== ''
  return areOwn ? text.split(/\s*\n\s*/) : text.split(/\s*\n\s*\n\s*/).flatMap(pointsApart)
}

/** "Please bring:" above several points. One may be a dash. */
function pointsApart(text: string): string[] {
  const lines = text.split(/\s*\n\s*/)
  if (lines.filter(isPoint).length < 2) return [text]
  const parts: string[] = []
  for (const [i, line] of lines.entries())
    if (i && !isPoint(line) && !isPoint(lines[i - 1])) parts[parts.length - 1] += `\n${line}`
    else parts.push(line)
  return parts
}

export const isParagraph = ({ xml, texts }: Block): boolean =>
  texts.length === 1 && elementOf(xml)?.name === 'p'

/**
 * The paragraph whose look a new one takes: clauses look like clauses, and a text below a heading is none. `given` is
 * the text as a model wrote it, `isInList` tells that it came with others of its kind, `isNoPoint` with points or a table.
 */
export function paragraphFor(
  blocks: Block[],
  place: number,
  given: string,
  { isBefore = false, isInList = false, isNoPoint = false } = {},
): Block | undefined {
  // A letter paper has none yet.
  if (place < 0) return
  const isOfOther = ofOtherLists(blocks, place, given, isBefore)
  const [above, below] = [blocks.slice(0, place + 1).reverse(), blocks.slice(place + 1)].map((some) =>
    some.filter(isParagraph),
  )
  const near = [...above, ...below].filter((block) => !isOfOther(block))
  if (HEADING_MARK.test(given)) return headingFor(given, near, blocks[place + 1])
  const before = isBefore ? above.filter((block) => block !== blocks[place]) : above
  const alike =
    clauseFor(given, near, isInList ? undefined : before) ?? (isPoint(given) && near.find(isListed))
  // "Storage\nKeep it cool." below short steps is none of them.
  const endsList = !isBefore && isTitled(given) && !below.slice(0, 1).some(isListed)
  const isOwn = endsList && !near[0]?.texts[0].includes('\n')
  return alike || textFor(given, { above, below, nearest: near[0], isNoPoint: isNoPoint || isOwn })
}

function headingFor(given: string, near: Block[], next?: Block): Block | undefined {
  if (given.startsWith('['))
    return (
      near.find((block) => block.number && numberingIn(block) === numberingMarked(given)) ??
      near.find((block) => isHeading(block) || block.xml.includes('<w:numPr>'))
    )
  const like = headingAmong(near, isPartMarked(given)) ?? firstHeading(near.find(isText) ?? PLAIN)
  // Right above a part of a chapter it is another part.
  return next && hasHeadingStyle(next) && headingLevel(next) > headingLevel(like) ? next : like
}

/** That of "[no. 3] Sources", as whoever reads the document gets it. */
const numberingMarked = (text: string) => numberingOf(`${/^\[no\. ([^\]]+)\]/.exec(text)?.[1]} `)

/** One that is numbered alike; a heading only where the text may be the next one behind those `above`. */
function clauseFor(text: string, near: Block[], above?: Block[]): Block | undefined {
  const numbering = numberingOf(text)
  if (!numbering) return
  const last = above?.find((block) => numberingIn(block) === numbering && isHeading(block))
  const isStep = !above || !isNextChapter(text, `${last?.number ?? ''} ${last?.texts[0] ?? ''}`.trim())
  const isNoHeading = isStep || text.length > LONGEST_HEADING || /[.;,]$/.test(text)
  return near.find((block) => numberingIn(block) === numbering && !(isNoHeading && isHeading(block)))
}

const isListed = (block: Block) => !isHeading(block) && (LISTED.test(block.xml) || isPoint(block.texts[0]))

/** Below a heading it looks like what stands there; below a new one, or as the first point, like the text around. */
function textFor(
  text: string,
  {
    above,
    below,
    nearest,
    isNoPoint,
  }: { above: Block[]; below: Block[]; nearest?: Block; isNoPoint: boolean },
): Block | undefined {
  const isOther = (block: Block) =>
    hasHeadingStyle(block) ||
    (isHeading(block) && !isBoldLine(text)) ||
    (isNoPoint && isListed(block)) ||
    isPoint(block.texts[0]) !== isPoint(textLike(text, block))
  if (!nearest || !isOther(nearest)) return nearest
  if (below.length && !isOther(below[0])) return below[0]
  // On a poster all lines may be bold.
  const isBold = isHeading(nearest) && !hasHeadingStyle(nearest)
  return [...above, ...below].find(isText) ?? (isBold ? nearest : PLAIN)
}

const isText = (block: Block) => !isHeading(block) && !isListed(block)

/** Its letter shows how a text looks there. */
const PLAIN: Block = { xml: '<w:p><w:r><w:t>a</w:t></w:r></w:p>', texts: [''] }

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
