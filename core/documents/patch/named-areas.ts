/** Which cells of a sheet a formula reads, also by the names of cells and of tables. */
import { areasIn, withoutTexts } from '../areas.ts'
import type { Workbook } from '../workbook.ts'
import { workbookNames } from '../workbook-names.ts'
import type { Parts } from '../zip.ts'
import type { Range } from './cells.ts'

/** `Stock[Qty]`, or `[Qty]` for the table around the formula. */
const TABLE_COLUMN = /([\p{L}_\\][\p{L}\w.\\]*)?\[([^\][#@]+)\]/gu
const NAME = /[\p{L}_\\][\p{L}\w.\\]*(?![\p{L}\w.\\(!'[])/gu
const MAX_DEPTH = 5

export function namedAreas(parts: Parts, workbook: Workbook, sheet: string) {
  const { formulas, tables } = workbookNames(parts, workbook)
  const own = [...tables].filter(([, table]) => table.sheet === sheet)

  function* areasOf(formula: string, depth = 0): Generator<Range> {
    const bare = withoutTexts(formula)
    for (const area of areasIn(bare))
      if ((area.sheet ?? sheet).toLowerCase() === sheet.toLowerCase()) yield area
    for (const [, name, column] of bare.matchAll(TABLE_COLUMN)) {
      for (const [other, { cells, columns }] of own) {
        const col = columns.indexOf(column.toLowerCase())
        if (col < 0 || (name && name.toLowerCase() !== other)) continue
        const place = cells.from.col + col
        yield { from: { ...cells.from, col: place }, to: { ...cells.to, col: place } }
      }
    }
    if (depth > MAX_DEPTH) return
    for (const [name] of bare.matchAll(NAME)) {
      const meaning = formulas.get(name.toLowerCase())
      if (meaning) yield* areasOf(meaning, depth + 1)
    }
  }
  return { areasOf: (formula: string) => [...areasOf(formula)], tables: own.map(([, { cells }]) => cells) }
}
