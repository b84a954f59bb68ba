import { type Cell, cellText } from '../../../common/documents.ts'
import { clamp } from '../../../common/numbers.ts'
import { isDateFormat } from '../date-formats.ts'
import { GIVEN_FORMATS, givenFormat } from '../given-formats.ts'
import { lettersIn } from './letters.ts'
import { esc, INK, NAMESPACES } from './package.ts'

/** In the order of the numbers by which cells name them. */
const LOOKS: Record<string, Look> = {
  plain: {},
  header: { header: true },
  decimal: { code: '#,##0.00' },
  percent: { code: '0.00%' },
  date: { code: 'yyyy-mm-dd' },
  whole: { code: '#,##0' },
  wrapped: { wrapped: true },
  headerOfNumbers: { header: true, atEnd: true },
  headerDate: { code: 'yyyy-mm-dd', header: true, atEnd: true },
  // Without this format, some programs show 1 and 0.
  truth: { code: '"TRUE";"TRUE";"FALSE"' },
  number: { code: 'General' },
  title: { title: true },
  ...Object.fromEntries(GIVEN_FORMATS.map((code) => [code, { code }])),
}

interface Look {
  /** How numbers are written. */
  code?: string
  header?: boolean
  wrapped?: boolean
  /** The text stands on the side where numbers stand, clear of the filter's button. */
  atEnd?: boolean
  /** It stands above the table, and may run over the next columns. */
  title?: boolean
}

type Style = string

/** Keeps a number as far from the next column's text as this letter is wide. Some programs lose an indent there. */
const CLEAR = '_W'

/** Widths count characters. A longer text is broken into lines. */
const MAX_WIDTH = 60
const MIN_WIDTH = 9
/** Room for a filter's button, or for the separators and decimals of a number. */
const SPARE = 5
/** What a formula gives is not known here, and a number that does not fit reads "###": room for billions. */
const RESULT_WIDTH = 13
const DATE_WIDTH = 10
const CURRENCY_WIDTH = 4

/** A formula over one stretch of cells that makes whole numbers of whole numbers. */
const TOTAL = /^=(SUM|MIN|MAX|COUNTA?)\(([A-Z]+)\d+:\2\d+\)$/i
/** What gives a count, a place or a part of a date. */
const COUNTING = String.raw`(?:COUNT\w*|ROWS?|COLUMNS?|RANK(?:\.\w+)?|MATCH|LEN|INT|YEAR|MONTH|DAYS?|WEEKDAY|WEEKNUM|ISOWEEKNUM|DATEDIF|NETWORKDAYS)\([^()]*(?:\([^()]*\))?[^()]*\)`
const COUNT = new RegExp(`^=${COUNTING}(?:[-+](?:${COUNTING}|\\d+))*$`, 'i')

const STYLE_NUMBERS = new Map(Object.keys(LOOKS).map((style, number) => [style, number]))

const CODES = [...new Set(Object.values(LOOKS).flatMap(({ code }) => code ?? []))]
/** The lower numbers belong to formats that each program knows. */
const FIRST_CODE = 164

const cellFormat = ({ code, header, wrapped, atEnd, title }: Look) => {
  const format = code ? FIRST_CODE + CODES.indexOf(code) : 0
  const font = header ? 1 : title ? 2 : 0
  const frame = header ? 'fillId="2" borderId="1"' : 'fillId="0" borderId="0"'
  const applied = (font ? ' applyFont="1"' : '') + (header ? ' applyFill="1" applyBorder="1"' : '')
  const side = atEnd ? ' horizontal="right" indent="1"' : ''
  const alignment = `<alignment${side} vertical="top"${wrapped || header ? ' wrapText="1"' : ''}/>`
  return `<xf numFmtId="${format}" fontId="${font}" ${frame} xfId="0"${format ? ' applyNumberFormat="1"' : ''}${applied} applyAlignment="1">${alignment}</xf>`
}

const font = (size: number, bold = '') => `<font>${bold}<sz val="${size}"/><name val="Calibri"/></font>`

export const STYLE_SHEET = [
  `<styleSheet xmlns="${NAMESPACES.spreadsheet}"><numFmts count="${CODES.length}">`,
  ...CODES.map((code, i) => {
    const clear = code.includes(';') ? code : code + CLEAR
    return `<numFmt numFmtId="${FIRST_CODE + i}" formatCode="${esc(clear)}"/>`
  }),
  `</numFmts><fonts count="3">${font(11)}${font(11, '<b/>')}${font(14, '<b/>')}</fonts>`,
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
  /** Its rows hold things of different kinds. */
  isMixed: boolean
  header: Style
}

