/** What the signs and the functions of formulas make of values. */
import { dayNumber, dayText } from '../../../common/documents.ts'
import { exactSum } from '../../../common/exact-sum.ts'
import { DAY, HOUR, MINUTE } from '../../../common/time.ts'
import { callLibrary } from './library-functions.ts'
import { fitsWildcards, hasWildcards } from './wildcards.ts'

/** Null is an empty cell. */
export type Value = number | string | boolean | null
/** Cells, row by row. */
export type List = Value[] & { width?: number }
/** A list holds cells, be it one: functions that sum up pass over the texts in them. */
export type Term = Value | List

/** The signs between two values, from the loosest to the tightest. */
export const LEVELS = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']]

export class Unknown extends Error {}
export const unknown = (): never => {
  throw new Unknown()
}

const numbersIn = (terms: Term[]) =>
  terms.flatMap((term) =>
    Array.isArray(term) ? term.filter((one) => typeof one === 'number') : numberOf(term),
  )
const some = (numbers: number[]) => (numbers.length ? numbers : unknown())
const average = (numbers: number[]) => exactSum(numbers) / some(numbers).length

/** What follows is the rounding of the computer's arithmetic. */
const precise = (number: number) => Number(number.toPrecision(15))

/** A division by 0 gives no number, nor does what is calculated from it, until an IFERROR takes its place. */
const hasFailed = (term: Term) => Number.isNaN(term)

