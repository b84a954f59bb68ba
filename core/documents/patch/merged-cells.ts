/** Cells of a worksheet that are merged into one: only the first of them is seen. */
import { type Cell, cellRef, cellText } from '../../../common/documents.ts'
import { refuse } from '../model.ts'
import { type NewRow, rowLike } from '../rows/shift-rows.ts'
import { type CellPlace, holds, type Range, rangeOf, rangeText } from './cells.ts'
import { attribute, childrenOf, type Element, elementOf, withAttribute, withInside } from './markup.ts'

interface Merged {
  element: Element
  range: Range
}

function mergedIn(xml: string): Merged[] {
  const list = elementOf(xml, 'mergeCells')
  return Array.from(list ? childrenOf(xml, list) : [], (element) => ({
    element,
    range: rangeOf(attribute(xml, element, 'ref') ?? ''),
  }))
}

export function checkMerged(xml: string, places: CellPlace[]): void {
  for (const { range } of mergedIn(xml)) {
    const { from } = range
    const hidden = places.find(
      (place) => holds(range, place) && (place.row !== from.row || place.col !== from.col),
    )
    if (hidden)
      refuse(
        `${cellRef(hidden.row, hidden.col)} is merged into ${cellRef(from.row, from.col)}: change that one.`,
      )
  }
}

/** In a list whose texts go over several columns, the new row does so too. */
export function withMerged(xml: string, newRow: NewRow): string {
  const { at } = newRow
  const list = elementOf(xml, 'mergeCells')
  const beside = rowLike(newRow)
  const merged = mergedIn(xml)
  const own = merged
    .filter(({ range: { from, to } }) => from.row === beside && to.row === beside)
    .map(({ range: { from, to } }) => rangeText({ from: { ...from, row: at }, to: { ...to, row: at } }))
  if (!list || !own.length) return xml
  const added = own.map((range) => `<${list.prefix}mergeCell ref="${range}"/>`).join('')
  return withInside(xml, list, list.innerEnd, added).replace(
    /(<(?:\w+:)?mergeCells\b[^>]*\scount=")\d+/,
    (_, before) => before + (merged.length + own.length),
  )
}

/**
 * A cell that goes down over several rows names a group. A new row among them, or right below, belongs to it unless it
 * names another. `rows` has it already.
 */
export function withGroups(xml: string, rows: Cell[][], at: number): string {
  return mergedIn(xml).reduceRight((changed, { element, range: { from, to } }) => {
    const isBelow = to.row === at - 1 && from.row < to.row
    if (!isBelow && (from.row >= at || to.row < at)) return changed
    const [group, own] = [from.row, at].map((row) => cellText(rows[row]?.[from.col] ?? { v: '' }))
    if (own && own !== group) return changed
    if (own) rows[at][from.col] = { v: '' }
    return isBelow
      ? withAttribute(changed, element, 'ref', rangeText({ from, to: { ...to, row: at } }))
      : changed
  }, xml)
}