/** `cells` has those from the header down. A text above it may run over the next columns, a number may not. */
export function columnOf(cells: (Cell | undefined)[], above: (Cell | undefined)[]): Column {
  const needing = [...cells, ...above.filter((cell) => cell?.f || typeof cell?.v !== 'string')]
  const longest = Math.max(...needing.map((cell) => (cell ? widthOf(cell) : 0)))
  const filled = cells.slice(1).filter((cell): cell is Cell => !!cell && (!!cell.f || cell.v !== ''))
  const numbers = filled.filter(({ v, f }) => f || typeof v !== 'string')
  return {
    width: clamp(longest + SPARE, MIN_WIDTH, MAX_WIDTH + SPARE),
    numbers: numberStyle(numbers),
    isMixed: isMixed(numbers),
    // Below the prices of an invoice stand words such as "Net" and "Total".
    header: filled[0] && filled[0] === numbers[0] ? 'headerOfNumbers' : 'header',
  }
}

/** How many lines the cell takes. */
export function linesOf(cell: Cell): number {
  if (cell.f || typeof cell.v !== 'string') return 1
  return lineWidths(cell).reduce((sum, width) => sum + Math.max(1, Math.ceil(width / MAX_WIDTH)), 0)
}

/** `row` counts from the one that names the columns; a title stands alone in the first of those above it. */
export function styleNumber(cell: Cell, row: number, column: Column, isTitle: boolean): number {
  const header = isDate(cell) ? 'headerDate' : column.header
  return STYLE_NUMBERS.get(isTitle ? 'title' : row ? styleOf(cell, column) : header)!
}

function styleOf(cell: Cell, column: Column): Style {
  const { v, f, numFmt } = cell
  if (typeof v === 'boolean') return 'truth'
  const given = numFmt && givenFormat(numFmt)
  if (given) return given
  if (isDate(cell)) return 'date'
  if (numFmt?.includes('%')) return 'percent'
  if (numFmt) return /^[#,]*0$/.test(numFmt) ? (numFmt.includes(',') ? 'whole' : 'number') : 'decimal'
  if (column.isMixed && isCountOrYear(cell)) return 'number'
  if (f || typeof v === 'number') return column.numbers
  return linesOf(cell) > 1 ? 'wrapped' : 'plain'
}

const isDate = ({ fmt, numFmt }: Cell) => fmt === 'date' || (!!numFmt && isDateFormat(numFmt))

/** Years, counts and order numbers must not read "2,024.00". Whole numbers that are added up are amounts. */
function numberStyle(cells: Cell[]): Style {
  const typed = cells.filter(({ f }) => !f)
  const [money, ...others] = new Set(typed.map(moneyOf))
  if (money && !others.length) return money
  const isWhole = ({ v, f, numFmt }: Cell) =>
    !numFmt?.includes('.') && (f ? COUNT.test(f) || numFmt === '0' : Number.isInteger(v))
  if (cells.every(isWhole)) return 'number'
  const isAmount = (cell: Cell) => isWhole(cell) || isTotal(cell)
  return cells.every(isAmount) && !cells.every(({ f, numFmt }) => f && numFmt !== '0') ? 'whole' : 'decimal'
}

const moneyOf = (cell: Cell) => (isDate(cell) ? undefined : givenFormat(cell.numFmt ?? ''))

const isTotal = ({ f }: Cell) => !!f && TOTAL.test(f)

/** Each row is a thing of its own, as in "Loan 250000, Rate 3.5%, Years 30": no column of amounts. */
const isMixed = (cells: Cell[]) =>
  cells.some(({ numFmt }) => numFmt?.includes('%')) &&
  !cells.some(isTotal) &&
  cells.every(({ v, f, numFmt }) => f || numFmt || Number.isInteger(v))

const isCountOrYear = ({ v, f }: Cell) =>
  !f && typeof v === 'number' && Number.isInteger(v) && (Math.abs(v) <= 100 || (v >= 1900 && v <= 2100))

function widthOf(cell: Cell): number {
  if (isDate(cell)) return DATE_WIDTH
  if (cell.f) return RESULT_WIDTH
  if (typeof cell.v === 'number') {
    const separated = Math.ceil(Math.abs(cell.v).toFixed(0).length * (4 / 3))
    return separated + (moneyOf(cell) ? CURRENCY_WIDTH : 1)
  }
  return Math.max(...lineWidths(cell))
}

const lineWidths = (cell: Cell) => cellText(cell).split('\n').map(lettersIn)
