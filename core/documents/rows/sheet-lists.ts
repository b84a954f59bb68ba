/** The lists of a sheet: which rows its formulas and tables take together, and where each has room. */
import type { Cell } from '../../../common/documents.ts'
import { hasTotalWord, isTotalLabel } from '../../../common/written/totals.ts'
import type { CellPlace, Range } from '../patch/cells.ts'
import type { WorkbookNames } from '../workbook-names.ts'

/** A sheet as it is looked through. Rows and columns count from 0. */
export interface SheetRows {
  name: string
  rows: Cell[][]
  /** The cells of this sheet that a formula reads. */
  areasOf(formula: string, place: CellPlace): Iterable<Range>
  /** Of tables the cells between header and total. */
  tables?: Range[]
  /** What its formulas may name besides cells. */
  names?: WorkbookNames
}

export interface List {
  first: number
  last: number
}

export const SUMMING =
  /\b(?:SUM(?:IFS?|PRODUCT)?|SUBTOTAL|AGGREGATE|AVERAGE(?:IFS?)?|COUNT(?:A|IFS?)?|MIN|MAX|MEDIAN)\(/i
const CENT = 0.01
/** Some files have their numbers as texts. */
const NUMBER = /^\d+(?:\.\d+)?$/
/** From here on, and of as many numbers, none is the sum of the others by chance. */
const FEWEST_BY_DESIGN = 3
const LEAST_BY_DESIGN = 100

export const isFilled = (cell?: Cell) => !!cell && (cell.f !== undefined || cell.v !== '')
export const isNumber = (cell?: Cell) => !!cell && !cell.f && typeof cell.v === 'number'

/** Rows that formulas sum up together, and those of tables. Sums of sums belong to no list. */
export function listsOf(sheet: SheetRows, columns: number[]): List[] {
  const { rows, tables = [] } = sheet
  const typed = typedTotals(rows)
  const all = [...tables, ...summedAreas(sheet, typed)]
  const own = all.filter(
    ({ from, to }) =>
      columns.some((col) => col >= from.col && col <= to.col) ||
      // Amounts that are calculated are not given.
      rows.slice(from.row, to.row + 1).some((cells) => cells?.[from.col]?.f),
  )
  // Of a guest who may come, the name alone is known.
  const found = own.length ? own : all.filter((area) => goesOnTo(rows, columns, area))
  const totalRows = new Set(typed.map(({ row }) => row))
  const isEntry = (row: number) => columns.some((col) => isNumber(rows[row]?.[col])) && !totalRows.has(row)
  return joinedLists(found).map(({ first, last }) => {
    // A list may have outgrown its sums; what was typed below it as their total belongs to none.
    let end = last
    while (isEntry(end + 1)) end++
    return { first, last: end > last && isSum(rows, end) ? end - 1 : end }
  })
}

/** A total that is a plain number, and the first row that it sums up. */
interface TypedTotal extends CellPlace {
  first: number
}

/** The parts of columns that have a sum, typed or as a formula, but not of other sums. */
function summedAreas({ rows, areasOf }: SheetRows, typed: TypedTotal[]): Range[] {
  const areas: Range[] = typed.map(({ first, row, col }) => ({
    from: { row: first, col },
    to: { row: row - 1, col },
  }))
  const totals: CellPlace[] = [...typed]
  for (const [row, cells] of rows.entries()) {
    for (const [col, { f = '' }] of (cells ?? []).entries()) {
      if (!SUMMING.test(f)) continue
      for (const area of areasOf(f, { row, col })) {
        const isColumn = area.from.col === area.to.col && area.to.row < Number.POSITIVE_INFINITY
        if (!isColumn || (area.from.row === area.to.row && !f.includes(':'))) continue
        areas.push(area)
        if (area.from.col === col && area.to.row < row) totals.push({ row, col })
      }
    }
  }
  return areas.filter(
    ({ from, to }) => !totals.some(({ row, col }) => col === from.col && row >= from.row && row <= to.row),
  )
}

/** Areas that overlap or touch are one list. */
function joinedLists(areas: Range[]): List[] {
  const lists: List[] = []
  for (const { from, to } of areas.toSorted((a, b) => a.from.row - b.from.row)) {
    const before = lists.at(-1)
    if (before && from.row <= before.last + 1) before.last = Math.max(before.last, to.row)
    else lists.push({ first: from.row, last: to.row })
  }
  return lists
}

/** Whether entries in these columns reach as far as the cells of that area, without an empty column between them. */
function goesOnTo(rows: Cell[][], columns: number[], { from, to }: Range): boolean {
  const entries = rows.slice(from.row, to.row + 1)
  const between = Array.from({ length: from.col - (columns.at(-1) ?? from.col) }, (_, i) => from.col - i)
  return between.length > 0 && between.every((col) => entries.some((cells) => isFilled(cells?.[col])))
}

/** Whether the row has the total of the numbers above it as a plain number, or is called so and has no formula. */
export function isSum(rows: Cell[][], row: number): boolean {
  const cells = rows[row] ?? []
  const isCalledTotal = isTotalLabel(textOf(cells)) && !cells.some(({ f }) => f)
  return isCalledTotal || cells.some((_, col) => isTypedTotal(rows, { row, col }))
}

/** The first text of a row. */
const textOf = (cells: Cell[] = []) =>
  String(cells.find(({ v, f }) => !f && v && typeof v === 'string')?.v ?? '')

/** Numbers below one another in a column. */
interface Numbers {
  first: number
  last: number
  count: number
  sum: number
}

/** What stands above the next cell of a column: between a total and its numbers there may be a gap. */
function withCell(above: Numbers | undefined, cell: Cell, row: number): Numbers | undefined {
  if (!isFilled(cell) || cell.f) return above
  if (!isNumber(cell) && !NUMBER.test(String(cell.v))) return
  const { first, count, sum } = above?.last === row - 1 ? above : { first: row, count: 0, sum: 0 }
  return { first, last: row, count: count + 1, sum: sum + Number(cell.v) }
}

/** The totals that are called so. */
export function typedTotals(rows: Cell[][]): TypedTotal[] {
  const above: (Numbers | undefined)[] = []
  return [...rows.entries()].flatMap(([row, cells = []]) => {
    const label = textOf(cells)
    const isCalledTotal = hasTotalWord(label)
    return cells.flatMap((cell, col) => {
      const numbers = above[col]
      above[col] = withCell(numbers, cell, row)
      const isTotal = isCalledTotal && numbers && isNumber(cell) && isTotalOf(numbers, Number(cell.v), label)
      return isTotal ? { row, col, first: numbers.first } : []
    })
  })
}

function isTypedTotal(rows: Cell[][], { row, col }: CellPlace): boolean {
  const total = rows[row]?.[col]
  if (!isNumber(total)) return false
  const cellAt = (row: number) => rows[row]?.[col]
  let last = row - 1
  while (last >= 0 && (!isFilled(cellAt(last)) || cellAt(last)?.f)) last--
  let first = last
  while (isNumber(cellAt(first - 1))) first--
  let above: Numbers | undefined
  for (let at = first; at <= last; at++) above = withCell(above, cellAt(at)!, at)
  const label = textOf(rows[row])
  // Of entries that are numbered, the third has the sum of the first two.
  const isNext = !label && total.v === Number(cellAt(last)?.v) + 1
  return !!above && !isNext && isTotalOf(above, Number(total.v), label)
}

/** What is called a total may be the sum of what stood there before a row was added. */
function isTotalOf({ count, sum }: Numbers, total: number, label: string): boolean {
  if (!sum) return false
  if (isTotalLabel(label)) return true
  const isMeant =
    !label || hasTotalWord(label) || (count >= FEWEST_BY_DESIGN && Math.abs(sum) >= LEAST_BY_DESIGN)
  return isMeant && count > 1 && Math.abs(sum - total) < CENT / 2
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
