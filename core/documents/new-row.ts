/** Where a new row of a sheet belongs: with the entries of its list, above their total. */
import { type Cell, cellText, colName } from '../../common/documents.ts'
import { asText, cutLine, oneLine } from '../../common/text.ts'
import { refuse } from './model.ts'
import type { CellPlace, Range } from './patch/cells.ts'
import type { NewRow } from './shift-rows.ts'

/** A sheet as it is looked through. Rows and columns count from 0. */
export interface SheetRows {
  name: string
  rows: Cell[][]
  /** The cells of this sheet that a formula reads. */
  areasOf(formula: string, place: CellPlace): Iterable<Range>
  /** Of tables the cells between header and total. */
  tables?: Range[]
}

export interface RowPlace extends NewRow {
  /** The row is there already, empty, as in a form. */
  isPrepared?: boolean
  /** How far to the right the list begins: models leave out empty columns before it. */
  offset: number
}

/** What is to stand in the new row, and in which columns. */
interface NewEntry {
  given: unknown[]
  offset: number
  columns: number[]
}

interface List {
  first: number
  last: number
}

export const SUMMING =
  /\b(?:SUM(?:IFS?|PRODUCT)?|SUBTOTAL|AGGREGATE|AVERAGE(?:IFS?)?|COUNT(?:A|IFS?)?|MIN|MAX|MEDIAN)\(/i
/** Models also write numbers, days and times as texts. */
const NUMBER_LIKE = /^[-+$€£¥\s]*\d[\d.,:/\s-]*[%$€£¥\s]*$/
/** Columns that a list may leave free on its left. */
const MAX_OFFSET = 10
const MAX_LABEL = 40
const MAX_LISTS = 8
const CENT = 0.01

export const isFilled = (cell?: Cell) => !!cell && (cell.f !== undefined || cell.v !== '')
export const isNumber = (cell?: Cell) => !!cell && !cell.f && typeof cell.v === 'number'
const givenValue = (given: unknown) => (given && typeof given === 'object' && 'v' in given ? given.v : given)
const isGiven = (given: unknown) => given != null && givenValue(given) !== ''

/** `after` and `before` name a row by a text in it, or by its number. */
export function placeForRow(sheet: SheetRows, given: unknown[], op: Record<string, unknown>): RowPlace {
  const offset = isGiven(given[0]) ? offsetOf(sheet, given) : 0
  const columns = [...given.keys()].filter((col) => isGiven(given[col])).map((col) => col + offset)
  const lists = listsOf(sheet, columns)
  const wish = op.after ?? op.before
  const entry: NewEntry = { given, offset, columns }
  const place = wish == null ? placeInList(sheet, lists, entry) : placeBeside(sheet, lists, entry, op)
  if (!place.isPrepared) checkTablesBeside(sheet, place.at, columns)
  return { ...place, offset }
}

/** Where a row was named. */
function placeBeside(
  sheet: SheetRows,
  lists: List[],
  entry: NewEntry,
  { after, before }: Record<string, unknown>,
) {
  const at = rowNamed(sheet, after ?? before) + (after == null ? 0 : 1)
  const beginsHere = lists.some(({ first }) => first === at)
  const endsAbove = lists.some(({ last }) => last === at - 1)
  const list = lists.find(({ first, last }) => at >= first && at <= last + 1)
  if (list) checkColumns(sheet, list, entry)
  return {
    at,
    joins: beginsHere && !(endsAbove && after != null) ? ('below' as const) : ('above' as const),
    isPrepared: !!list && preparedRow(sheet, list, entry.columns) === at,
  }
}

function placeInList(sheet: SheetRows, lists: List[], entry: NewEntry) {
  if (lists.length > 1) refuse(severalLists(sheet, lists, entry.columns[0]))
  const joins = 'above' as const
  const [list] = lists
  if (!list) return { ...belowEntries(sheet, entry), joins }
  checkColumns(sheet, list, entry)
  const prepared = preparedRow(sheet, list, entry.columns)
  return {
    at: prepared ?? lastEntry(sheet, list, entry.columns) + 1,
    joins,
    isPrepared: prepared !== undefined,
  }
}

/** A row goes through the whole sheet: another table would get an empty one. */
function checkTablesBeside({ tables = [] }: SheetRows, at: number, columns: number[]): void {
  const beside = tables.find(
    ({ from, to }) =>
      at >= from.row && at <= to.row && !columns.some((col) => col >= from.col && col <= to.col),
  )
  if (beside)
    refuse(
      `a row there would part the table beside it, in rows ${beside.from.row + 1} to ${beside.to.row + 1}. Name a row above or below those.`,
    )
}

/** What a row begins with. */
export function labelOf(row: Cell[] = []): string {
  const cells = row.filter(isFilled)
  const label = cells.find(({ v, f }) => !f && typeof v === 'string') ?? cells[0]
  return `"${label ? cutLine(cellText(label), MAX_LABEL) : ''}"`
}

/** `column` is the first of the new row. */
function severalLists({ name, rows }: SheetRows, lists: List[], column: number): string {
  const all = lists
    .slice(0, MAX_LISTS)
    .map(
      ({ first, last }) =>
        `rows ${first + 1} to ${last + 1} (${labelOf(rows[first]?.slice(column))} to ${labelOf(rows[last]?.slice(column))})`,
    )
  return `${name} has ${lists.length} lists: ${all.join(', ')}. Say where: "after" takes a text of the row above the new one.`
}

function rowNamed(sheet: SheetRows, wish: unknown): number {
  const { name, rows } = sheet
  const wanted = oneLine(asText(wish)).toLowerCase()
  const rowsWith = (isMeant: (text: string) => boolean) =>
    [...rows.keys()].filter((row) =>
      rows[row]?.some((cell) => isMeant(oneLine(cellText(cell)).toLowerCase())),
    )
  const number = typeof wish === 'number' || /^(?:row )?\d+$/.test(wanted) ? Number(/\d+/.exec(wanted)) : 0
  const same = number ? [] : rowsWith((text) => text === wanted)
  const found = same.length || number ? same : rowsWith((text) => text.includes(wanted))
  if (number > 0 && number <= rows.length) return number - 1
  if (!wanted || !found.length)
    refuse(`no row of ${name} says "${asText(wish)}". Copy a text of it, or give its number.`)
  if (found.length > 1)
    refuse(
      `"${asText(wish)}" stands in rows ${found.map((row) => row + 1).join(', ')} of ${name}. Give the number of one.`,
    )
  return found[0]
}

/** Rows that formulas sum up together, and those of tables. Sums of sums belong to no list. */
function listsOf({ rows, areasOf, tables = [] }: SheetRows, columns: number[]): List[] {
  const areas: Range[] = []
  const totals: CellPlace[] = []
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
    while (columns.some((col) => isNumber(rows[list.last + 1]?.[col]))) list.last++
    if (list.last > last && isSum(rows, list.last)) list.last--
  }
  return lists
}

