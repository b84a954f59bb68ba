/** Which cells a formula reads. */
import { colIndex } from '../../../common/documents.ts'
import type { CellPlace, Range } from '../patch/cells.ts'
import { NO_NAMES } from '../workbook-names.ts'
import { CELL } from './formula-grammar.ts'
import { inCells } from './in-cells.ts'

/** A part of a sheet. Without a name it is the one that holds the formula; "jan:mar" are all from one to the other. */
interface Area extends Range {
  sheet?: string
}

const TEXTS = /"(?:[^"]|"")*"/g
const AREA = String.raw`(?:('(?:[^']|'')+'|[\p{L}\w.:]+)!)?(?<![\p{L}\w.])(${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\w(!])`
const REFERENCE = new RegExp(AREA, 'giu')
/** Texts, cells of another file, and the columns of tables, whose names may look like cells. */
const ASIDE = String.raw`"(?:[^"]|"")*"|(?:'[^']*\[[^']*'|\[[^\][]+\][\p{L}\w.]*)![$\w:]+|\[[^\][]*\]`
const REFERENCE_APART = new RegExp(`${ASIDE}|${AREA}`, 'giu')

export const withoutTexts = (formula: string): string => formula.replace(TEXTS, '""')

/** `formula` may be a piece of one, without texts. Names of sheets come in lower case. */
export function* areasIn(formula: string): Generator<Area> {
  for (const [, sheet, reference] of formula.matchAll(REFERENCE))
    yield { ...areaOf(reference), sheet: sheet && plainName(sheet) }
}

/** Those of one sheet that a formula of it reads, also by the names of cells and tables. */
export const areasOn =
  (sheet: string, names = NO_NAMES) =>
  (formula: string, place: CellPlace): Area[] =>
    [...areasIn(withoutTexts(inCells(formula, names, { sheet, ...place })))].filter(
      (area) => (area.sheet ?? sheet).toLowerCase() === sheet.toLowerCase(),
    )

/** The formula with what `change` gives for each of its areas. */
export const withAreas = (formula: string, change: (reference: string, sheet?: string) => string): string =>
  formula.replace(REFERENCE_APART, (all: string, sheet?: string, reference?: string) =>
    reference
      ? all.slice(0, all.length - reference.length) + change(reference, sheet && plainName(sheet))
      : all,
  )

const plainName = (name: string) => name.replace(/^'|'$/g, '').replaceAll("''", "'").toLowerCase()

function areaOf(reference: string): Range {
  const [from, to = from] = reference.toUpperCase().replaceAll('$', '').split(':')
  const row = (text: string, otherwise: number) => Number(/\d+/.exec(text)?.[0] ?? otherwise + 1) - 1
  const col = (text: string, otherwise: number) => (/^[A-Z]/.test(text) ? colIndex(text) : otherwise)
  return {
    from: { row: row(from, 0), col: col(from, 0) },
    to: { row: row(to, Number.POSITIVE_INFINITY), col: col(to, Number.POSITIVE_INFINITY) },
  }
}