const FUNCTIONS: Record<string, (terms: Term[]) => Value> = {
  SUM: (terms) => exactSum(numbersIn(terms)),
  AVERAGE: (terms) => average(numbersIn(terms)),
  MIN: (terms) => numbersIn(terms).sort((a, b) => a - b)[0] ?? 0,
  MAX: (terms) => numbersIn(terms).sort((a, b) => b - a)[0] ?? 0,
  COUNT: (terms) => numbersIn(terms).length,
  COUNTA: (terms) => terms.flat().filter((value) => value !== null).length,
  PRODUCT: (terms) => numbersIn(terms).reduce((a, b) => a * b, 1),
  SUMPRODUCT: (lists) => exactSum(rowByRow(lists).map((numbers) => numbers.reduce((a, b) => a * b, 1))),
  ABS: ([term]) => Math.abs(numberOf(term)),
  ROUND: ([term, digits = 0]) => round(numberOf(term), numberOf(digits)),
  DATE: ([year, month, day]) =>
    Date.UTC(numberOf(year), numberOf(month) - 1, numberOf(day)) / DAY + dayNumber('1970-01-01'),
  YEAR: ([day]) => partOfDay(day, 0),
  MONTH: ([day]) => partOfDay(day, 1),
  DAY: ([day]) => partOfDay(day, 2),
  IF: ([test, yes = true, no = false]) => single(isTrue(test) ? yes : no),
  ISERROR: ([term]) => hasFailed(term),
  IFERROR: ([term, other = '']) => single(hasFailed(term) ? other : term),
  SUMIF: ([cells, wanted, numbers = cells]) => exactSum(numbersWhere(numbers, [cells, wanted])),
  SUMIFS: ([numbers, ...conditions]) => exactSum(numbersWhere(numbers, conditions)),
  AVERAGEIF: ([cells, wanted, numbers = cells]) => average(numbersWhere(numbers, [cells, wanted])),
  AVERAGEIFS: ([numbers, ...conditions]) => average(numbersWhere(numbers, conditions)),
  MAXIFS: ([numbers, ...conditions]) => FUNCTIONS.MAX([numbersWhere(numbers, conditions)]),
  MINIFS: ([numbers, ...conditions]) => FUNCTIONS.MIN([numbersWhere(numbers, conditions)]),
  COUNTIF: (conditions) => placesWhere(conditions).length,
  COUNTIFS: (conditions) => placesWhere(conditions).length,
  VLOOKUP: ([wanted, cells, column, isNear = true]) => {
    const { width = 0 } = listOf(cells)
    const first = listOf(cells).filter((_, i) => i % width === 0)
    const row = placeIn(first, single(wanted), isTrue(isNear))
    return resultAt(listOf(cells), row, numberOf(column) - 1, width)
  },
  HLOOKUP: ([wanted, cells, row, isNear = true]) => {
    const { width = 0 } = listOf(cells)
    const column = placeIn(listOf(cells).slice(0, width), single(wanted), isTrue(isNear))
    return resultAt(listOf(cells), column < 0 ? column : numberOf(row) - 1, column, width)
  },
  LOOKUP: ([wanted, cells, results = cells]) =>
    resultAt(listOf(results), placeIn(listOf(cells), single(wanted), true), 0, 1),
  XLOOKUP: ([wanted, cells, results, other, ...more]) => {
    const place = more.length ? unknown() : placeIn(listOf(cells), single(wanted), false)
    return place < 0 && other !== undefined ? single(other) : resultAt(listOf(results), place, 0, 1)
  },
  MATCH: ([wanted, cells, kind = 1]) => {
    const place = placeIn(
      listOf(cells),
      single(wanted),
      numberOf(kind) > 0 || (numberOf(kind) < 0 && unknown()),
    )
    return place < 0 ? Number.NaN : place + 1
  },
  SWITCH: ([wanted, ...others]) => {
    const at = others.findIndex(
      (one, i) => i % 2 === 0 && i + 1 < others.length && compare('=', single(wanted), single(one)),
    )
    return single(at < 0 ? (others.length % 2 ? others.at(-1)! : Number.NaN) : others[at + 1])
  },
  RANK: ([number, list, isRising = false]) => {
    const numbers = numbersIn([listOf(list)])
    const own = numberOf(number)
    const before = numbers.filter((other) => (isTrue(isRising) ? other < own : other > own))
    return numbers.includes(own) ? before.length + 1 : Number.NaN
  },
  'RANK.EQ': (terms) => FUNCTIONS.RANK(terms),
  MOD: ([number, by]) => {
    const [own, step] = [numberOf(number), numberOf(by)]
    return step ? precise(own - step * Math.floor(precise(own / step))) : Number.NaN
  },
  FLOOR: ([number, by = 1]) => {
    const [own, step] = [numberOf(number), numberOf(by)]
    return own * step < 0 ? unknown() : step && precise(step * Math.floor(precise(own / step)))
  },
  TIME: ([hour, minute, second]) =>
    ((numberOf(hour) * HOUR + numberOf(minute) * MINUTE + numberOf(second) * 1000) / DAY) % 1,
  DATEVALUE: ([term]) => (ISO_DAY.test(textOf(single(term))) ? dayNumber(textOf(single(term))) : unknown()),
  CHAR: ([term]) => (numberOf(term) < 128 ? String.fromCharCode(numberOf(term)) : unknown()),
  VALUE: ([term]) => numberOf(term),
  TEXT: ([term, format]) => formatted(numberOf(term), textOf(single(format))),
  TEXTJOIN: ([between, isWithoutEmpty, ...terms]) =>
    terms
      .flat()
      .filter((value) => textOf(value) || !isTrue(isWithoutEmpty))
      .map(textOf)
      .join(textOf(single(between))),
  PROPER: ([term]) =>
    textOf(single(term))
      .toLowerCase()
      .replace(/(?<!\p{L})\p{L}/gu, (letter) => letter.toUpperCase()),
  // LibreOffice writes them so.
  TRUE: () => true,
  FALSE: () => false,
  SUBTOTAL: ([kind, ...terms]) => callFunction(SUBTOTALS[numberOf(kind) % 100] ?? '', terms),
}

/** By their number in `SUBTOTAL`, to which 100 may be added. */
const SUBTOTALS = ['', 'AVERAGE', 'COUNT', 'COUNTA', 'MAX', 'MIN', 'PRODUCT', '', '', 'SUM']

