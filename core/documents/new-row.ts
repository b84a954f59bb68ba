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
  areasOf(formula: string): Iterable<Range>
  /** Of tables the cells between header and total. */
  tables?: Range[]
}

export interface RowPlace extends NewRow {
  /** The row is there already, empty, as in a form. */
  isPrepared?: boolean
  /** How far to the right the list begins: models leave out empty columns before it. */
  offset: number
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

export const isFilled = (cell?: Cell) => !!cell && (cell.f !== undefined || cell.v !== '')
export const isNumber = (cell?: Cell) => !!cell && !cell.f && typeof cell.v === 'number'
const givenValue = (given: unknown) => (given && typeof given === 'object' && 'v' in given ? given.v : given)
const isGiven = (given: unknown) => given != null && givenValue(given) !== ''

/** `after` and `before` name a row by a text in it, or by its number. */
export function placeForRow(sheet: SheetRows, given: unknown[], op: Record<string, unknown>): RowPlace {
  const offset = isGiven(given[0]) ? offsetOf(sheet, given) : 0
  const columns = [...given.keys()].filter((col) => isGiven(given[col])).map((col) => col + offset)
  const wish = op.after ?? op.before
  const lists = listsOf(sheet, columns)
  if (wish != null) {
    const at = rowNamed(sheet, wish) + (op.after == null ? 0 : 1)
    const beginsHere = lists.some(({ first }) => first === at)
    const endsAbove = lists.some(({ last }) => last === at - 1)
    const joins = beginsHere && !(endsAbove && op.after != null) ? 'below' : 'above'
    const list = lists.find(({ first, last }) => at >= first && at <= last + 1)
    if (list) checkColumns(sheet, list, given, offset)
    const isPrepared = !!list && preparedRow(sheet, list, columns) === at
    return { at, joins, isPrepared, offset }
  }
  if (lists.length > 1) refuse(severalLists(sheet, lists))
  const [list] = lists
  if (!list) return { at: belowEntries(sheet, given, offset), joins: 'above', offset }
  checkColumns(sheet, list, given, offset)
  const prepared = preparedRow(sheet, list, columns)
  return {
    at: prepared ?? lastEntry(sheet, list, columns) + 1,
    joins: 'above',
    isPrepared: prepared !== undefined,
    offset,
  }
}

/** What a row begins with. */
export function labelOf(row: Cell[] = []): string {
  const cells = row.filter(isFilled)
  const label = cells.find(({ v, f }) => !f && typeof v === 'string') ?? cells[0]
  return `"${label ? cutLine(cellText(label), MAX_LABEL) : ''}"`
}

function severalLists({ name, rows }: SheetRows, lists: List[]): string {
  const all = lists
    .slice(0, MAX_LISTS)
    .map(
      ({ first, last }) =>
        `rows ${first + 1} to ${last + 1} (${labelOf(rows[first])} to ${labelOf(rows[last])})`,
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
      for (const area of areasOf(f)) {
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
  for (const list of lists)
    while (columns.some((col) => isNumber(rows[list.last + 1]?.[col])) && !isSum(rows, list.last + 1))
      list.last++
  return lists
}

/** Whether the row has the total of the numbers above it as a plain number. */
export function isSum(rows: Cell[][], row: number): boolean {
  return (rows[row] ?? []).some((cell, col) => {
    if (!isNumber(cell)) return false
    let sum = 0
    let above = row - 1
    for (; isNumber(rows[above]?.[col]); above--) sum += Number(rows[above][col].v)
    return row - above > 2 && sum !== 0 && Math.abs(sum - Number(cell.v)) < 0.005
  })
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
      if (typeof givenValue(value) === 'number') return !!cell.f || typeof cell.v !== 'string'
      return NUMBER_LIKE.test(text) || text.startsWith('=') || !isNumber(cell)
    })
  )
}

/** Whether a row is an entry like the new one: a total has a formula where a number is given. */
const isAlike = (cells: Cell[] = [], given: unknown[], offset: number): boolean =>
  fitsColumns(cells, given, offset) &&
  given.every((value, col) => typeof givenValue(value) !== 'number' || isNumber(cells[col + offset]))

/** Models leave out columns that are empty or merged: then an amount would stand among the quantities. */
function checkColumns(
  { name, rows }: SheetRows,
  { first, last }: List,
  given: unknown[],
  offset: number,
): void {
  const entries = rows
    .slice(first, last + 1)
    .filter((cells) => cells?.some((cell) => isFilled(cell) && !cell.f))
  if (!entries.length || entries.some((cells) => fitsColumns(cells, given, offset))) return
  const header = rows.slice(0, first).findLast((cells) => cells?.filter(isFilled).length > 1) ?? entries[0]
  const columns = header.flatMap((cell, col) => (isFilled(cell) ? `${colName(col)} "${cellText(cell)}"` : []))
  refuse(
    `the new row does not fit the columns of ${name}: ${columns.join(', ')}. Give a value for each from A on, and "" for an empty one.`,
  )
}

function offsetOf({ rows }: SheetRows, given: unknown[]): number {
  const offsets = Array.from({ length: MAX_OFFSET }, (_, i) => i)
  const fits = (offset: number) =>
    rows.some((cells) => isAlike(cells, given, offset) && !cells.slice(0, offset).some(isFilled))
  return offsets.find(fits) ?? 0
}

/** Without any sum, below the last row that looks like the new one; above the total that somebody typed. */
function belowEntries({ rows }: SheetRows, given: unknown[], offset: number): number {
  const like = rows.findLastIndex((cells) => isAlike(cells, given, offset))
  const last = like < 0 ? rows.findLastIndex((cells) => cells?.some(isFilled)) : like
  return like >= 0 && isSum(rows, like) ? like : last + 1
}
