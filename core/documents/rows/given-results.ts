import { knownResults } from '../formulas/known-results.ts'
import type { CellPlace } from '../patch/cells.ts'
import type { SheetRows } from './sheet-lists.ts'

/** A given number is rounded to its own decimals, or to fewer. */
const MAX_DECIMALS = 6

/** Whether what was given for a cell is what this formula gives there. */
export function isResultOf(formula: string, { name, rows, names }: SheetRows, { row, col }: CellPlace) {
  const given = rows[row][col].v
  const calculated = rows.with(row, rows[row].with(col, { v: 0, f: formula }))
  const result = knownResults([{ name, rows: calculated }], names)(name, row, col)
  if (typeof given !== 'number') return result === given
  const decimals = Math.min(MAX_DECIMALS, /\.(\d+)/.exec(String(given))?.[1].length ?? 0)
  return result !== undefined && Number(result).toFixed(decimals) === given.toFixed(decimals)
}
