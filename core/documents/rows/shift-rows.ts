/** What names cells once a sheet has one more row. */
import { withAreas } from '../formulas/areas.ts'

/** Rows count from 0. */
export interface NewRow {
  at: number
  /** Ranges that end right above it, or begin right below, belong to the same list: they hold the new row too. */
  joins?: 'above' | 'below'
}

/** The row whose look a new one takes. */
export const rowLike = ({ at, joins }: NewRow): number => (joins === 'below' ? at + 1 : at - 1)

interface Place {
  /** Whether cells without the name of a sheet are those of the sheet with the new row. */
  isOwn(sheet?: string): boolean
  /** The row of the formula, where it stands on that sheet. */
  row?: number
}

/** From 1. What goes down to the end of a sheet still ends there. */
export const LAST_ROW = 1_048_576

const CELLS = /^(\$?[A-Z]+\$?)(\d+)(?::(\$?[A-Z]+\$?)(\d+))?$/i
const WHOLE_ROWS = /^(\$?)(\d+):(\$?)(\d+)$/

/** The formula as it names the same cells, and in ranges the new one among them. */
export function shiftFormula(formula: string, newRow: NewRow, { isOwn, row }: Place): string {
  // Of a hundred thousand formulas most name only cells above.
  if (!formula.match(/\d+/g)?.some((number) => Number(number) >= newRow.at)) return formula
  return withAreas(formula, (reference, sheet) =>
    isOwn(sheet) ? shiftReference(reference, newRow, row) : reference,
  )
}

/**
 * A cell or a range. `row` is that of the formula in which it stands: a sum up to its own row goes on doing so, unless its
 * end is fixed, as in a share of the whole.
 */
export function shiftReference(reference: string, { at, joins }: NewRow, row?: number): string {
  const moved = (number: string) => Math.min(Number(number) + (Number(number) > at ? 1 : 0), LAST_ROW)
  const [, fromSign, fromRow, toSign, toRow] = WHOLE_ROWS.exec(reference) ?? []
  if (fromRow) return `${fromSign}${moved(fromRow)}:${toSign}${moved(toRow)}`
  const [, from, first, to, last] = CELLS.exec(reference) ?? []
  if (!from) return reference
  if (!to) return from + moved(first)
  // A1:D1 is a row of its own, B2:B2 a list that has but one entry yet.
  const isList = first !== last || from.replaceAll('$', '') === to.replaceAll('$', '')
  const isOwnRow = row === at - 1 && !to?.endsWith('$')
  const endsAbove = joins === 'above' && Number(last) === at && !isOwnRow
  const isLonger = endsAbove || (joins === 'below' && Number(first) === at + 1)
  if (!isList || !isLonger) return `${from}${moved(first)}:${to}${moved(last)}`
  return `${from}${first}:${to}${Number(last) + 1}`
}
