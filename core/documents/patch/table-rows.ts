/** Rows of a Word document's tables. */
import { patternOf } from '../edits/paragraph-edits.ts'
import { findLine } from './lines.ts'
import { attribute, childrenOf, type Element, elementsIn, replaced, withAttribute } from './markup.ts'
import { paragraphLike, paragraphText } from './paragraph.ts'
import type { Block } from './word.ts'

/** The innermost row of a table that holds the cell. */
export function rowAround(
  xml: string,
  cell: Element,
  parent = { inner: 0, innerEnd: xml.length },
): Element | undefined {
  for (const row of elementsIn(xml, parent, 'tr'))
    if (row.start < cell.start && row.end > cell.start) return rowAround(xml, cell, row) ?? row
}

/**
 * The XML of a table with more paragraphs in one of its cells, beside the one that says `words`. Some pages are laid out
 * as a table; nothing where each cell has but one paragraph, as in any other table.
 */
export function withTextInCell(
  { xml, texts }: Block,
  index: number,
  added: string[],
  { words, isBefore }: { words: string; isBefore: boolean },
): string | undefined {
  const pattern = patternOf(words, 'i')
  const found = (findLine(xml, texts, index)?.cells ?? []).flatMap((cell) => {
    const paragraphs = [...elementsIn(xml, cell, 'p')].filter((one) => paragraphText(xml, one).trim())
    const named = paragraphs.filter((one) => pattern.test(paragraphText(xml, one)))
    return paragraphs.length > 1
      ? named.map((one) => ({ one, next: paragraphs[paragraphs.indexOf(one) + 1] }))
      : []
  })
  const beginning = found.filter(({ one }) => paragraphText(xml, one).trim().search(pattern) === 0)
  const [place, another] = found.length > 1 ? beginning : found
  if (!place || another) return
  const { one, next } = place
  // Below the heading of a list it looks like the points.
  const like = !isBefore && next ? next : one
  const at = isBefore ? one.start : one.end
  return replaced(xml, at, at, added.map((text) => paragraphLike(xml, like, text)).join(''))
}

/** On a row that goes once all edits are made: until then the others keep their numbers. */
const GONE = 'gone'

/** The XML of a table without one of its rows; nothing for the last one, or where a cell goes on in the next row. */
export function withoutRow({ xml, texts }: Block, index: number): string | undefined {
  const cell = findLine(xml, texts, index)?.cells?.find(Boolean)
  const row = cell && rowAround(xml, cell)
  if (!row || /<(?:\w+:)?vMerge\b/.test(xml.slice(row.start, row.end))) return
  const left = [...elementsIn(xml, { inner: 0, innerEnd: xml.length }, 'tr')].filter(
    (other) => !attribute(xml, other, GONE),
  )
  return left.length > 1 ? withAttribute(xml, row, GONE, 1) : undefined
}

export function withoutGoneRows(xml: string): string {
  const at = xml.lastIndexOf(` ${GONE}="1"`)
  if (at < 0) return xml
  const [row] = childrenOf(xml, { inner: xml.lastIndexOf('<', at), innerEnd: xml.length })
  return withoutGoneRows(replaced(xml, row.start, row.end, ''))
}