const partOfDay = (day: Term, part: number) => Number((dayText(numberOf(day)) ?? unknown()).split('-')[part])

/** The numbers that stand side by side in lists of the same length; anything else counts as 0. */
function rowByRow(lists: Term[]): number[][] {
  const all = lists.map((list) => [list].flat())
  if (all.some(({ length }) => length !== all[0].length)) unknown()
  return all[0].map((_, row) => all.map((values) => (typeof values[row] === 'number' ? values[row] : 0)))
}

/** "1,234.50" or "12%". Days, times and currencies read otherwise in each country. */
function formatted(number: number, format: string): string {
  const [, decimals = '.', percent] = /^[#,]*0(\.0+)?(%)?$/.exec(format) ?? unknown()
  const rounded = round(number, decimals.length - 1 + (percent ? 2 : 0))
  return String(callLibrary('TEXT', [rounded, format]) ?? unknown())
}

/** The places at which lists of cells all hold what is wanted: `[cells, wanted, cells, wanted …]`. */
function placesWhere(conditions: Term[]): number[] {
  const tests = conditions.flatMap((cells, i) =>
    i % 2 ? [] : { cells: [cells].flat(), fits: criterion(single(conditions[i + 1] ?? null)) },
  )
  return [...tests[0].cells.keys()].filter((place) => tests.every(({ cells, fits }) => fits(cells[place])))
}

function numbersWhere(numbers: Term, conditions: Term[]): number[] {
  const values = [numbers].flat()
  return placesWhere(conditions).flatMap((place) => (typeof values[place] === 'number' ? values[place] : []))
}

const listOf = (term: Term): List => (Array.isArray(term) ? term : unknown())

/**
 * The place of a value in a list, or of the last one before it; below 0 without one. Whoever looks for the nearest in a list that
 * is in no order gets another result from each program.
 */
function placeIn(list: Value[], wanted: Value, isNear: boolean): number {
  if (wanted === null) return unknown()
  const isSame = (value: Value) => typeof value === typeof wanted
  if (!isNear && typeof wanted === 'string' && hasWildcards(wanted))
    return list.findIndex((value) => typeof value === 'string' && fitsWildcards(value, wanted))
  if (!isNear) return list.findIndex((value) => isSame(value) && compare('=', value, wanted))
  // The name of a column, read with its numbers, is none of them, nor are the empty cells below.
  const places = [...list.keys()].filter((place) => isSame(list[place]))
  const isInOrder = places.every((place, i) => !i || compare('<=', list[places[i - 1]], list[place]))
  return isInOrder ? (places.findLast((place) => compare('<=', list[place], wanted)) ?? -1) : unknown()
}

/** Of a list of cells that are `width` beside each other. What was not found has failed like a division by 0. */
function resultAt(cells: List, row: number, column: number, width: number): Value {
  if (row < 0 || column < 0) return Number.NaN
  const at = row * width + Math.floor(column)
  return column < width && at < cells.length ? (cells[at] ?? 0) : unknown()
}

const ISO_DAY = /^\d{4}-\d\d-\d\d$/
/** A day of another form, a time or a share, which all count as numbers. */
const NO_PLAIN_TEXT = /^[-+]?\d[^\p{L}]*$/u

/** "Food", "Rent*", 7, ">100" or "<2026-03-01". */
function criterion(wanted: Value): (value: Value | undefined) => boolean {
  // For some programs a ticked box is also a 1.
  if (typeof wanted === 'boolean') return (cell) => (typeof cell === 'number' ? unknown() : cell === wanted)
  const [, sign = '=', text] = /^(<=|>=|<>|[=<>])?(.*)$/s.exec(String(wanted ?? ''))!
  const number = ISO_DAY.test(text) ? dayNumber(text) : Number(text)
  const isText = Number.isNaN(number)
  const isPattern = isText && hasWildcards(text)
  if (isPattern && !['=', '<>'].includes(sign)) unknown()
  if (!text || (isText && NO_PLAIN_TEXT.test(text))) unknown()
  const value = isText ? text : number
  // The text "10115" counts as that number, too.
  const isEqual = (cell: Value) =>
    isPattern
      ? typeof cell === 'string' && fitsWildcards(cell, text)
      : typeof cell === typeof value
        ? compare('=', cell, value)
        : String(cell ?? '') === text
  if (sign === '=') return (cell = null) => isEqual(cell)
  if (sign === '<>') return (cell = null) => !isEqual(cell)
  return (cell = null) => typeof cell === typeof value && compare(sign, cell, value)
}

/** Away from zero at a half; 1.005 is meant, though the computer holds a little less. */
function round(number: number, digits: number): number {
  const size = Math.abs(number)
  return (
    Math.sign(number) *
    Number(`${Math.round(Number(`${Number(size.toPrecision(15))}e${digits}`))}e${-digits}`)
  )
}

/** `call` is the name of the function. */
export function callFunction(call: string, terms: Term[]): Value {
  const name = call.toUpperCase()
  if (!/^(?:IF|IFERROR|ISERROR)$/.test(name) && terms.some(hasFailed)) return Number.NaN
  return Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name](terms) : (callLibrary(name, terms) ?? unknown())
}