/** Whether the row has the total of the numbers above it as a plain number. */
const isSum = (rows: Cell[][], row: number): boolean =>
  (rows[row] ?? []).some((_, col) => isTypedTotal(rows, { row, col }))

/** Between the total and its numbers there may be a gap, or the empty lines of a form. */
export function isTypedTotal(rows: Cell[][], { row, col }: CellPlace): boolean {
  const total = rows[row]?.[col]
  if (!isNumber(total)) return false
  const cellAt = (row: number) => rows[row]?.[col]
  let last = row - 1
  while (last >= 0 && (!isFilled(cellAt(last)) || cellAt(last)?.f)) last--
  let first = last
  let sum = 0
  for (; isNumber(cellAt(first)); first--) sum += Number(cellAt(first)?.v)
  return last - first > 1 && sum !== 0 && Math.abs(sum - Number(total.v)) < CENT / 2
}

/** Nothing but formulas and, on its left, a number that counts the rows. */
function isFree(rows: Cell[][], row: number, columns: number[]): boolean {
  return columns.every((col) => {
    const cell = rows[row]?.[col]
    if (!isFilled(cell) || cell.f) return true
    return isNumber(cell) && cell.v === Number(rows[row - 1]?.[col]?.v) + 1 && col === columns[0]
  })
}

