/** Rows of a Word document's tables. */
import { patternOf } from '../edits/paragraph-edits.ts'
import { withTabs } from '../edits/rows-and-points.ts'
import { entryLike } from './entries.ts'
import { columnsOf, findLine, linesIn, withLineText } from './lines.ts'
import {
  attribute,
  childOf,
  childrenOf,
  type Element,
  elementOf,
  elementsIn,
  replaced,
  withAttribute,
} from './markup.ts'
import { paragraphLike, paragraphText } from './paragraph.ts'
import { type Block, blockOf } from './word.ts'

/** The innermost row of a table that holds the cell. */
export function rowAround(
  xml: string,
  cell: Element,
  parent = { inner: 0, innerEnd: xml.length },
): Element | undefined {
  for (const row of elementsIn(xml, parent, 'tr'))
    if (row.start < cell.start && row.end > cell.start) return rowAround(xml, cell, row) ?? row
}

/** Marks that a document has but once, as those of a tracked change. A link would lead to where that of another row does. */
export const UNIQUE =
  /\sw14:(?:paraId|textId)="[^"]*"|<w:(?:bookmark(?:Start|End)|tblHeader|ins|del)\b[^>]*\/>|<\/?w:hyperlink\b[^>]*>/g

/** The XML of a table with one more row beside that one. */
export function withNewRow(
  xml: string,
  texts: string[],
  index: number,
  given: string,
  { isBefore, row }: { isBefore: boolean; row: Element },
): string {
  const text = withTabs(given)
  const cells = isBefore ? undefined : cellsWaiting(xml, row)
  if (cells) return withLineText(xml, { text: texts[index], cells }, text)
  const { number, model } = rowLike(xml, texts, index, { isBefore, text }) ?? {
    number: index,
    model: row,
  }
  const at = isBefore ? row.start : row.end
  const own = index + (isBefore ? 0 : 1)
  const above = texts.slice(0, own).map((line) => line.split('\t'))
  const copy = withGroups(xml.slice(model.start, model.end).replace(UNIQUE, ''), text.split('\t'), above)
  const grown = replaced(xml, at, at, copy)
  const lines = texts.toSpliced(own, 0, texts[number])
  return withLineText(grown, findLine(grown, lines, own)!, text)
}

/** A cell that goes down over several rows names a group. With another name a new row begins one, else it belongs to that. */
function withGroups(row: string, texts: string[], above: string[][]): string {
  let column = 0
  const groups = [...elementsIn(row, elementOf(row), 'tc')].flatMap((cell) => {
    const [text, group] = [texts, above.findLast((cells) => cells[column]) ?? []].map(
      (cells) => cells[column],
    )
    column += columnsOf(row, cell)
    const merged = childOf(row, childOf(row, cell, 'tcPr'), 'vMerge')
    return merged ? { ...merged, isNew: !!text?.trim() && text.trim() !== group } : []
  })
  return groups.reduceRight((changed, { start, end, prefix, isNew }) => {
    const begins = isNew ? ` ${prefix}val="restart"` : ''
    return replaced(changed, start, end, `<${prefix}vMerge${begins}/>`)
  }, row)
}

/** The cells of the next row where the rest of the table is empty, as in a list to fill in. */
function cellsWaiting(xml: string, row: Element): Element[] | undefined {
  const rows = [...elementsIn(xml, { inner: 0, innerEnd: xml.length }, 'tr')]
  const below = rows.filter(({ start }) => start > row.start)
  const isEmpty = (one: Element) =>
    !linesIn(xml, one).length && !HOLDS_MORE.test(xml.slice(one.start, one.end))
  const [cells, own] = [below[0], row].map((one) => [...elementsIn(xml, one, 'tc')])
  return cells.length === own.length && below.every(isEmpty) ? cells : undefined
}

/** A row with a single text is the heading of those below it. */
const isGroup = (row: string) => row.split('\t').filter(Boolean).length < 2

/**
 * The row that shows how a new one looks. The first row of a table names the columns, and another may have a text over all
 * of them.
 */
function rowLike(
  xml: string,
  texts: string[],
  index: number,
  { isBefore, text }: { isBefore: boolean; text: string },
) {
  const beside = isBefore ? index - 1 : index + 1
  const rows = (index === 0 && !isBefore ? [beside, index] : [index, beside])
    .filter((number) => number in texts)
    .map((number) => ({ number, cells: findLine(xml, texts, number)?.cells?.filter((cell) => !!cell) ?? [] }))
    .filter(({ cells }) => cells.length >= text.split('\t').length)
    .map(({ number, cells }) => ({ number, model: rowAround(xml, cells[0])! }))
  return rows.find(({ number }) => isGroup(texts[number]) === isGroup(text)) ?? rows[0]
}

