import { type Cell, cellText } from '../../../common/documents.ts'
import { clamp } from '../../../common/numbers.ts'
import { isDateFormat } from '../date-formats.ts'
import { lettersIn } from './letters.ts'
import { esc, INK, NAMESPACES } from './package.ts'

const FORMATS = { general: 0, whole: 3, decimal: 164, percent: 165, date: 166, truth: 167 }

/** In the order of the numbers by which cells name them. */
const LOOKS = {
  plain: { format: FORMATS.general },
  header: { format: FORMATS.general, header: true },
  decimal: { format: FORMATS.decimal },
  percent: { format: FORMATS.percent },
  date: { format: FORMATS.date },
  whole: { format: FORMATS.whole },
  wrapped: { format: FORMATS.general, wrapped: true },
  headerOfNumbers: { format: FORMATS.general, header: true, atEnd: true },
  headerDate: { format: FORMATS.date, header: true, atEnd: true },
  truth: { format: FORMATS.truth },
} satisfies Record<string, Look>

interface Look {
  format: number
  header?: boolean
  wrapped?: boolean
  /** The text stands on the side where numbers stand, clear of the filter's button. */
  atEnd?: boolean
}

type Style = keyof typeof LOOKS

/** Widths count characters. A longer text is broken into lines. */
const MAX_WIDTH = 60
const MIN_WIDTH = 9
/** Room for a filter's button, or for the separators and decimals of a number. */
const SPARE = 5
/** What a formula gives is not known here, and a number that does not fit reads "###": room for billions. */
const RESULT_WIDTH = 13
const DATE_WIDTH = 10

/** A formula over one stretch of cells that makes whole numbers of whole numbers. */
const TOTAL = /^=(SUM|MIN|MAX|COUNTA?)\(([A-Z]+)\d+:\2\d+\)$/i

const STYLE_NUMBERS = new Map(Object.keys(LOOKS).map((style, number) => [style, number]))

const cellFormat = ({ format, header, wrapped, atEnd }: Look) => {
  const own = header ? 'fontId="1" fillId="2" borderId="1"' : 'fontId="0" fillId="0" borderId="0"'
  const applied = header ? ' applyFont="1" applyFill="1" applyBorder="1"' : ''
  const side = atEnd ? ' horizontal="right" indent="1"' : ''
  const alignment = `<alignment${side} vertical="top"${wrapped || header ? ' wrapText="1"' : ''}/>`
  return `<xf numFmtId="${format}" ${own} xfId="0"${format ? ' applyNumberFormat="1"' : ''}${applied} applyAlignment="1">${alignment}</xf>`
}

export const STYLE_SHEET = [
  `<styleSheet xmlns="${NAMESPACES.spreadsheet}"><numFmts count="4">`,
  `<numFmt numFmtId="${FORMATS.decimal}" formatCode="#,##0.00"/>`,
  `<numFmt numFmtId="${FORMATS.percent}" formatCode="0.00%"/>`,
  `<numFmt numFmtId="${FORMATS.date}" formatCode="yyyy-mm-dd"/>`,
  // Without this format, some programs show 1 and 0.
  `<numFmt numFmtId="${FORMATS.truth}" formatCode="${esc('"TRUE";"TRUE";"FALSE"')}"/></numFmts>`,
  '<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts>',
  '<fills count="3"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill>',
  `<fill><patternFill patternType="solid"><fgColor rgb="FF${INK.tint}"/></patternFill></fill></fills>`,
  '<borders count="2"><border><left/><right/><top/><bottom/><diagonal/></border>',
  `<border><left/><right/><top/><bottom style="thin"><color rgb="FF${INK.accent}"/></bottom><diagonal/></border></borders>`,
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
  `<cellXfs count="${STYLE_NUMBERS.size}">${Object.values(LOOKS).map(cellFormat).join('')}</cellXfs>`,
  '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>',
].join('')

export interface Column {
  width: number
  /** How the column's numbers look unless they say otherwise. */
  numbers: Style
  header: Style
}

/** `cells` from the header down. */
export function columnOf(cells: (Cell | undefined)[]): Column {
  const longest = Math.max(...cells.map((cell) => (cell ? widthOf(cell) : 0)))
  const filled = cells.slice(1).filter((cell): cell is Cell => !!cell && (!!cell.f || cell.v !== ''))
  const numbers = filled.filter(({ v, f }) => f || typeof v !== 'string')
  return {
    width: clamp(longest + SPARE, MIN_WIDTH, MAX_WIDTH + SPARE),
    numbers: numberStyle(numbers),
    header: numbers.length > filled.length / 2 ? 'headerOfNumbers' : 'header',
  }
}

/** How many lines the cell takes. */
export function linesOf(cell: Cell): number {
  if (cell.f || typeof cell.v !== 'string') return 1
  return lineWidths(cell).reduce((sum, width) => sum + Math.max(1, Math.ceil(width / MAX_WIDTH)), 0)
}

export function styleNumber(cell: Cell, row: number, column: Column): number {
  return STYLE_NUMBERS.get(row === 0 ? (isDate(cell) ? 'headerDate' : column.header) : styleOf(cell, column))!
}

function styleOf(cell: Cell, column: Column): Style {
  const { v, f, numFmt } = cell
  if (typeof v === 'boolean') return 'truth'
  if (isDate(cell)) return 'date'
  if (numFmt?.includes('%')) return 'percent'
  if (numFmt) return /^[#,]*0$/.test(numFmt) ? (numFmt.includes(',') ? 'whole' : 'plain') : 'decimal'
  if (f || typeof v === 'number') return column.numbers
  return linesOf(cell) > 1 ? 'wrapped' : 'plain'
}

const isDate = ({ fmt, numFmt }: Cell) => fmt === 'date' || (!!numFmt && isDateFormat(numFmt))

/** Years, counts and order numbers must not read "2,024.00". Whole numbers that are added up are amounts. */
function numberStyle(cells: Cell[]): Style {
  const isWhole = ({ v, f, numFmt }: Cell) =>
    !numFmt?.includes('.') && (f ? TOTAL.test(f) : Number.isInteger(v))
  if (!cells.every(isWhole) || cells.every(({ f }) => f)) return 'decimal'
  return cells.some(({ f }) => f) ? 'whole' : 'plain'
}

function widthOf(cell: Cell): number {
  if (isDate(cell)) return DATE_WIDTH
  if (cell.f) return RESULT_WIDTH
  if (typeof cell.v === 'number') return Math.ceil(Math.abs(cell.v).toFixed(0).length * (4 / 3)) + 1
  return Math.max(...lineWidths(cell))
}

const lineWidths = (cell: Cell) => cellText(cell).split('\n').map(lettersIn)
