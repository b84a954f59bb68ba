/** The values that formulas calculate with, and what the signs between them make of these. */
import { exactSum } from '../../../common/exact-sum.ts'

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

/** What follows is the rounding of the computer's arithmetic. */
export const precise = (number: number) => Number(number.toPrecision(15))

/** A division by 0 gives no number, nor does what is calculated from it, until an IFERROR takes its place. */
export const hasFailed = (term: Term) => Number.isNaN(term)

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

export const isTrue = (term: Term) => numberOf(term) !== 0

export const textOf = (value: Value) =>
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

export function compare(sign: string, left: Value, right: Value): boolean {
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
