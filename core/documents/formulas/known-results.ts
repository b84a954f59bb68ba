/** What the formulas of a workbook give that no program has calculated yet. */
import type { Cell } from '../../../common/documents.ts'
import type { StoredCell } from '../workbook.ts'
import { NO_NAMES } from '../workbook-names.ts'
import { Calculator } from './calculator.ts'

interface Sheet {
  name: string
  rows: Cell[][]
}

/** Gives a function that tells the value of a cell; nothing where it is unknown. */
export function knownResults(sheets: Sheet[], names = NO_NAMES) {
  const calculator = new Calculator(asWorkbook(sheets), names)
  return (sheet: string, row: number, column: number): Cell['v'] => {
    const { type, value } = calculator.result(sheet, row, { column, type: 'number' }) ?? {}
    if (type === 'boolean') return value === '1'
    return type === 'number' ? Number(value) : value
  }
}

/** These sheets, as those of a file are read. */
export const asWorkbook = (sheets: Sheet[]) => ({
  sheets: sheets.map(({ name }, i) => ({ name, part: String(i) })),
  hidesRows: false,
  hasResults: true,
  readRows(part: string, onRow: (cells: StoredCell[], row: number) => void) {
    for (const [row, cells] of sheets[Number(part)].rows.entries())
      onRow(Array.from(cells ?? [], storedCell), row)
  },
})

/** A result of 0 may be none yet. */
const storedCell = ({ v, f }: Cell = { v: '' }, column: number): StoredCell => ({
  column,
  type: typeof v === 'number' ? 'number' : typeof v === 'boolean' ? 'boolean' : 'text',
  value: typeof v === 'boolean' ? String(Number(v)) : String(v),
  formula: f,
  isPending: !!f && !v,
})
