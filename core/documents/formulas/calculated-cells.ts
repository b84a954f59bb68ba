import type { DocumentSheet } from '../../../common/documents.ts'
import { CAPS } from '../model.ts'
import type { CellPlace } from '../patch/cells.ts'
import { areasIn, withoutTexts } from './areas.ts'
import { CELL } from './formula-grammar.ts'

/** Functions that pass over texts, with what they are given. */
const SUMMING = String.raw`\b(?:SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL|PRODUCT|AVERAGE|AVERAGEIFS?|COUNT|MIN|MAX|MEDIAN|LARGE|SMALL)\((?<given>[^()]*)`
const PLACE = String.raw`(?:(?:'[^']+'|[\p{L}\w.]+)!)?${CELL}`
const SIGN = '[-+*/^]'
/** What has to be numbers: what these functions are given, and cells beside a sign. */
const CALCULATED = new RegExp(String.raw`${SUMMING}|(?<=${SIGN}\s*)${PLACE}|${PLACE}(?=\s*${SIGN})`, 'giu')

/**
 * Tells whether a cell lies among those of its column that formulas calculate with: a number written as a text would be
 * missing there.
 */
export function calculatedCells(sheets: DocumentSheet[]): (sheet: string, place: CellPlace) => boolean {
  /** The first and the last row by sheet and column */
  const found = new Map<string, [first: number, last: number]>()
  const keyOf = (sheet: string, col: number) => `${sheet.toLowerCase()} ${col}`
  for (const { name, rows } of sheets)
    for (const f of rows.flat().flatMap((cell) => cell.f ?? []))
      for (const { 0: place, groups } of withoutTexts(f).matchAll(CALCULATED))
        for (const { sheet = name, from, to } of areasIn(groups?.given ?? place))
          for (let { col } = from; col <= Math.min(to.col, CAPS.cols); col++) {
            const [first, last] = found.get(keyOf(sheet, col)) ?? [from.row, to.row]
            found.set(keyOf(sheet, col), [Math.min(first, from.row), Math.max(last, to.row)])
          }
  return (sheet, { row, col }) => {
    const [first, last] = found.get(keyOf(sheet, col)) ?? [1, 0]
    return row >= first && row <= last
  }
}
