/** One question about a table. Nothing in it is evaluated, and what names no column is passed over. */

import { type CsvStyle, csvCell, tableToCsv } from '../../common/chats/structured.ts'
import {
  behindNumbers,
  cellString,
  chartOf,
  compareVals,
  SHEET_RESULT_CAP,
  type SheetCell,
  type SheetChart,
  type SheetOutliers,
  type SheetRow,
} from '../../common/sheets.ts'
import { asText } from '../../common/text.ts'
import { dayWithoutYear } from '../../common/written/days.ts'
import { amountIn } from '../documents/written-cells.ts'
import { doubtsAbout } from './doubts.ts'
import { areDays, filterRows } from './filter.ts'
import { type Grid, groupedGrid, pivotGrid, plainGrid } from './grouping.ts'
import { wellSpelled } from './spelling.ts'
import { AGG_FNS, iqrOutliers, numbersAmong } from './statistics.ts'
import { cellAt, type SheetTable, type TableRow } from './table.ts'

/** A model wrote it, so each field may hold anything. */
export interface SheetQuery {
  /** The name of one of a workbook's sheets; the first that a person sees without it. */
  sheet?: unknown
  /** Conditions `{ col, op, value }`, which must all hold. */
  where?: unknown[]
  /** A text that some cell of the row contains. */
  q?: unknown
  /** A column, or a list of them. */
  groupBy?: unknown
  /** A list of `{ col, fn }`. */
  aggregations?: unknown
  /** `{ rowCol, colCol, valueCol, agg }`; it wins over grouping. */
  pivot?: unknown
  outliersCol?: unknown
  sortBy?: unknown
  sortDir?: unknown
  offset?: unknown
  limit?: unknown
  chartType?: unknown
}

export interface SheetQueryResult {
  columns: string[]
  /** What stands behind the numbers of each column. */
  units: string[]
  /** The rows of one page. */
  rows: SheetRow[]
  totalRows: number
  /** More rows follow this page. */
  truncated: boolean
  chart: SheetChart | null
  outliers: SheetOutliers | null
  /** Rows of the file from which the result was made. */
  fromRows: number
  /** Sentences on where the result is not what was asked for. */
  notes: string[]
}

/** All rows of a result, and not only a page. */
export interface SheetCsv {
  text: string
  rows: number
}

/** The page of a very wide sheet has fewer rows: it is sent to the core, and saved with a chat. */
const MAX_PAGE_CELLS = 120_000

/** With `asCsv` also as a file, which has no cap. */
export function queryTable(
  table: SheetTable,
  wish: SheetQuery,
  { asCsv = false } = {},
): SheetQueryResult & { csv?: SheetCsv } {
  const names = table.columns.map(({ name }) => name)
  const query = wellSpelled(wish, names)
  const { rows, notes } = filterRows(table, query.where ?? [], query.q)
  const grid = gridOf(names, rows, query)
  const offset = Math.max(0, Math.trunc(numberOr(query.offset, 0)))
  const limit = Math.max(0, numberOr(query.limit, asCsv ? grid.size : SHEET_RESULT_CAP))
  const sorted = sortColumn(grid, query.sortBy)
  const lines = order(grid, sorted, query.sortDir).slice(offset, offset + limit)
  const page = records(grid, lines.slice(0, SHEET_RESULT_CAP))
  const units = grid.columns.map((_, column) => behindNumbers(table.columns[grid.source(column)]?.unit))
  const unsorted =
    query.sortBy &&
    sorted < 0 &&
    `The rows are not sorted: no result column is called ${asText(query.sortBy)}.`
  return {
    csv: asCsv ? csvOf(grid, lines, { units, style: table.csvStyle }) : undefined,
    columns: grid.columns,
    units,
    rows: page,
    totalRows: grid.size,
    fromRows: rows.length,
    truncated: grid.size > offset + page.length,
    chart: chartOf(grid.columns, page, query.chartType),
    outliers: outliersOf(names, rows, query.outliersCol),
    notes: [...notes, ...doubtsAbout(table.columns, query), grid.note, unsorted].filter(
      (note) => typeof note === 'string',
    ),
  }
}