export function single(term: Term): Value {
  if (!Array.isArray(term)) return term
  return term.length === 1 ? term[0] : unknown()
}

/** A share that stands as a text still counts as one. */
const SHARE = /^\d+(?:\.\d+)?%$/

export function numberOf(term: Term): number {
  const value = single(term)
  if (typeof value === 'string' && SHARE.test(value)) return precise(Number.parseFloat(value) / 100)
  const number = value === '' ? Number.NaN : Number(value ?? 0)
  return Number.isNaN(number) ? unknown() : number
}

const isTrue = (term: Term) => numberOf(term) !== 0

const textOf = (value: Value) =>
  typeof value === 'boolean' ? String(value).toUpperCase() : String(value ?? '')

export function combine(sign: string, left: Value, right: Value): Value {
  if (hasFailed(left) || hasFailed(right)) return Number.NaN
  if (sign === '&') return textOf(left) + textOf(right)
  if (LEVELS[0].includes(sign)) return compare(sign, left, right)
  const [a, b] = [numberOf(left), numberOf(right)]
  if (sign === '+' || sign === '-') return exactSum([a, sign === '+' ? b : -b])
  if (sign === '*') return precise(a * b)
  return sign === '/' ? (b ? a / b : Number.NaN) : a ** b
}

/** The same with each value of lists that are equally long, or of one list. */
export function combineLists(sign: string, left: Term, right: Term): Term {
  const lists = [left, right].filter((term): term is List => Array.isArray(term) && term.length > 1)
  if (!lists.length) return combine(sign, single(left), single(right))
  if (lists.some(({ length }) => length !== lists[0].length)) return unknown()
  const valueAt = (term: Term, i: number) => (Array.isArray(term) && term.length > 1 ? term[i] : single(term))
  const values: List = lists[0].map((_, i) => combine(sign, valueAt(left, i), valueAt(right, i)))
  values.width = lists[0].width
  return values
}

/** Any number comes before any text. */
const KINDS = ['number', 'string', 'boolean']

function compare(sign: string, left: Value, right: Value): boolean {
  const blank = (other: Value) => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0)
  const [a, b] = [left ?? blank(right), right ?? blank(left)].map((value) =>
    typeof value === 'string' ? value.toLowerCase() : value,
  )
  const kinds = KINDS.indexOf(typeof a) - KINDS.indexOf(typeof b)
  const order = kinds || (a < b ? -1 : Number(a > b))
  return { '=': !order, '<>': !!order, '<': order < 0, '>': order > 0, '<=': order <= 0, '>=': order >= 0 }[
    sign
  ]!
}
