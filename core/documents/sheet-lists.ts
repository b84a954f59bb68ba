/** The lists of a sheet: which rows its formulas and tables take together, and where each has room. */
import type { Cell } from '../../common/documents.ts'
import { hasTotalWord, isTotalLabel } from '../../common/written/totals.ts'
import type { CellPlace, Range } from './patch/cells.ts'

/** A sheet as it is looked through. Rows and columns count from 0. */
export interface SheetRows {
  name: string
  rows: Cell[][]
  /** The cells of this sheet that a formula reads. */
  areasOf(formula: string, place: CellPlace): Iterable<Range>
  /** Of tables the cells between header and total. */
  tables?: Range[]
}

export interface List {
  first: number
  last: number
}

export const SUMMING =
  /\b(?:SUM(?:IFS?|PRODUCT)?|SUBTOTAL|AGGREGATE|AVERAGE(?:IFS?)?|COUNT(?:A|IFS?)?|MIN|MAX|MEDIAN)\(/i
const CENT = 0.01
/** From here on, and of as many numbers, none is the sum of the others by chance. */
const FEWEST_BY_DESIGN = 3
const LEAST_BY_DESIGN = 100

export const isFilled = (cell?: Cell) => !!cell && (cell.f !== undefined || cell.v !== '')
export const isNumber = (cell?: Cell) => !!cell && !cell.f && typeof cell.v === 'number'

/** Rows that formulas sum up together, and those of tables. Sums of sums belong to no list. */
export function listsOf({ rows, areasOf, tables = [] }: SheetRows, columns: number[]): List[] {
  const areas: Range[] = []
  const totals: CellPlace[] = []
  for (const [row, cells] of rows.entries()) {
    const isTotal = saysSum(rows, row)
    for (const [col, cell] of (cells ?? []).entries()) {
      const { f = '' } = cell
      const summed = isTotal && isNumber(cell) ? numbersAbove(rows, { row, col }) : undefined
      if (summed?.count) {
        areas.push({ from: { row: summed.first, col }, to: { row: row - 1, col } })
        totals.push({ row, col })
      }
      if (!SUMMING.test(f)) continue
      for (const area of areasOf(f, { row, col })) {
        const isColumn = area.from.col === area.to.col && area.to.row < Number.POSITIVE_INFINITY
        if (!isColumn || (area.from.row === area.to.row && !f.includes(':'))) continue
        areas.push(area)
        if (area.from.col === col && area.to.row < row) totals.push({ row, col })
      }
    }
  }
  const isOfTotals = ({ from, to }: Range) =>
    totals.some(({ row, col }) => col === from.col && row >= from.row && row <= to.row)
  const found = [...tables, ...areas.filter((area) => !isOfTotals(area))]
    .filter(
      ({ from, to }) =>
        columns.some((col) => col >= from.col && col <= to.col) ||
        // Amounts that are calculated are not given.
        rows.slice(from.row, to.row + 1).some((cells) => cells?.[from.col]?.f),
    )
    .sort((a, b) => a.from.row - b.from.row)
  const lists: List[] = []
  for (const { from, to } of found) {
    const before = lists.at(-1)
    if (before && from.row <= before.last + 1) before.last = Math.max(before.last, to.row)
    else lists.push({ first: from.row, last: to.row })
  }
  // A list may have outgrown its sums; what was typed below it as their total belongs to none.
  for (const list of lists) {
    const { last } = list
    const isEntry = (row: number) => columns.some((col) => isNumber(rows[row]?.[col])) && !saysSum(rows, row)
    while (isEntry(list.last + 1)) list.last++
    if (list.last > last && isSum(rows, list.last)) list.last--
  }
  return lists
}

/** Whether the row has the total of the numbers above it as a plain number. */
export const isSum = (rows: Cell[][], row: number): boolean =>
  (rows[row] ?? []).some((_, col) => isTypedTotal(rows, { row, col }))

/** Few rows are called so, and only of those the numbers are added up. */
const saysSum = (rows: Cell[][], row: number) => hasTotalWord(textOf(rows[row])) && isSum(rows, row)

/** The first text of a row. */
const textOf = (cells: Cell[] = []) =>
  String(cells.find(({ v, f }) => !f && v && typeof v === 'string')?.v ?? '')

/** Between a total and its numbers there may be a gap, or the empty lines of a form. */
function numbersAbove(rows: Cell[][], { row, col }: CellPlace) {
  const cellAt = (row: number) => rows[row]?.[col]
  let last = row - 1
  while (last >= 0 && (!isFilled(cellAt(last)) || cellAt(last)?.f)) last--
  let first = last
  let sum = 0
  for (; isNumber(cellAt(first)); first--) sum += Number(cellAt(first)?.v)
  return { first: first + 1, count: last - first, sum }
}

/** It may be the sum of what stood there before a row was added. */
export function isTypedTotal(rows: Cell[][], { row, col }: CellPlace): boolean {
  const total = rows[row]?.[col]
  if (!isNumber(total)) return false
  const { count, sum } = numbersAbove(rows, { row, col })
  const label = textOf(rows[row])
  if (!count || !sum) return false
  if (isTotalLabel(label)) return true
  const isMeant =
    !label || hasTotalWord(label) || (count >= FEWEST_BY_DESIGN && Math.abs(sum) >= LEAST_BY_DESIGN)
  return isMeant && count > 1 && Math.abs(sum - Number(total.v)) < CENT / 2
}

/** Nothing but formulas and, on its left, a number that counts the rows. */
export function isFree(rows: Cell[][], row: number, columns: number[]): boolean {
  return columns.every((col) => {
    const cell = rows[row]?.[col]
    if (!isFilled(cell) || cell.f) return true
    return isNumber(cell) && cell.v === Number(rows[row - 1]?.[col]?.v) + 1 && col === columns[0]
  })
}

export function lastEntry({ rows }: SheetRows, { first, last }: List, columns: number[]): number {
  let row = last
  while (row >= first && isFree(rows, row, columns)) row--
  return row
}

/** The first of the empty rows of a form. A single one is the gap above the total, and stays. */
export function preparedRow(sheet: SheetRows, list: List, columns: number[]): number | undefined {
  const row = lastEntry(sheet, list, columns)
  return row < list.first || list.last - row > 1 ? row + 1 : undefined
}
