/**
 * Where a new row of a sheet belongs, in workbooks made here and by others alike:
 * 1. Beside the row that the edit names.
 * 2. Else below the last entry of the list that sums and tables show (`sheet-lists.ts`), or in the next line of a form.
 * 3. Else below the rows that look like it.
 * Where there are several lists, or the values don't fit the columns (`row-columns.ts`), the edit is refused with what it
 * needs.
 */
import { type Cell, cellText, colIndex, colName } from '../../../common/documents.ts'
import { asText, cutLine, oneLine } from '../../../common/text.ts'
import { headerRow } from '../header-row.ts'
import { refuse } from '../model.ts'
import {
  checkColumns,
  goesOn,
  isAlike,
  isGiven,
  isHeaderOf,
  type NewEntry,
  startsOf,
  withNumbers,
  withoutResults,
} from './row-columns.ts'
import {
  isFilled,
  isFree,
  isSum,
  type List,
  lastEntry,
  listsOf,
  preparedRow,
  type SheetRows,
} from './sheet-lists.ts'
import type { NewRow } from './shift-rows.ts'

export interface RowPlace extends NewRow {
  /** The row is there already, empty, as in a form. */
  isPrepared?: boolean
  /** How far to the right the list begins: models leave out empty columns before it. */
  offset: number
  /** Those that are given. */
  columns: number[]
}

const MAX_LABEL = 40
const MAX_LISTS = 8
/** Entries above a row that tell whether it is one more. */
const COMPARED = 50

/** `after` and `before` name a row by a text in it, by its number or by a cell, as B3. */
export function placeForRow(sheet: SheetRows, given: unknown[], op: Record<string, unknown>): RowPlace {
  const wish = op.after ?? op.before
  const named = wish == null ? undefined : rowNamed(sheet, wish)
  const offset = isGiven(given[0]) ? startFor(sheet, given, named) : 0
  const columns = [...given.keys()].filter((col) => isGiven(given[col])).map((col) => col + offset)
  const lists = listsOf(sheet, columns)
  const entry: NewEntry = { given: withoutResults(sheet.rows, given, offset), offset, columns }
  const place = named
    ? placeBeside(sheet, lists, entry, { row: named.row, isBelow: op.after != null })
    : placeInList(sheet, lists, entry)
  if (!place.isPrepared) checkTablesBeside(sheet, place.at, columns)
  const endsAbove = lists.some(({ last }) => last === place.at - 1)
  const joins = !endsAbove && beginsEntries(sheet, place.at, entry) ? 'below' : place.joins
  return { ...place, joins, offset, columns }
}

/**
 * Whether the row above names the columns or the entries that follow, or has nothing: the new one belongs to these, and
 * looks like them.
 */
function beginsEntries({ rows }: SheetRows, at: number, { given, offset }: NewEntry): boolean {
  const [above, below] = [rows[at - 1], rows[at]]
  const isHeader = namesIn(above) > 1 && at - 1 === headerRow(rows)
  if (!below?.some(isFilled)) return isHeader
  const isNoEntry = !above?.some(isFilled) || (namesIn(above) > 0 && !isAlike(above, given, offset))
  return (isHeader || isNoEntry) && isAlike(below, given, offset)
}

/** How many texts a row has that has nothing else. */
function namesIn(cells: Cell[] = []): number {
  const filled = cells.filter(isFilled)
  return filled.every(({ v, f }) => !f && typeof v === 'string') ? filled.length : 0
}

/** Of several lists beside each other, the new row begins with the one in which a text was named. */
function startFor(sheet: SheetRows, given: unknown[], named?: NamedRow): number {
  const starts = startsOf(sheet, given)
  if (starts.length === 1) return starts[0]
  const { col } = named ?? {}
  if (col !== undefined) return starts.findLast((start) => start <= col) ?? starts[0]
  const columns = starts.map(colName).join(' and ')
  return refuse(
    `${sheet.name} has lists beside each other, which begin in columns ${columns}. Say which: "after" takes the cell above the new one, such as ${colName(starts[0])}3.`,
  )
}

/** Where a row was named. */
function placeBeside(
  sheet: SheetRows,
  lists: List[],
  entry: NewEntry,
  { row, isBelow }: { row: number; isBelow: boolean },
) {
  const at = row + (isBelow ? 1 : 0)
  const beginsHere = lists.some(({ first }) => first === at)
  const endsAbove = lists.some(({ last }) => last === at - 1)
  const list = lists.find(({ first, last }) => at >= first && at <= last + 1)
  // A text alone may head the rows below it.
  if (list || entry.columns.length > 1) checkColumns(sheet, list ?? entriesOf(sheet), entry)
  return {
    at,
    joins: beginsHere && !(endsAbove && isBelow) ? ('below' as const) : ('above' as const),
    isPrepared: !!list && preparedRow(sheet, list, entry.columns) === at,
  }
}

