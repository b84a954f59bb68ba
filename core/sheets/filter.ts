/** Which rows a query is about. */
import { isRecord } from '../../common/records.ts'
import {
  type ColumnType,
  cellString,
  compareVals,
  isNumberType,
  type SheetCell,
  type SheetColumn,
} from '../../common/sheets.ts'
import { asText } from '../../common/text.ts'
import { comparableDay, dayWithoutYear, isDay } from '../../common/written/days.ts'
import { readTime } from '../../common/written/times.ts'
import { amountIn } from '../documents/written-cells.ts'
import { isYes } from './columns.ts'
import { cellAt, type SheetTable, type TableRow } from './table.ts'

type CellTest = (cell: SheetCell) => boolean
type Wanted = SheetCell | undefined

/** By how the cell stands to the wanted value: below 0, 0, above 0, or NaN where the two have no order. */
const COMPARISONS = new Map<string, (order: number) => boolean>([
  ['eq', (order) => order === 0],
  ['ne', (order) => order !== 0],
  ['gt', (order) => order > 0],
  ['gte', (order) => order >= 0],
  ['lt', (order) => order < 0],
  ['lte', (order) => order <= 0],
])

const LETTER = /\p{L}/u
const SURE_DAY = /\p{L}|^(1[3-9]|[23]\d)\./u

export const OPERATORS = [...COMPARISONS.keys(), 'contains', 'isempty', 'isnotempty']

/** A condition that cannot be applied fails nothing, but `notes` say so: the rest would pass for a finding. */
export function filterRows({ columns, rows }: SheetTable, where: unknown[], search: unknown) {
  const notes = new Set<string>()
  const tests: ((row: TableRow) => boolean)[] = []
  for (const wish of where.filter(Boolean)) {
    const { col, op, value: given } = isRecord(wish) ? wish : {}
    const value = Array.isArray(given) && given.length === 1 ? given[0] : given
    if (col === undefined) {
      notes.add(`The condition ${asText(wish)} could not be applied: give "col", "op" and "value".`)
      continue
    }
    const index = columns.findIndex(({ name }) => name === col)
    const operator = lowerText(op || 'eq')
    const { unit = '' } = columns[index] ?? {}
    const isShare = unit === '%'
    const wanted = (typeof value === 'string' ? numberIn(value, unit) : value) as Wanted
    if (isShare && wanted === value && Math.abs(Number(wanted)) <= 1 && Number(wanted))
      notes.add(`${plain(col)} holds percentages, so ${wanted} was taken as ${wanted}%.`)
    const cells = () => rows.map((row) => cellAt(row, index))
    const flaw = flawOf(columns[index], operator, wanted, (isMeant) =>
      cells().find((cell) => typeof cell === 'string' && isMeant(cell)),
    )
    if (flaw) notes.add(`The condition on ${plain(col)} ${flaw} and could not be applied.`)
    const isWord = ['eq', 'ne'].includes(operator) && columns[index]?.type !== 'boolean'
    const others = isWord && typeof wanted === 'string' ? inOtherCase(rows, index, wanted) : ''
    if (others) notes.add(`${plain(col)} also has ${others}, which is not "${wanted}": ask for that, too.`)
    const mayBeDay = typeof wanted === 'string' && (LETTER.test(wanted) || areDays(cells()))
    const day = mayBeDay ? dayWithoutYear(wanted) : undefined
    const holds = !flaw && cellTest(columns[index], operator, wanted, day)
    if (holds) tests.push((row) => holds(cellAt(row, index)))
  }
  if (search) {
    const holds = columns.map(({ unit }) => contains(search, unit))
    tests.push((row) => row.some((cell, i) => holds[i](cell)))
  }
  return { rows: rows.filter((row) => tests.every((holds) => holds(row))), notes: [...notes] }
}

/** "12 kg" as "12", where all cells have that unit. */
function numberIn(text: string, unit: string): string {
  const number = text.toLowerCase().replace(unit.toLowerCase(), '').trim()
  return unit && number && !Number.isNaN(Number(number)) ? number : text
}

/** Cells that differ from a text in their capitals alone, in quotes: who keeps a list by hand writes "yes" and "Yes". */
function inOtherCase(rows: TableRow[], index: number, wanted: string): string {
  const text = wanted.toLowerCase()
  const alike = rows
    .map((row) => cellAt(row, index))
    .filter((cell) => typeof cell === 'string' && cell !== wanted && cell.toLowerCase() === text)
  return [...new Set(alike)].map((cell) => `"${cell}"`).join(' and ')
}

/** Models also send lists and records where one value belongs. */
const plain = (value: unknown) =>
  (value && typeof value === 'object' ? JSON.stringify(value) : value) as Wanted

const lowerText = (value: unknown) => cellString(plain(value)).toLowerCase()

/** Of a day, a month or a year, the cells need only hold the beginning. */
const DAY = /^\d{4}(-\d\d(-\d\d([T ]\d\d:\d\d.*)?)?)?$/
const isMonth = (text: string) => /^\d{4}-\d\d\b/.test(text)

