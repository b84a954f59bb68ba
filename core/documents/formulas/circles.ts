/** Formulas that read the cell in which they stand: every program shows 0 or an error there. */
import { type CellPlace, holds } from '../patch/cells.ts'
import type { SheetRows } from '../rows/sheet-lists.ts'

/** These ask where a cell stands or what is written in it, and not for its value. */
const PLACE_OF =
  /\b(?:ROWS?|COLUMNS?|CELL|SHEET|FORMULATEXT|ISFORMULA)\([^()]*\)|\b(?:INDEX|OFFSET)\([^(),]*/gi

export const readsItself = (formula: string, place: CellPlace, areasOf: SheetRows['areasOf']): boolean =>
  [...areasOf(formula.replace(PLACE_OF, '0'), place)].some((area) => holds(area, place))
