import type { Cell } from '../../common/documents.ts'
import { isFilled } from './rows/sheet-lists.ts'

/** Of the cells of the fullest row, what a row must have that names the columns. */
const MOST = 0.6

/** The row that names the columns, from 0: the first full one of texts, if those above it, such as a title, have less. */
export function headerRow(rows: Cell[][]): number {
  const counts = rows.map((cells) => cells.filter(isFilled).length)
  const least = counts.reduce((least, count) => Math.max(least, MOST * count), 2)
  let most = 0
  for (const [row, cells] of rows.entries()) {
    const isNames = cells.every(({ v, f }) => !f && typeof v === 'string')
    if (counts[row] >= least && counts[row] > most && isNames) return row
    most = Math.max(most, counts[row])
  }
  return 0
}
