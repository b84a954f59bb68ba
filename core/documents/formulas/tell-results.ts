/** What an edit says of formulas besides those that it names: a sum may be another one now, and nobody has asked for that. */
import { cellRef } from '../../../common/documents.ts'
import type { SheetCell } from './stale-results.ts'

const MAX_NAMED = 4

interface Results {
  /** The formulas that read a cell which was emptied. */
  readers: SheetCell[]
  /** What one of them gave, and what it gives; nothing where that is unknown. */
  was(formula: SheetCell): string | undefined
  now(formula: SheetCell): string | undefined
  /** Those that were changed, or depend on a change, and have no result. */
  open: SheetCell[]
}

export function tellResults(sheets: { name: string }[], { readers, was, now, open }: Results): string {
  const nameOf = ({ sheet, row, col }: SheetCell) =>
    (sheets.length > 1 ? `${sheets[sheet].name}!` : '') + cellRef(row, col)
  const read: string[] = []
  for (const formula of readers) {
    const [old = '', result] = [was(formula), now(formula)]
    if (result !== undefined && result !== old) read.push(`${nameOf(formula)} ${old}->${result}`)
    if (read.length > MAX_NAMED) break
  }
  return [
    read.length
      ? `; what was emptied is read by ${named(read)}: see that this is right, or mend it with set_cell`
      : '',
    open.length
      ? `; ${named(open.map(nameOf))} cannot be calculated here: the result shows once an Office program has opened the file`
      : '',
  ].join('')
}

const named = (cells: string[]): string =>
  cells.slice(0, MAX_NAMED).join(', ') + (cells.length > MAX_NAMED ? ' and others' : '')
