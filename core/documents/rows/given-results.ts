import type { Cell } from '../../../common/documents.ts'
import { Calculator } from '../formulas/calculator.ts'
import type { CellPlace } from '../patch/cells.ts'
import type { StoredCell } from '../workbook.ts'
import type { SheetRows } from './sheet-lists.ts'

/** A given number is rounded to its own decimals, or to fewer. */
const MAX_DECIMALS = 6

/** Whether what was given for a cell is what this formula gives there. */
export function isResultOf(formula: string, { name, rows, names }: SheetRows, { row, col }: CellPlace) {
  const given = rows[row][col].v
  const sheet = {
    sheets: [{ name, part: name }],
    hidesRows: false,
    readRows: (_: string, onRow: (cells: StoredCell[], row: number) => void) => {
      for (const [number, cells] of rows.entries()) {
        const stored = Array.from(cells ?? [], storedCell)
        if (number === row) stored[col] = storedCell({ v: 0, f: formula }, col)
        onRow(stored, number)
      }
    },
  }
  const calculator = new Calculator(sheet, () => names ?? { formulas: new Map(), tables: new Map() })
  const result = calculator.result(name, row, { column: col, type: 'number' })
  if (typeof given !== 'number') return result?.type === 'text' && result.value === given
  const decimals = Math.min(MAX_DECIMALS, /\.(\d+)/.exec(String(given))?.[1].length ?? 0)
  return !!result && Number(result.value).toFixed(decimals) === given.toFixed(decimals)
}

/** A result of 0 may be none yet. */
const storedCell = ({ v, f }: Cell = { v: '' }, column: number): StoredCell => ({
  column,
  type: typeof v === 'number' ? 'number' : typeof v === 'boolean' ? 'boolean' : 'text',
  value: typeof v === 'boolean' ? String(Number(v)) : String(v),
  formula: f,
  isPending: !!f && !v,
})