/** `textWhere` finds one among the texts of the column. */
function flawOf(
  column: SheetColumn | undefined,
  operator: string,
  wanted: Wanted,
  textWhere: (isMeant: (text: string) => boolean) => SheetCell | undefined,
): string | undefined {
  if (!column) return 'names no column'
  if (!OPERATORS.includes(operator)) return 'has an unknown operator'
  if (wanted && typeof wanted === 'object' && !/empty$/.test(operator)) return 'needs a single value'
  if (!COMPARISONS.has(operator) || wanted === null || wanted === '') return
  // Among numbers and days a word may stand, too, such as "free".
  if (textWhere((text) => text === wanted)) return
  // An order may have the number 2026-01.
  const isTime = /^(eq|ne)$/.test(operator) ? isDay : isMonth
  const other = column.type === 'text' && isTime(String(wanted)) && !textWhere(isMonth) && textWhere(Boolean)
  if (other) return `needs "contains" and a part of a text such as "${other}"`
  const isText = column.type === 'text' && !column.unit
  const isMeasured = typeof wanted === 'number' && !/^(eq|ne)$/.test(operator) && isText
  if (isMeasured && !textWhere((text) => !Number.isNaN(Number(text))) && textWhere(Boolean))
    return `compares a number with texts such as "${textWhere(Boolean)}"`
  if (isNumberType(column.type) && Number.isNaN(Number(wanted))) return 'needs a number'
  if (column.type === 'boolean' && isYes(String(wanted)) === undefined) return 'needs yes or no'
  if (column.type === 'date' && !DAY.test(String(wanted))) return 'needs a day such as 2025-03-31'
  if (column.type === 'time' && readTime(String(wanted)) === undefined) return 'needs a time such as 08:30'
}

/** Whether all are days without a year. "1.2." alone may also number a chapter. */
export const areDays = (cells: SheetCell[]): boolean =>
  cells.every((cell) => cell === null || (typeof cell === 'string' && dayWithoutYear(cell))) &&
  cells.some((cell) => SURE_DAY.test(cellString(cell)))

/** `day` is the wanted one, if it is one without a year. */
function cellTest(
  { type, unit }: SheetColumn,
  operator: string,
  wanted: Wanted,
  day?: number,
): CellTest | undefined {
  if (operator === 'isempty') return (cell) => cell === null
  if (operator === 'isnotempty') return (cell) => cell !== null
  if (operator === 'contains') return contains(wanted, unit)
  const holds = COMPARISONS.get(operator)
  if (!holds) return
  const isNothing = wanted === null || wanted === ''
  const order = type === 'text' && unit ? amountOrder : ORDERS[type]
  return (cell) => {
    // Nothing is neither before nor after a day, and neither less nor more than a number.
    if (cell === null) return holds(isNothing ? 0 : Number.NaN)
    if (isNothing) return holds(1)
    const own = day && dayWithoutYear(cellString(cell))
    if (day && own) return holds(own - day)
    return holds(cell === wanted ? 0 : order(cell, wanted))
  }
}

/** A number is found with its unit, too, before it or behind it. */
function contains(wanted: unknown, unit = ''): CellTest {
  const text = lowerText(wanted)
  const [number, sign] = [text, unit.toLowerCase()].map((words) => words.replace(/\s/g, ''))
  return (cell) =>
    typeof cell === 'number' && sign
      ? `${sign}${cell}${sign}`.includes(number)
      : cellString(cell).toLowerCase().includes(text)
}

/** How a cell stands to the wanted value, by the type of its column. Beyond the first rows a cell may be any text. */
const ORDERS: Record<ColumnType, (cell: string | number | boolean, wanted: Wanted) => number> = {
  integer: numberOrder,
  float: numberOrder,
  boolean: (cell, wanted) => Number(isYes(String(cell))) - Number(isYes(String(wanted))),
  date(cell, wanted) {
    const day = comparableDay(String(wanted))
    const same = comparableDay(String(cell)).slice(0, day.length)
    return DAY.test(same) ? Number(same > day) - Number(same < day) : Number.NaN
  },
  time: (cell, wanted) => (readTime(String(cell)) ?? Number.NaN) - readTime(String(wanted))!,
  text: (cell, wanted) =>
    typeof wanted === 'number' ? Number(cell) - wanted : compareVals(cell, wanted ?? null),
}

function numberOrder(cell: string | number | boolean, wanted: Wanted): number {
  return typeof cell === 'number' ? cell - Number(wanted ?? cell) : Number.NaN
}

/** In a column with several currencies "100 €" is compared with euros, and a mere 100 with all amounts. */
function amountOrder(cell: string | number | boolean, wanted: Wanted): number {
  const own = amountIn(String(cell))
  const { number, currency } = amountIn(String(wanted)) ?? { number: Number(wanted) }
  return own && (!currency || currency === own.currency) ? own.number - number : Number.NaN
}