function lastEntry({ rows }: SheetRows, { first, last }: List, columns: number[]): number {
  let row = last
  while (row >= first && isFree(rows, row, columns)) row--
  return row
}

/** The first of the empty rows of a form. A single one is the gap above the total, and stays. */
function preparedRow(sheet: SheetRows, list: List, columns: number[]): number | undefined {
  const row = lastEntry(sheet, list, columns)
  return row < list.first || list.last - row > 1 ? row + 1 : undefined
}

/** Whether a row has texts and numbers in the columns in which the new one has them. */
function fitsColumns(cells: Cell[] = [], given: unknown[], offset: number): boolean {
  const wanted = [...given.entries()].filter(([, value]) => isGiven(value))
  const filled = wanted.filter(([col]) => isFilled(cells[col + offset]))
  return (
    filled.length * 2 > wanted.length &&
    filled.every(([col, value]) => {
      const cell = cells[col + offset]
      const text = asText(givenValue(value))
      if (typeof givenValue(value) === 'number') return !!cell.f || isNumberLike(cell)
      return NUMBER_LIKE.test(text) || text.startsWith('=') || !isNumber(cell)
    })
  )
}

/** Some files have their numbers as texts. */
const isNumberLike = (cell?: Cell): boolean =>
  isNumber(cell) || (!!cell && !cell.f && typeof cell.v === 'string' && NUMBER_LIKE.test(cell.v))

/** Whether a row is an entry like the new one: a total has a formula where a number is given. */
const isAlike = (cells: Cell[] = [], given: unknown[], offset: number): boolean =>
  fitsColumns(cells, given, offset) &&
  given.every((value, col) => typeof givenValue(value) !== 'number' || isNumberLike(cells[col + offset]))

/** Whether a row of texts names each column of the new one. */
const isHeaderOf = (cells: Cell[] = [], columns: number[]): boolean =>
  columns.length > 1 && columns.every((col) => isFilled(cells[col]) && typeof cells[col].v === 'string')

/** Models leave out columns that are empty or merged: then an amount would stand among the quantities. */
function checkColumns({ name, rows }: SheetRows, { first, last }: List, entry: NewEntry): void {
  const { given, offset, columns } = entry
  const entries = rows
    .slice(first, last + 1)
    .filter((cells) => cells?.some((cell) => isFilled(cell) && !cell.f))
  const header = rows.slice(0, first).findLast((cells) => cells?.filter(isFilled).length > 1) ?? entries[0]
  const isForm = !entries.length && (!header || isHeaderOf(header, columns))
  if (isForm || entries.some((cells) => fitsColumns(cells, given, offset))) return
  const names = header.flatMap((cell, col) => (isFilled(cell) ? `${colName(col)} "${cellText(cell)}"` : []))
  refuse(
    `the new row does not fit the columns of ${name}: ${names.join(', ')}. Give a value for each from A on, and "" for an empty one.`,
  )
}

function offsetOf({ rows }: SheetRows, given: unknown[]): number {
  const offsets = Array.from({ length: MAX_OFFSET }, (_, i) => i)
  const fits = (offset: number) =>
    rows.some((cells) => isAlike(cells, given, offset) && !cells.slice(0, offset).some(isFilled))
  return offsets.find(fits) ?? 0
}

/** Without any sum, below the last row that looks like the new one, or else below its heading; above a typed total. */
function belowEntries({ rows }: SheetRows, { given, offset, columns }: NewEntry) {
  const last = rows.findLastIndex((cells) => cells?.some(isFilled))
  const entry = rows.findLastIndex((cells, row) => isAlike(cells, given, offset) && !isSum(rows, row))
  const above = entry < 0 ? rows.findLastIndex((cells) => isHeaderOf(cells, columns)) : entry
  if (above < 0) return { at: last + 1 }
  // The lines of a form are there already.
  const isPrepared = [1, 2].every((step) => above + step < last && isFree(rows, above + step, columns))
  return { at: above + 1, isPrepared }
}
