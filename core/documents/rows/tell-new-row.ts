/** What an edit says of a new row: between what it stands, and which totals count it. */
import { type Cell, cellRef } from '../../../common/documents.ts'
import { BEGINS_WITH_NUMBER } from '../header-row.ts'
import { labelOf, type RowPlace } from './new-row.ts'
import { columnsOfList } from './row-cells.ts'
import { isFilled, isNumber, isText, type SheetRows } from './sheet-lists.ts'
import { SUMMING } from './sums-above.ts'

const MAX_NAMED = 3
/** Cells that are added up one by one. */
const SEVERAL = /\+/
/** No cell at all, but a name that may stand for a sum. */
const NAMED = /^\D+$/

/** `sheet` has the row already. */
export function tellNewRow(sheet: SheetRows, place: RowPlace) {
  const { at, isPrepared, joins } = place
  const cells = sheet.rows[at]
  const { first, last } = columnsOfList(sheet.rows, place)
  const columns = [...cells.keys()].filter((col) => col >= first && col <= last && isFilled(cells[col]))
  const [above, below] = [at - 1, at + 1].map((row) => {
    // Another list may lie beside this one.
    const own = sheet.rows[row]?.slice(columns[0], (columns.at(-1) ?? 0) + 1) ?? []
    return own.some((cell) => isFilled(cell) && !cell.f) ? labelOf(own) : ''
  })
  const between =
    above && below ? `between ${above} and ${below}` : above ? `below ${above}` : `above ${below}`
  const { counting, missing, passing } = totalsOf(sheet, place, columns)
  const change = [
    `row ${at + 1} added to ${sheet.name}${above || below ? `, ${between}` : ''}`,
    ...told(counting, 'counts it', 'count it'),
    // What sums up the list itself belongs to no total.
    ...told(
      joins ? missing : [],
      'does not count it: change it with set_cell',
      'do not count it: change them with set_cell',
    ),
    ...told(
      passing,
      'goes on from the sum above without it: change it with set_cell if it belongs to that',
      'go on from the sum above without it: change them with set_cell if it belongs to that',
    ),
  ].join('; ')
  const isLast = !sheet.rows.slice(at + 1).some((row) => row?.some(isFilled))
  return { change, from: isPrepared || isLast ? undefined : at, last: at + 1 }
}

const told = (cells: string[], one: string, several: string): string[] =>
  cells.length ? [`${cells.slice(0, MAX_NAMED).join(', ')} ${cells.length > 1 ? several : one}`] : []

/** Some programs write their amounts as texts. */
const isAmount = (cell?: Cell) => isNumber(cell) || (isText(cell) && BEGINS_WITH_NUMBER.test(String(cell!.v)))

/**
 * Formulas that read the row above together with others, and with the new one or without it; and those that pass it over, as the
 * tax on a net sum does with the discount below that.
 */
function totalsOf({ rows, areasOf }: SheetRows, { at, total = -1 }: RowPlace, filled: number[]) {
  const columns = filled.filter((col) => isNumber(rows[at][col]) || rows[at][col].f)
  const counting: string[] = []
  const missing: string[] = []
  const passing: string[] = []
  const isSum = columns.some((col) => SUMMING.test(rows[at - 1]?.[col]?.f ?? ''))
  for (const [row, cells] of rows.entries()) {
    for (const [col, { f } = { f: '' }] of (cells ?? []).entries()) {
      const addsUp = !!f && (SUMMING.test(f) || SEVERAL.test(f) || NAMED.test(f))
      if (!f || row === at || !(addsUp || (isSum && row > at))) continue
      const areas = [...areasOf(f, { row, col })]
      const reads = (row: number) =>
        areas.some(
          ({ from, to }) =>
            row >= from.row && row <= to.row && columns.some((col) => col >= from.col && col <= to.col),
        )
      if (isSum && row > at && reads(at - 1) && !reads(at)) passing.push(cellRef(row, col))
      if (!addsUp) continue
      // An entry beside the new one calculates with its own cells.
      if (Math.abs(row - at) === 1 && reads(row)) continue
      if (reads(at) && (reads(at - 1) || reads(at + 1))) counting.push(cellRef(row, col))
      else if (!reads(at) && reads(at - 1) && reads(at - 2)) missing.push(cellRef(row, col))
    }
  }
  const isTyped = (col: number) =>
    (rows[at][col].f || isAmount(rows[at][col])) && isAmount(rows[total]?.[col])
  const typed = filled.filter(isTyped).map((col) => cellRef(total, col))
  return { counting, missing: [...missing, ...typed], passing }
}
