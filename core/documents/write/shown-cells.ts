import { type Cell, colName, type DocumentSheet } from '../../../common/documents.ts'
import { areasOn } from '../formulas/areas.ts'
import { calculatedCells } from '../formulas/calculated-cells.ts'
import { asWorkbook, knownResults } from '../formulas/known-results.ts'
import { staleResults } from '../formulas/stale-results.ts'
import { givenFormat } from '../given-formats.ts'
import { partsOf } from '../rows/sheet-lists.ts'
import { isDateFormat } from '../shown-number.ts'

const COUNTING =
  /^=(?:(?:ROWS?|COLUMNS?|RANK(?:\.\w+)?|MATCH|LEN|INT|YEAR|MONTH|DAYS?|WEEKDAY|WEEKNUM|ISOWEEKNUM|DATEDIF|NETWORKDAYS|COUNT\w*)\(|ROUND(?:UP|DOWN)?\(.*, *0\)$)/i
/** "=B2*B4" */
const PRODUCT = /([A-Z]+)\$?\d+\s*[*/]\s*\$?\1\$?\d/i

const SHOWS_DECIMALS = /\.0/

/** A cell with what its look depends on. */
export interface ShownCell extends Omit<Cell, 'v'> {
  /** Of a formula the result, or nothing where that is unknown. */
  v?: Cell['v']
  /** It stands in a row that sums up those above. */
  isTotal: boolean
  /** Formulas calculate with it. */
  isCalculated: boolean
  /** It gives a count, a place, a part of a date or whatever is rounded to a whole number. */
  isCount: boolean
  /** It multiplies two cells of its column, such as the nights by their price. */
  isProduct: boolean
  /** It is made of a number with decimals, and so may have some. */
  isFraction: boolean
}

/** Gives the cells of a column of one of these sheets. */
export function cellsAsShown(sheets: DocumentSheet[]): (sheet: DocumentSheet, col: number) => ShownCell[] {
  const resultOf = knownResults(sheets)
  const isCalculated = calculatedCells(sheets)
  const fractions = fractionCells(sheets)
  const formats = new Set(sheets.flatMap(({ rows }) => rows.flat().map(({ numFmt = '' }) => numFmt)))
  // All days of a workbook are written alike.
  const day = [...formats].find((numFmt) => isDateFormat(numFmt) && givenFormat(numFmt)?.includes('yyyy'))
  const parts = new Map(sheets.map((sheet) => [sheet, partsOf({ ...sheet, areasOf: areasOn(sheet.name) })]))

  return (sheet, col) =>
    sheet.rows.map((cells, row) => {
      const { name } = sheet
      const cell = cells[col] ?? { v: '' }
      const { v, f = '', fmt, numFmt } = cell
      return {
        ...cell,
        ...(fmt === 'date' && !numFmt && { numFmt: day }),
        v: f ? v || resultOf(name, row, col) : v,
        isTotal: parts.get(sheet)?.[row] === 'total',
        isCount: COUNTING.test(f),
        isProduct: PRODUCT.exec(f)?.[1].toUpperCase() === colName(col),
        isCalculated: isCalculated(name, { row, col }),
        isFraction: fractions.has({ sheet: sheets.indexOf(sheet), row, col }),
      }
    })
}

/** The formulas that are made of numbers with decimals. */
function fractionCells(sheets: DocumentSheet[]) {
  const given = sheets.flatMap(({ rows }, sheet) =>
    rows.flatMap((cells, row) =>
      cells.flatMap(({ v, f, numFmt = '' }, col) =>
        !f && (Number(v) % 1 || SHOWS_DECIMALS.test(numFmt)) ? { sheet, row, col } : [],
      ),
    ),
  )
  return staleResults(asWorkbook(sheets), given)
}
