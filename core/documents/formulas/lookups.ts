/** Where a value stands in a list of cells, and which cells fit a condition. */
import { dayNumber } from '../../../common/documents.ts'
import { compare, type List, single, type Term, unknown, type Value } from './values.ts'
import { fitsWildcards, hasWildcards } from './wildcards.ts'

export const listOf = (term: Term): List => (Array.isArray(term) ? term : unknown())

/**
 * The place of a value in a list, or of the last one before it; below 0 without one. Whoever looks for the nearest in a list that
 * is in no order gets another result from each program.
 */
export function placeIn(list: Value[], wanted: Value, isNear: boolean): number {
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
export function resultAt(cells: List, row: number, column: number, width: number): Value {
  if (row < 0 || column < 0) return Number.NaN
  const at = row * width + Math.floor(column)
  return column < width && at < cells.length ? (cells[at] ?? 0) : unknown()
}

/** The places at which lists of cells all hold what is wanted: `[cells, wanted, cells, wanted …]`. */
export function placesWhere(conditions: Term[]): number[] {
  const tests = conditions.flatMap((cells, i) =>
    i % 2 ? [] : { cells: [cells].flat(), fits: criterion(single(conditions[i + 1] ?? null)) },
  )
  return [...tests[0].cells.keys()].filter((place) => tests.every(({ cells, fits }) => fits(cells[place])))
}

export function numbersWhere(numbers: Term, conditions: Term[]): number[] {
  const values = [numbers].flat()
  return placesWhere(conditions).flatMap((place) => (typeof values[place] === 'number' ? values[place] : []))
}

export const ISO_DAY = /^\d{4}-\d\d-\d\d$/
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