function gridOf(names: string[], rows: TableRow[], { pivot, groupBy, aggregations }: SheetQuery): Grid {
  const pivoted = pivotGrid(names, rows, pivot)
  if (pivoted) return pivoted
  return groupBy || aggregations ? groupedGrid(names, rows, groupBy, aggregations) : plainGrid(names, rows)
}

function numberOr(value: unknown, otherwise: number): number {
  const number = typeof value === 'object' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : otherwise
}

const firstNumbers = (length: number) => Array.from({ length }, (_, i) => i)

/**
 * The numbers of the grid's rows, sorted. Equal ones keep their order in both directions, and blanks come last in
 * both: the cheapest is none without a price.
 */
function order(grid: Grid, column: number, sortDir: unknown): number[] {
  const lines = firstNumbers(grid.size)
  if (column < 0) return lines
  const cells = comparable(lines.map((line) => grid.cell(line, column)))
  const hasNumbers = cells.some((cell) => typeof cell === 'number')
  const ranks = cells.map((cell) => (cell === null ? 2 : Number(hasNumbers && typeof cell !== 'number')))
  const direction = /^desc/i.test(String(sortDir)) ? -1 : 1
  return lines.sort((a, b) => ranks[a] - ranks[b] || direction * compareVals(cells[a], cells[b]))
}

/** Days without a year and amounts in several currencies as numbers; all other cells as they are. */
function comparable(cells: SheetCell[]): SheetCell[] {
  if (areDays(cells)) return cells.map((cell) => dayWithoutYear(cellString(cell)) ?? null)
  const areAmounts = cells.every((cell) => cell === null || (typeof cell === 'string' && amountIn(cell)))
  return areAmounts ? cells.map((cell) => amountIn(cellString(cell))?.number ?? null) : cells
}

const lettersOf = (value: unknown) =>
  asText(value)
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')

/** Who groups revenue by product and sorts by "Revenue" or "SUM(Revenue)" means its sum. */
function sortColumn({ columns }: Grid, sortBy: unknown): number {
  const exact = columns.lastIndexOf(sortBy as string)
  if (exact >= 0 || !sortBy) return exact
  const wanted = lettersOf(sortBy)
  const names = columns.map(lettersOf)
  const alike = names.indexOf(wanted)
  return alike >= 0 ? alike : names.findIndex((name) => AGG_FNS.some((fn) => name === fn + wanted))
}

/** `fromEntries` makes a field also of a column named "__proto__". */
const records = ({ columns, cell }: Grid, lines: number[]): SheetRow[] =>
  lines
    .slice(0, MAX_PAGE_CELLS / (columns.length || 1))
    .map((line) => Object.fromEntries(columns.map((name, column) => [name, cell(line, column)])))

function csvOf(
  { columns, cell }: Grid,
  lines: number[],
  { units, style }: { units: string[]; style?: CsvStyle },
): SheetCsv {
  const written = (line: number, column: number) => {
    const value = cell(line, column)
    const unit = typeof value === 'number' && units[column]
    return unit ? `${csvCell(value, style)}${unit}` : value
  }
  const rows = lines.map((line) => columns.map((_, column) => written(line, column)))
  return { text: tableToCsv([columns, ...rows], style), rows: lines.length }
}

function outliersOf(names: string[], rows: TableRow[], col: unknown): SheetOutliers | null {
  const column = names.indexOf(col as string)
  const numbers = column < 0 ? [] : numbersAmong(rows.map((row) => cellAt(row, column)))
  if (!numbers.length) return null
  const fences = iqrOutliers(numbers)
  const outside = rows.filter(
    ({ [column]: cell }) => typeof cell === 'number' && (cell < fences.low || cell > fences.high),
  )
  const first = records(plainGrid(names, outside), firstNumbers(Math.min(outside.length, SHEET_RESULT_CAP)))
  return { col: names[column], ...fences, count: outside.length, rows: first }
}
