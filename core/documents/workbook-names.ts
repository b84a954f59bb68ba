/** What formulas name besides cells: cells or formulas with a name, and tables. */
import { type Range, rangeOf } from './patch/cells.ts'
import { mainPart, referencesOf } from './references.ts'
import type { Workbook } from './workbook.ts'
import { readXml } from './xml.ts'
import type { Parts } from './zip.ts'

interface Table {
  part: string
  sheet: string
  range: Range
  /** Without its header and its total. */
  cells: Range
  /** In lower case. */
  columns: string[]
}

/** By their names in lower case. */
export interface WorkbookNames {
  /** Formulas, without their "=". */
  formulas: Map<string, string>
  tables: Map<string, Table>
}

export const NO_NAMES: WorkbookNames = { formulas: new Map(), tables: new Map() }

export function workbookNames(parts: Parts, { sheets }: Workbook): WorkbookNames {
  const names: WorkbookNames = { formulas: new Map(), tables: new Map() }
  let name = ''
  let formula = ''
  readXml(parts.get(mainPart(parts, 'xl/workbook.xml')), {
    open: (element, attributes) => {
      if (element !== 'definedName') return
      name = (attributes.name ?? '').toLowerCase()
      formula = ''
    },
    text: (text, element) => {
      if (element === 'definedName') formula += text
    },
    close: (element) => {
      if (element !== 'definedName') return
      // Each sheet may have one of its own by that name: then it stands for all of them.
      const other = names.formulas.get(name)
      names.formulas.set(name, other ? `${other},${formula}` : formula)
    },
  })
  for (const { name: sheet, part } of sheets)
    for (const { type, target } of referencesOf(parts, part))
      if (type === 'table') readTable(parts, { part: target, sheet }, names.tables)
  return names
}

function readTable(
  parts: Parts,
  place: Pick<Table, 'part' | 'sheet'>,
  tables: WorkbookNames['tables'],
): void {
  let columns: string[] = []
  readXml(parts.get(place.part), {
    open: (element, { displayName = '', ref = '', headerRowCount = 1, totalsRowCount = 0, name = '' }) => {
      if (element === 'tableColumn') columns.push(name.toLowerCase())
      // What programs add to a table for themselves is called so, too.
      if (element !== 'table' || !ref) return
      columns = []
      const range = rangeOf(ref)
      const { from, to } = range
      const cells = {
        from: { ...from, row: from.row + Number(headerRowCount) },
        to: { ...to, row: to.row - Number(totalsRowCount) },
      }
      tables.set(displayName.toLowerCase(), { ...place, range, cells, columns })
    },
  })
}
