/** What the functions of formulas make of values. */
import { dayNumber, dayText } from '../../../common/documents.ts'
import { exactSum } from '../../../common/exact-sum.ts'
import { DAY, HOUR, MINUTE } from '../../../common/time.ts'
import { callLibrary } from './library-functions.ts'
import { ISO_DAY, listOf, numbersWhere, placeIn, placesWhere, resultAt } from './lookups.ts'
import {
  compare,
  hasFailed,
  isTrue,
  numberOf,
  precise,
  single,
  type Term,
  textOf,
  unknown,
  type Value,
} from './values.ts'

const numbersIn = (terms: Term[]) =>
  terms.flatMap((term) =>
    Array.isArray(term) ? term.filter((one) => typeof one === 'number') : numberOf(term),
  )
const some = (numbers: number[]) => (numbers.length ? numbers : unknown())
const average = (numbers: number[]) => exactSum(numbers) / some(numbers).length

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