function placeInList(sheet: SheetRows, summed: List[], entry: NewEntry) {
  const lists = summed.length ? [...headedList(sheet, summed, entry), ...summed] : summed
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

/** Beside the lists that have a sum: the entries below the names of the columns, where the new row may be one of them. */
function headedList({ rows }: SheetRows, summed: List[], { given, offset }: NewEntry): List[] {
  const header = headerRow(rows)
  let last = header
  while (rows[last + 1]?.some(isFilled)) last++
  const typed = withNumbers(given)
  const alike = rows.slice(header + 1, last + 1).filter((cells) => isAlike(cells, typed, offset))
  const isSummed = summed.some((list) => list.first <= last && list.last > header)
  return namesIn(rows[header]) > 1 && alike.length > 1 && !isSummed ? [{ first: header + 1, last }] : []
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

interface NamedRow {
  row: number
  /** Where the text stands by which it was named; nothing when the row says it twice. */
  col?: number
}

function rowNamed(sheet: SheetRows, wish: unknown): NamedRow {
  const { name, rows } = sheet
  const wanted = oneLine(asText(wish)).toLowerCase()
  const rowsWith = (isMeant: (text: string) => boolean) =>
    [...rows.keys()].flatMap((row) => {
      const cells = rows[row] ?? []
      const [col, another] = [...cells.keys()].filter(
        (col) => !cells[col].f && isMeant(oneLine(cellText(cells[col])).toLowerCase()),
      )
      return col === undefined ? [] : { row, ...(another === undefined && { col }) }
    })
  const [, column = '', digits] = /^(?:row )?([a-z]{1,2})?(\d+)$/.exec(wanted) ?? []
  const row = Number(digits) - 1
  const isThere = row >= 0 && row < rows.length
  if (isThere && !column) return { row }
  const same = rowsWith((text) => text === wanted)
  const isWhole = same.length || !wanted || (digits && !column)
  const found = isWhole ? same : rowsWith((text) => text.includes(wanted))
  if (isThere && !found.length) return { row, col: colIndex(column) }
  if (!found.length)
    refuse(`no row of ${name} says "${asText(wish)}". Copy a text of it, or give its number.`)
  if (found.length > 1)
    refuse(
      `"${asText(wish)}" stands in rows ${found.map(({ row }) => row + 1).join(', ')} of ${name}. Give the number of one.`,
    )
  return found[0]
}

/** All that stands below the names of the columns. */
const entriesOf = ({ rows }: SheetRows): List => ({ first: headerRow(rows) + 1, last: rows.length - 1 })

/** Without any sum, at the end of the rows that look like the new one, or else of those below its heading. */
function belowEntries(sheet: SheetRows, newEntry: NewEntry) {
  const { rows } = sheet
  const { given, offset, columns } = newEntry
  const last = rows.findLastIndex((cells) => cells?.some(isFilled))
  const isEntry = (row: number) => isAlike(rows[row], given, offset) && !isSum(rows, row)
  // Below a list may stand a note, which is a single text like a name, and has no entry above it.
  const isFull = (row: number) => rows[row].filter(isFilled).length > 1
  // "Approved by: Tom" below a list of holidays has no days.
  const typed = withNumbers(given)
  const isExact = (row: number) => isFull(row) && isAlike(rows[row], typed, offset)
  const found = [isExact, isFull, (row: number) => isEntry(row - 1), isEntry].map((isLikely) =>
    rows.findLastIndex((_, row) => isEntry(row) && isLikely(row)),
  )
  const entry = found.find((row) => row >= 0) ?? -1
  const above = entry < 0 ? rows.findLastIndex((cells) => isHeaderOf(cells, columns)) : entry
  const entries = entriesOf(sheet)
  if (columns.length) checkColumns(sheet, entries, newEntry)
  if (above < 0) return { at: last + 1 }
  const end = endOfEntries(rows, above, entry < 0 ? above + 1 : entries.first)
  // The lines of a form are there already.
  const isPrepared = [1, 2].every((step) => end + step < last && isFree(rows, end + step, columns))
  return { at: end + 1, isPrepared }
}

/** The last entry of the list that `row` is in. Below it a value may be missing, or be a text among numbers. */
function endOfEntries(rows: Cell[][], row: number, first: number): number {
  let end = row
  while (rows[end + 1]?.some(isFilled)) end++
  const isEntry = () =>
    !isSum(rows, end) && goesOn(rows.slice(Math.max(first, end - COMPARED), end), rows[end])
  while (end > row && !isEntry()) end--
  return end
}
