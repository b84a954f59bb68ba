import type { DocumentSheet } from '../../../common/documents.ts'
import { CAPS } from '../model.ts'
import type { CellPlace } from '../patch/cells.ts'
import { type Area, areasIn, withoutTexts } from './areas.ts'

const SHOWS_DECIMALS = /\.0/

/** Tells whether a cell has decimals, or will have some once a cell changes that it is made of. */
export function fractionCells(sheets: DocumentSheet[]): (sheet: string, place: CellPlace) => boolean {
  /** Their rows by sheet and column */
  const found = new Map<string, Set<number>>()
  const rowsOf = (sheet: string, col: number) =>
    found.getOrInsertComputed(`${sheet.toLowerCase()} ${col}`, () => new Set())

  const hasSome = ({ sheet, from, to }: Area & { sheet: string }) => {
    const columns = Math.min(to.col, CAPS.cols) - from.col + 1
    return Array.from({ length: columns }, (_, i) => rowsOf(sheet, from.col + i)).some((rows) =>
      rows.values().some((row) => row >= from.row && row <= to.row),
    )
  }

  let formulas = sheets.flatMap(({ name, rows }) =>
    rows.flatMap((cells, row) =>
      cells.flatMap(({ v, f = '', numFmt = '' }, col) => {
        if (!f && (Number(v) % 1 || SHOWS_DECIMALS.test(numFmt))) rowsOf(name, col).add(row)
        const areas = [...areasIn(withoutTexts(f))].map((area) => ({ ...area, sheet: area.sheet ?? name }))
        return areas.length ? { rows: rowsOf(name, col), row, areas } : []
      }),
    ),
  )
  // A formula may stand before the ones that it reads.
  for (let before = -1; before !== formulas.length; ) {
    before = formulas.length
    formulas = formulas.filter(({ rows, row, areas }) => !areas.some(hasSome) || !rows.add(row))
  }
  return (sheet, { row, col }) => rowsOf(sheet, col).has(row)
}
