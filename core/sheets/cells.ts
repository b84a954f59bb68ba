/** From the text of a cell to its value. */
import type { ColumnType, SheetCell } from '../../common/sheets.ts'

export const DECIMAL = /^-?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i
const WHOLE = /^-?\d+$/
const ISO_DATE = /^\d{4}-\d\d-\d\d([T ]\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:?\d\d)?)?$/

/** As a number an id of twenty digits would lose its last ones, and equal its neighbours. */
const losesDigits = (text: string) => WHOLE.test(text) && !Number.isSafeInteger(Number(text))

/** The first that every cell fits is a column's type. */
const TYPES: [ColumnType, (text: string) => boolean][] = [
  ['boolean', (text) => /^(true|false|yes|no)$/i.test(text)],
  ['integer', (text) => WHOLE.test(text) && !losesDigits(text)],
  ['float', (text) => DECIMAL.test(text) && !losesDigits(text)],
  ['date', (text) => ISO_DATE.test(text)],
]

export function inferType(cells: (string | undefined)[]): ColumnType {
  const texts = cells.map((cell) => cell?.trim() ?? '').filter(Boolean)
  return (texts.length && TYPES.find(([, fits]) => texts.every(fits))?.[0]) || 'text'
}

/** Each takes a trimmed text that is not empty. Beyond the rows that decided the type it may be anything. */
export const CONVERTERS: Record<ColumnType, (text: string) => SheetCell> = {
  boolean: (text) => /^(true|yes)$/i.test(text),
  integer: toNumber,
  float: toNumber,
  date: toTimeStamp,
  text: (text) => text,
}

function toNumber(text: string): number | null {
  const number = Number(text)
  return Number.isFinite(number) ? number : null
}

/** A day alone is midnight in UTC, a time without a zone is local. What is no date stays as it is. */
function toTimeStamp(text: string): string {
  const time = ISO_DATE.test(text) ? Date.parse(text.replace(' ', 'T')) : Number.NaN
  return Number.isNaN(time) ? text : new Date(time).toISOString()
}
