import { colIndex, colName } from '../../../common/documents.ts'
import { readFormula, SHEET, sheetOf } from './formula-grammar.ts'
import { withMarks } from './later-functions.ts'

/** A text in a formula, or the quoted name of a sheet. */
const QUOTED = /("(?:[^"]|"")*"|'(?:[^']|'')*')/

const COLUMN = String.raw`\$?[A-Z]{1,3}`
const ROW = String.raw`\$?\d+`
/** A cell, whole columns or whole rows; not a function such as LOG10 and not a sheet such as Q1. */
const REFERENCE = new RegExp(
  String.raw`(?<![\p{L}\w.$\[])(?:${COLUMN}${ROW}|${COLUMN}:${COLUMN}|${ROW}:${ROW})(?![\p{L}\w.(!\]])`,
  'gu',
)

/** Changes what stands outside of quotes. */
const rewrite = (formula: string, change: (text: string) => string) =>
  formula
    .split(QUOTED)
    .map((piece, i) => (i % 2 ? piece : change(piece)))
    .join('')

/** The formula as it reads when it is copied so many rows down and columns across. */
export function moveFormula(formula: string, rows: number, columns: number): string {
  const move = (place: string) => {
    if (place.startsWith('$')) return place
    return /\d/.test(place) ? String(Number(place) + rows) : colName(colIndex(place) + columns)
  }
  return rewrite(formula, (text) =>
    text.replace(REFERENCE, (reference) => reference.replace(/\$?(?:[A-Z]+|\d+)/g, move)),
  )
}

const SHEETS = new RegExp(String.raw`"(?:[^"]|"")*"|#[A-Z/0]+[!?]|(?<![\p{L}\w.:])${SHEET}`, 'giu')

/** The formula with other names for its sheets. `nameOf` gives nothing for one that is not there. */
export const renameSheets = (formula: string, nameOf: (sheet: string) => string | undefined): string =>
  formula.replace(SHEETS, (all, ...found) => {
    const sheet = sheetOf(found.at(-1))
    if (!sheet) return all
    // The name of one sheet may hold a colon, until it is written into a file.
    const name = nameOf(sheet)
    const names = name === undefined ? sheet.split(':').map(nameOf) : [name]
    // Without quotes, a sheet "Q1" would be a cell.
    return names.includes(undefined) ? '#REF!' : `'${names.join(':').replaceAll("'", "''")}'!`
  })

/** Functions in which a formula gives names to values. A file must mark these names too. */
export const MAKES_NAMES = /(?<![\w.])(?:LET|LAMBDA)\(/i
const WORD = /(?<![\p{L}\w.$])[\p{L}_][\p{L}\w.]*(?![\p{L}\w.(])/gu

/** A formula as a file holds it. */
export function writtenFormula(
  formula: string,
  nameOf = (sheet: string): string | undefined => sheet,
): string {
  const made = MAKES_NAMES.test(formula) ? (readFormula(formula)?.names ?? []) : []
  return rewrite(renameSheets(formula.slice(1), nameOf), (text) =>
    withMarks(text).replace(WORD, (word) => (made.includes(word) ? `_xlpm.${word}` : word)),
  )
}
