/** Whether a new row fits the columns of a sheet. */
import { type Cell, cellText, colName } from '../../../common/documents.ts'
import { asText } from '../../../common/text.ts'
import { readDay } from '../../../common/written/days.ts'
import { isTotalLabel } from '../../../common/written/totals.ts'
import { refuse } from '../model.ts'
import { isFilled, isNumber, type List, type SheetRows } from './sheet-lists.ts'

/** What is to stand in the new row, and in which columns. */
export interface NewEntry {
  given: unknown[]
  offset: number
  columns: number[]
}

/** Models also write numbers, days and times as texts. */
const NUMBER_LIKE = /^[-+$€£¥\s]*\d[\d.,:/\s-]*[%$€£¥\s]*$/
/** In 1927, as sheets count days. A smaller number among days is none. */
const EARLIEST_DAY = 10_000
/** Columns that a list may leave free on its left. */
const MAX_OFFSET = 10
/** A single row beside a list is a note or a rate. */
const FEWEST_ENTRIES = 2

/** "12 April 2027" is a number, too, as sheets keep it. */
const isWrittenNumber = (text: string) => NUMBER_LIKE.test(text) || !!readDay(text, 'day first')

const givenValue = (given: unknown) => (given && typeof given === 'object' && 'v' in given ? given.v : given)
const isFormula = (value: unknown) => typeof value === 'string' && value.startsWith('=')
export const isGiven = (given: unknown) => given != null && givenValue(given) !== ''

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
      return isWrittenNumber(text) || text.startsWith('=') || !isNumber(cell)
    })
  )
}

/** With a number in place of each text that says one, as "8 €". */
export const withNumbers = (given: unknown[]): unknown[] =>
  given.map((value) => (isWrittenNumber(asText(givenValue(value))) ? 0 : value))

/** Without the numbers that were given for columns of formulas: models read the results there. */
export const withoutResults = (rows: Cell[][], given: unknown[], offset: number): unknown[] =>
  given.map((value, col) => {
    if (typeof value !== 'number') return value
    const cells = rows.flatMap((row) => row?.[col + offset] ?? [])
    return cells.filter(({ f }) => f).length > cells.filter(isNumber).length ? '' : value
  })

/** Some files have their numbers as texts. */
const isNumberLike = (cell?: Cell): boolean =>
  isNumber(cell) || (!!cell && !cell.f && typeof cell.v === 'string' && NUMBER_LIKE.test(cell.v))

/** Whether a row is an entry like the new one: a total has a formula where a number is given. */
export const isAlike = (cells: Cell[] = [], given: unknown[], offset: number): boolean =>
  fitsColumns(cells, given, offset) &&
  given.every((value, col) => typeof givenValue(value) !== 'number' || isNumberLike(cells[col + offset]))

const isTotal = ({ v, f }: Cell) => !f && typeof v === 'string' && isTotalLabel(v)

const kindOf = (cell?: Cell) => (cell?.f ? 'formula' : isFilled(cell) ? typeof cell?.v : undefined)
const isSingle = (cells: Cell[]) => cells.filter(isFilled).length === 1

/** Whether a row looks like an entry of a list, be it that a value is missing or that a text stands for a number. */
function isLikeEntry(cells: Cell[], entry: Cell[] = []): boolean {
  // A note is a single text.
  if (isSingle(cells) !== isSingle(entry)) return false
  const columns = Array.from({ length: Math.max(cells.length, entry.length) }, (_, col) =>
    [cells[col], entry[col]].map(kindOf),
  )
  const isResult = columns.some(([own, other]) => own === 'formula' && other && other !== own)
  const filled = columns.filter(([own, other]) => own || other)
  return !isResult && filled.filter(([own, other]) => own === other).length * 2 >= filled.length
}

/** Whether the row below some entries is one more. */
export function goesOn(entries: Cell[][], cells: Cell[] = []): boolean {
  const typed = cells.filter((cell) => isFilled(cell) && !cell.f).length
  return entries.length ? typed > 0 && entries.some((entry) => isLikeEntry(cells, entry)) : typed > 1
}

/** Whether a row of texts names each column of the new one. */
export const isHeaderOf = (cells: Cell[] = [], columns: number[]): boolean =>
  columns.length > 1 && columns.every((col) => isFilled(cells[col]) && typeof cells[col].v === 'string')

/** Models leave out columns that are empty or merged: then an amount would stand among the quantities. */
export function checkColumns({ name, rows }: SheetRows, { first, last }: List, entry: NewEntry): void {
  const { given, offset, columns } = entry
  const entries = rows
    .slice(first, last + 1)
    .filter((cells = []) => cells.some((cell) => isFilled(cell) && !cell.f) && !cells.some(isTotal))
  const header = rows.slice(0, first).findLast((cells) => cells?.filter(isFilled).length > 1) ?? entries[0]
  const isForm = !entries.length && (!header || isHeaderOf(header, columns))
  const isLeftOut = (cells: Cell[]) =>
    cells.findLastIndex((cell) => isFilled(cell) && !cell.f) >= given.length + offset
  const isWhole = isFilled(header?.[columns[0]]) && !entries.some(isLeftOut)
  const isWrong = (col: number) => {
    const cells = entries.flatMap((cells) => (isFilled(cells[col]) ? cells[col] : []))
    if (!cells.length) return !isFilled(header?.[col])
    const value = givenValue(given[col - offset])
    if (typeof value === 'number' && value < EARLIEST_DAY && cells.every(({ fmt }) => fmt === 'date'))
      return true
    if (typeof value === 'number' || isFormula(value))
      return !cells.some((cell) => cell.f || isNumberLike(cell))
    // "unknown" may stand among numbers, and "Total" below them, but no name where the entries are numbered.
    const isName = !isWrittenNumber(asText(value)) && !given.map(givenValue).some(isFormula)
    return isName && col === columns[0] && cells.every(isNumber)
  }
  // With a value for each column, one of them may be of another kind. A row that begins too far left has more of these.
  const isShifted = isWrong(columns[0]) && columns.slice(1).some(isWrong)
  if (isForm || !columns.some(isWrong) || (isWhole && !isShifted)) return
  const names = header.flatMap((cell, col) => (isFilled(cell) ? `${colName(col)} "${cellText(cell)}"` : []))
  refuse(
    `the new row does not fit the columns of ${name}: ${names.join(', ')}. Give a value for each from A on, and "" for an empty one.`,
  )
}

/**
 * The columns in which a new row may begin. A list may leave some free on its left, and another may lie beside it,
 * behind an empty column.
 */
export function startsOf({ rows }: SheetRows, given: unknown[]): number[] {
  const offsets = Array.from({ length: MAX_OFFSET }, (_, i) => i)
  const fits = (offset: number) =>
    rows.some((cells) => isAlike(cells, given, offset) && !cells.slice(0, offset).some(isFilled))
  const start = offsets.find(fits) ?? 0
  const filled = new Set(
    rows.flatMap((cells = []) => [...cells.keys()].filter((col) => isFilled(cells[col]))),
  )
  const beside = [...filled].filter(
    (col) =>
      col > start &&
      !filled.has(col - 1) &&
      rows.filter((cells) => isAlike(cells, given, col)).length >= FEWEST_ENTRIES,
  )
  return [start, ...beside.sort((a, b) => a - b)]
}
