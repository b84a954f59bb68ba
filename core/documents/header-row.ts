import type { Cell } from '../../common/documents.ts'
import { isFilled } from './rows/sheet-lists.ts'

/** Of the cells of the fullest row, what a row must have that names the columns. */
const MOST = 0.6

/** The row that names the columns, from 0. A title or some facts may stand above it. */
export function headerRow(rows: Cell[][]): number {
  const counts = rows.map((cells) => cells.filter(isFilled).length)
  const least = counts.reduce((least, count) => Math.max(least, MOST * count), 2)
  const first = counts.findIndex((count) => count >= least)
  const isNames = first > 0 && rows[first].every(({ v, f }) => !f && typeof v === 'string')
  return isNames ? first : 0
}
