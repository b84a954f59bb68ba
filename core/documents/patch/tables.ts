/** Tables of a worksheet repeat in a part of their own what its cells say. */
import { type Cell, cellRef } from '../../../common/documents.ts'
import { refuse } from '../model.ts'
import type { WorkbookNames } from '../workbook-names.ts'
import { type CellPlace, holds } from './cells.ts'
import { attribute, elementOf, elementsIn, withAttribute } from './markup.ts'
import type { OfficePackage } from './package.ts'

/** Office programs call a file damaged whose table names a column otherwise than the cell above it. */
export function nameColumn(
  file: OfficePackage,
  { tables }: WorkbookNames,
  sheet: string,
  place: CellPlace,
  cell: Cell,
): void {
  const name = cellRef(place.row, place.col)
  for (const { part, sheet: own, range, cells } of tables.values()) {
    if (own !== sheet || !holds(range, place)) continue
    if (place.row > cells.to.row)
      refuse(`${name} stands in the totals of a table: change it in an Office program.`)
    if (place.row >= cells.from.row) continue

    const xml = file.xml(part)
    const columns = [...elementsIn(xml, elementOf(xml), 'tableColumn')]
    const names = columns.map((column) => attribute(xml, column, 'name') ?? '')
    const index = place.col - range.from.col
    const [old] = names.splice(index, 1)
    const text = cell.f ? '' : String(cell.v)
    if (!text || names.some((other) => other.toLowerCase() === text.toLowerCase()))
      refuse(`${name} is the heading of a table's column: it needs a text of its own.`)
    if (isNamedInFormulas(file, old))
      refuse(`formulas name the column "${old}" by its heading: change ${name} in an Office program.`)
    file.put(part, withAttribute(xml, columns[index], 'name', text.replace(/\r?\n/g, '_x000a_')))
    cell.v = text
  }
}

const isNamedInFormulas = ({ parts }: OfficePackage, column: string) =>
  [...parts].some(([name, part]) => /^xl\/.*\.xml$/.test(name) && part.includes(`[${column}]`))
