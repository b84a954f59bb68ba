/** Which formulas of a workbook are made of certain cells: once these change, they give another result. */
import { areasIn, withoutTexts } from '../formulas/areas.ts'
import type { Workbook } from '../workbook.ts'
import type { CellPlace, Range } from './cells.ts'

/** A cell, by the place of its sheet in the workbook. */
export interface SheetCell extends CellPlace {
  sheet: number
}

interface Formula extends SheetCell {
  text: string
}

/** What names in formulas stand for, in lower case: cells, or a formula that leads to some. */
export type Names = Map<string, string>

/** A formula that depends on its neighbour below is found one round later; a long chain of them is taken as a whole. */
const MAX_ROUNDS = 20

const NAME = /[\p{L}_\\][\p{L}\w.\\?]*(?![\p{L}\w.\\?(!'])/gu
/** Functions that may read any cell: which ones, only a calculation tells. */
const ANYWHERE = /\b(?:INDIRECT|OFFSET)\(/i

/** `[Costs]` without a name before it is a column of the table around the formula. `[1]` is another file. */
const isOfTableAround = (formula: string) => /\[(?!\d+\])/.test(formula.replace(NAMED_TABLE, ''))
const NAMED_TABLE = /[\p{L}\w.]+\[(?:[^\][]|\[[^\][]*\])*\]/gu
const WHOLE_SHEET: Range = {
  from: { row: 0, col: 0 },
  to: { row: Number.POSITIVE_INFINITY, col: Number.POSITIVE_INFINITY },
}

type Sheets = Pick<Workbook, 'hasResults' | 'readRows'> & { sheets: { name: string; part: string }[] }

/** `arrays` has, for each sheet, the ranges that one formula in their first cell fills. */
export function staleResults(
  workbook: Sheets,
  names: Names,
  changed: SheetCell[],
  arrays: Range[][],
): Places {
  const formulas = formulasOf(workbook)
  const results = new Places()
  const stale = new Places()
  for (const place of changed) stale.add(place)
  const addResult = ({ sheet, row, col }: SheetCell) => {
    const array = arrays[sheet].find(({ from }) => from.row === row && from.col === col)
    for (const cell of cellsOf(array ?? { from: { row, col }, to: { row, col } })) {
      results.add({ sheet, ...cell })
      stale.add({ sheet, ...cell })
    }
  }
  const sheetOf = new Map(workbook.sheets.map(({ name }, i) => [name.toLowerCase(), i]))

  const isStale = (text: string, sheet: number, depth = 0): boolean => {
    const bare = withoutTexts(text)
    if (!workbook.hasResults || ANYWHERE.test(bare)) return true
    for (const { sheet: of, ...area } of areasIn(bare)) {
      // Sheets from one to another, as in `Jan:Mar!B2`, may hold the place: better once too often.
      const place = of ? (of.includes(':') ? 'any' : sheetOf.get(of)) : sheet
      if (place !== undefined && stale.touches(place, area)) return true
    }
    if (isOfTableAround(bare) && stale.touches(sheet, WHOLE_SHEET)) return true
    if (!names.size || depth > 5) return false
    return (bare.match(NAME) ?? []).some((name) => {
      const meaning = names.get(name.toLowerCase())
      return meaning !== undefined && isStale(meaning, sheet, depth + 1)
    })
  }

  let left = formulas.filter((formula) => !stale.has(formula))
  for (let round = 1; left.length; round++) {
    const before = left.length
    left = left.filter((formula) => {
      if (round < MAX_ROUNDS && !isStale(formula.text, formula.sheet)) return true
      addResult(formula)
      return false
    })
    if (left.length === before) break
  }
  return results
}

function* cellsOf({ from, to }: Range): Generator<CellPlace> {
  for (let row = from.row; row <= to.row; row++)
    for (let col = from.col; col <= to.col; col++) yield { row, col }
}

function formulasOf(workbook: Sheets): Formula[] {
  const formulas: Formula[] = []
  for (const [sheet, { part }] of workbook.sheets.entries()) {
    workbook.readRows(part, (cells, row) => {
      for (const { column, formula } of cells)
        if (formula) formulas.push({ sheet, row, col: column, text: formula })
    })
  }
  return formulas
}

/** Cells of all sheets, by sheet and column. */
class Places {
  #rows = new Map<number, Map<number, Set<number>>>()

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
