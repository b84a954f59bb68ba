/** Rows of a Word document's tables. */
import { findLine } from './lines.ts'
import { attribute, childrenOf, type Element, elementsIn, replaced, withAttribute } from './markup.ts'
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