/**
 * The XML of a table with more paragraphs in one of its cells, beside the one that says `words`. Some pages are laid out
 * as a table; nothing where each cell has but one paragraph, as in any other table.
 */
export function withTextInCell(
  { xml, texts, headings }: Block,
  index: number,
  added: string[],
  { words, isBefore }: { words: string; isBefore: boolean },
): string | undefined {
  const pattern = patternOf(words, 'i')
  const found = (findLine(xml, texts, index)?.cells ?? []).flatMap((cell) => {
    const paragraphs = [...elementsIn(xml, cell, 'p')].filter((one) => paragraphText(xml, one).trim())
    const named = paragraphs.filter((one) => pattern.test(paragraphText(xml, one)))
    return paragraphs.length > 1 ? named.map((one) => ({ one, paragraphs, at: paragraphs.indexOf(one) })) : []
  })
  const beginning = found.filter(({ one }) => paragraphText(xml, one).trim().search(pattern) === 0)
  const [place, another] = found.length > 1 ? beginning : found
  if (!place || another) return
  const { one, paragraphs, at } = place
  // Below the heading of a list it looks like the points.
  const like = (!isBefore && paragraphs[at + 1]) || one
  const beside = paragraphs.map(({ start, end }) => blockOf(xml.slice(start, end), headings))
  const entry = entryLike({ blocks: beside, at: isBefore ? at : at + 1 }, added.join('\n'), isBefore)
  const lines = entry
    ? entry.map(({ line, looks }) => paragraphLike(looks.xml, elementOf(looks.xml)!, line))
    : added.map((text) => paragraphLike(xml, like, text))
  const border = isBefore ? one.start : one.end
  return replaced(xml, border, border, lines.join(''))
}

/** On a row or a paragraph that goes once all edits are made: until then the others keep their numbers. */
const GONE = 'gone'

/** What is no text: a picture, or the end of a chapter. */
export const HOLDS_MORE = /<(?:\w+:)?(?:drawing|pict|object|sectPr|tbl)\b/

/** The XML of a block without one of its rows or paragraphs; nothing for the last one, or where a cell goes on in the next row. */
export function withoutLine({ xml, texts }: Block, index: number): string | undefined {
  const { paragraph, cells = [] } = findLine(xml, texts, index) ?? {}
  const isLeft = (other: Element) => !attribute(xml, other, GONE)
  if (paragraph) {
    if (HOLDS_MORE.test(xml.slice(paragraph.start, paragraph.end))) return
    const { own, beside } = inItsPlace(xml, paragraph)
    const left = beside.filter((other) => other.start !== own.start && isLeft(other))
    // A cell ends with a paragraph.
    return left.at(-1)?.name === 'p' ? withAttribute(xml, own, GONE, 1) : undefined
  }
  const cell = cells.find(Boolean)
  const row = cell && rowAround(xml, cell)
  if (!row || /<(?:\w+:)?vMerge\b/.test(xml.slice(row.start, row.end))) return
  const rows = [...elementsIn(xml, { inner: 0, innerEnd: xml.length }, 'tr')].filter(isLeft)
  return rows.length > 1 ? withAttribute(xml, row, GONE, 1) : undefined
}

/** A paragraph, or the field that holds nothing else, among those with which it shares its place. */
function inItsPlace(xml: string, paragraph: Element, parent?: Element): { own: Element; beside: Element[] } {
  const beside = [...childrenOf(xml, parent)]
  const own = beside.find(({ start, end }) => start <= paragraph.start && end >= paragraph.end)!
  if (own.start === paragraph.start) return { own, beside }
  const inside = inItsPlace(xml, paragraph, own)
  const field = own.name === 'sdt' && childOf(xml, own, 'sdtContent')
  const isWhole = field && field.inner === inside.own.start && field.innerEnd === inside.own.end
  return isWhole ? { own, beside } : inside
}

/** The text without what was taken out of it. */
export function withoutGone(xml: string): string {
  const at = xml.lastIndexOf(` ${GONE}="1"`)
  if (at < 0) return xml
  const [gone] = childrenOf(xml, { inner: xml.lastIndexOf('<', at), innerEnd: xml.length })
  return withoutGone(replaced(xml, gone.start, gone.end, ''))
}
