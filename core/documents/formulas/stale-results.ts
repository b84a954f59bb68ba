/** Which formulas of a workbook are made of certain cells: once these change, they give another result. */

import type { CellPlace, Range } from '../patch/cells.ts'
import type { Workbook } from '../workbook.ts'
import { NO_NAMES, type WorkbookNames } from '../workbook-names.ts'
import { areasIn, withoutTexts } from './areas.ts'
import { inCells } from './in-cells.ts'

/** A cell, by the place of its sheet in the workbook. */
export interface SheetCell extends CellPlace {
  sheet: number
}

interface Formula extends SheetCell {
  /** With cells in place of all names, and without texts. */
  text: string
}

/** A formula that depends on its neighbour below is found one round later; a long chain of them is taken as a whole. */
const MAX_ROUNDS = 20

/** Functions that may read any cell, and parts of tables that no cells are known for. `[1]` is another file. */
const ANYWHERE = /\b(?:INDIRECT|OFFSET)\(|\[(?!\d+\])/i

type Sheets = Pick<Workbook, 'hasResults' | 'readRows'> & { sheets: { name: string; part: string }[] }

/** `arrays` has, for each sheet, the ranges that one formula in their first cell fills. */
export function staleResults(
  workbook: Sheets,
  changed: SheetCell[],
  { names = NO_NAMES, arrays = [] }: { names?: WorkbookNames; arrays?: Range[][] } = {},
): Places {
  const formulas = formulasOf(workbook, names)
  const results = new Places()
  const stale = new Places(changed)
  const addResult = ({ sheet, row, col }: SheetCell) => {
    const array = arrays[sheet]?.find(({ from }) => from.row === row && from.col === col)
    for (const cell of cellsOf(array ?? { from: { row, col }, to: { row, col } })) {
      results.add({ sheet, ...cell })
      stale.add({ sheet, ...cell })
    }
  }
  const reads = readingOf(workbook)
  const isStale = (formula: Formula): boolean =>
    !workbook.hasResults || ANYWHERE.test(formula.text) || reads(formula, stale)

  let left = formulas.filter((formula) => !stale.has(formula))
  for (let round = 1; left.length; round++) {
    const before = left.length
    left = left.filter((formula) => {
      if (round < MAX_ROUNDS && !isStale(formula)) return true
      addResult(formula)
      return false
    })
    if (left.length === before) break
  }
  return results
}

/** The formulas that name one of these cells, be it within a range. */
export function readersOf(workbook: Sheets, cells: SheetCell[], names = NO_NAMES): SheetCell[] {
  const places = new Places(cells)
  const reads = readingOf(workbook)
  return cells.length ? formulasOf(workbook, names).filter((formula) => reads(formula, places)) : []
}

function readingOf({ sheets }: Sheets) {
  const sheetOf = new Map(sheets.map(({ name }, i) => [name.toLowerCase(), i]))
  return ({ text, sheet: own }: Formula, places: Places): boolean =>
    areasIn(text).some(({ sheet, ...area }) => {
      // Sheets from one to another, as in `Jan:Mar!B2`, may hold the place: better once too often.
      const place = sheet ? (sheet.includes(':') ? 'any' : sheetOf.get(sheet)) : own
      return place !== undefined && places.touches(place, area)
    })
}

function* cellsOf({ from, to }: Range): Generator<CellPlace> {
  for (let row = from.row; row <= to.row; row++)
    for (let col = from.col; col <= to.col; col++) yield { row, col }
}

function formulasOf(workbook: Sheets, names: WorkbookNames): Formula[] {
  const formulas: Formula[] = []
  for (const [sheet, { part, name }] of workbook.sheets.entries()) {
    workbook.readRows(part, (cells, row) => {
      for (const { column: col, formula } of cells) {
        const text = formula && withoutTexts(inCells(formula, names, { sheet: name, row, col }))
        if (text) formulas.push({ sheet, row, col, text })
      }
    })
  }
  return formulas
}

/** Cells of all sheets, by sheet and column. */
export class Places {
  #rows = new Map<number, Map<number, Set<number>>>()

  constructor(cells: SheetCell[] = []) {
    for (const cell of cells) this.add(cell)
  }

  add({ sheet, row, col }: SheetCell): void {
    const columns = this.#rows.get(sheet) ?? new Map<number, Set<number>>()
    this.#rows.set(sheet, columns.set(col, (columns.get(col) ?? new Set()).add(row)))
  }

  has({ sheet, row, col }: SheetCell): boolean {
    return !!this.#rows.get(sheet)?.get(col)?.has(row)
  }

  sheets(): number[] {
    return [...this.#rows.keys()]
  }

  touches(sheet: number | 'any', { from, to }: Range): boolean {
    const sheets = sheet === 'any' ? this.sheets() : [sheet]
    return sheets.some((one) => {
      for (const [col, rows] of this.#rows.get(one) ?? []) {
        if (col < from.col || col > to.col) continue
        if (from.row === to.row) {
          if (rows.has(from.row)) return true
        } else for (const row of rows) if (row >= from.row && row <= to.row) return true
      }
      return false
    })
  }
}
