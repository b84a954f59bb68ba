/** Which cells of a sheet a formula reads, also by the names of cells and of tables. */
import { areasIn, withoutTexts } from '../formulas/areas.ts'
import type { Workbook } from '../workbook.ts'
import { workbookNames } from '../workbook-names.ts'
import type { Parts } from '../zip.ts'
import { type CellPlace, holds, type Range } from './cells.ts'

/** `Stock[Qty]`, its total `Stock[[#Totals],[Qty]]`, or `[Qty]` for the table around the formula. */
const TABLE_COLUMN =
  /(?<name>[\p{L}_\\][\p{L}\w.\\]*)?\[(?:\[#(?<part>[^\]]+)\],\[(?<inner>[^\][]+)\]\]|(?<column>[^\][#@]+)\])/gu
const NAME = /[\p{L}_\\][\p{L}\w.\\]*(?![\p{L}\w.\\(!'[])/gu
const MAX_DEPTH = 5

export function namedAreas(parts: Parts, workbook: Workbook, sheet: string) {
  const names = workbookNames(parts, workbook)
  const { formulas, tables } = names
  const own = [...tables].filter(([, table]) => table.sheet === sheet)

  function* areasOf(formula: string, place: CellPlace, depth = 0): Generator<Range> {
    const bare = withoutTexts(formula)
    for (const area of areasIn(bare))
      if ((area.sheet ?? sheet).toLowerCase() === sheet.toLowerCase()) yield area
    for (const { groups = {} } of bare.matchAll(TABLE_COLUMN)) {
      const { name, part, inner = '', column = inner } = groups
      const table = own.find(([other, { range }]) =>
        name ? name.toLowerCase() === other : holds(range, place),
      )?.[1]
      const index = table?.columns.indexOf(column.toLowerCase()) ?? -1
      if (!table || index < 0 || /^(?:this row|headers)$/i.test(part ?? '')) continue
      const col = table.cells.from.col + index
      const { row } = /^totals$/i.test(part ?? '') ? table.range.to : table.cells.from
      yield { from: { row, col }, to: { row: part ? row : table.cells.to.row, col } }
    }
    if (depth > MAX_DEPTH) return
    for (const [name] of bare.matchAll(NAME)) {
      const meaning = formulas.get(name.toLowerCase())
      if (meaning) yield* areasOf(meaning, place, depth + 1)
    }
  }
  return {
    names,
    areasOf: (formula: string, place: CellPlace) => [...areasOf(formula, place)],
    tables: own.map(([, { cells }]) => cells),
  }
}
