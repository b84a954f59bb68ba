/**
 * The results of formulas that no spreadsheet program has calculated yet, as in a workbook that was just made here. What programs
 * calculate differently stays unknown.
 */

import { parseRef } from '../model.ts'
import type { CellPlace, Range } from '../patch/cells.ts'
import type { StoredCell, Workbook } from '../workbook.ts'
import type { WorkbookNames } from '../workbook-names.ts'
import { CELL } from './formula-grammar.ts'
import { callFunction } from './functions.ts'
import { inCells } from './in-cells.ts'
import {
  combine,
  combineLists,
  LEVELS,
  type List,
  numberOf,
  single,
  type Term,
  Unknown,
  unknown,
  type Value,
} from './values.ts'

type Result = Pick<StoredCell, 'type' | 'value'>
type Cells = Map<number, Map<number, StoredCell>>

const COLUMN = String.raw`\$?[A-Z]{1,3}`
const TOKEN = new RegExp(
  [
    String.raw`\s*(?:(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:E[+-]?\d+)?)(?![\w.:!])`,
    '"(?<text>(?:[^"]|"")*)"',
    String.raw`(?:(?<sheet>'(?:[^']|'')+'|[\p{L}\w.]+)!)?(?:(?<from>${CELL})(?::(?<to>${CELL}))?|(?<columns>${COLUMN}:${COLUMN}))(?![\p{L}\w(.])`,
    String.raw`(?<call>[A-Z][A-Z\d.]*)\(`,
    String.raw`(?<word>TRUE|FALSE)\b`,
    '(?<sign><=|>=|<>|[-+*/^&=<>%(),]))',
  ].join('|'),
  'iuy',
)

/** Cells that all formulas of a workbook may read together: some seconds of work. */
const MAX_READS = 20_000_000
const MAX_DEPTH = 150
const SUBTOTAL = /\bSUBTOTAL\(/i
const ONLY_SUBTOTAL = /^=SUBTOTAL\([^()]*\)$/i

type Sheets = Pick<Workbook, 'hidesRows' | 'readRows'> & { sheets: { name: string; part: string }[] }

export class Calculator {
  #workbook: Sheets
  #names: WorkbookNames
  #sheets = new Map<string, Cells>()
  #results = new Map<StoredCell, Value>()
  #depth = 0
  /** A subtotal passes over the subtotals among its cells. */
  #isSubtotal = false
  #reads = 0
  #isTooDeep = false
  /** Columns that were worked out from their first cell on. */
  #begun = new Set<string>()

  constructor(workbook: Sheets, names: WorkbookNames) {
    this.#workbook = workbook
    this.#names = names
  }

  /** What the cell's formula gives; nothing where that is unknown. The row counts from 0. */
  result(sheet: string, row: number, cell: Pick<StoredCell, 'column' | 'type'>): Result | undefined {
    const result = this.#resultAt(sheet, row, cell)
    const column = [sheet, cell.column].join()
    if (result || !this.#isTooDeep || this.#begun.has(column)) return result
    // A balance goes on from line to line: from the first on, none of them is deep.
    this.#begun.add(column)
    for (const above of this.#cellsOf(sheet).keys()) if (above < row) this.#resultAt(sheet, above, cell)
    return this.#resultAt(sheet, row, cell)
  }

  #resultAt(
    sheet: string,
    row: number,
    { column, type }: Pick<StoredCell, 'column' | 'type'>,
  ): Result | undefined {
    this.#isTooDeep = false
    try {
      const value = this.#valueAt(sheet, row, column)
      if (typeof value === 'boolean') return { type: 'boolean', value: value ? '1' : '0' }
      if (typeof value !== 'number') return { type: 'text', value: value ?? '' }
      return { type: type === 'date' ? type : 'number', value: String(value) }
    } catch (error) {
      if (!(error instanceof Unknown)) throw error
    }
  }

  #cellsOf(name: string): Cells {
    const key = name.toLowerCase()
    let cells = this.#sheets.get(key)
    if (!cells) {
      const sheet = this.#workbook.sheets.find((one) => one.name.toLowerCase() === key) ?? unknown()
      const read: Cells = new Map()
      this.#workbook.readRows(sheet.part, (row, number) =>
        read.set(number, new Map(row.map((cell) => [cell.column, cell]))),
      )
      cells = read
      this.#sheets.set(key, cells)
    }
    return cells
  }

  #valueAt(sheet: string, row: number, column: number, cells = this.#cellsOf(sheet)): Value {
    const cell = cells.get(row)?.get(column)
    if (!cell || (this.#isSubtotal && SUBTOTAL.test(cell.formula ?? ''))) return null
    if (!cell.isPending) return storedValue(cell)
    const known = this.#results.get(cell)
    if (known !== undefined) return known
    // That of an empty cell is 0.
    const value = single(this.#calculate(cell.formula ?? '', sheet, { row, col: column })) ?? 0
    if (typeof value === 'number' && !Number.isFinite(value)) unknown()
    this.#results.set(cell, value)
    return value
  }

  #calculate(formula: string, sheet: string, place: CellPlace): Term {
    // A formula that needs its own result never ends.
    if (++this.#depth > MAX_DEPTH) {
      this.#depth--
      this.#isTooDeep = true
      unknown()
    }
    const isSubtotal = this.#isSubtotal
    this.#isSubtotal = ONLY_SUBTOTAL.test(formula)
    try {
      // Subtotals also pass over rows that a filter hides.
      const bare = inCells(formula, this.#names, { sheet, ...place })
      if (SUBTOTAL.test(bare) && (!this.#isSubtotal || this.#workbook.hidesRows)) unknown()
      return this.#evaluate(bare, sheet)
    } finally {
      this.#depth--
      this.#isSubtotal = isSubtotal
    }
  }

  #evaluate(formula: string, sheet: string): Term {
    const tokens = tokensOf(formula)
    let at = 0
    /** Within a SUMPRODUCT whole lists are calculated with, line by line. */
    let products = 0
    const join = (sign: string, left: Term, right: Term) =>
      products ? combineLists(sign, left, right) : combine(sign, single(left), single(right))
    const takes = (signs: string[]) => {
      const sign = tokens[at]?.sign
      if (sign && signs.includes(sign)) return tokens[at++].sign
    }
    const expression = (level = 0): Term => {
      if (level === LEVELS.length) return signed()
      let left = expression(level + 1)
      for (let sign = takes(LEVELS[level]); sign; sign = takes(LEVELS[level]))
        left = join(sign, left, expression(level + 1))
      return left
    }
    const signed = (): Term => {
      const sign = takes(['-', '+'])
      if (sign && products) return join(sign, 0, signed())
      if (sign) return sign === '-' ? -numberOf(signed()) : signed()
      let value = term()
      while (takes(['%'])) value = numberOf(value) / 100
      return value
    }
    const term = (): Term => {
      const token = tokens[at++] ?? unknown()
      if (token.number) return Number(token.number)
      if (token.text !== undefined) return token.text.replaceAll('""', '"')
      if (token.word) return token.word.toUpperCase() === 'TRUE'
      if (token.from || token.columns) return this.#reference(token, sheet)
      const terms: Term[] = []
      const isProduct = /^SUMPRODUCT$/i.test(token.call ?? '')
      if (isProduct) products++
      if (!token.call && token.sign !== '(') unknown()
      if (!takes([')'])) {
        do terms.push(expression())
        while (takes([',']))
        if (!takes([')'])) unknown()
      }
      if (isProduct) products--
      if (!token.call) return terms.length === 1 ? terms[0] : unknown()
      return callFunction(token.call, terms)
    }
    const value = expression()
    return at === tokens.length ? value : unknown()
  }

  #reference({ sheet, from = '', to = from, columns }: Token, own: string): Term {
    const name = sheet ? sheet.replace(/^'|'$/g, '').replaceAll("''", "'") : own
    const lastRow = columns ? (Array.from(this.#cellsOf(name).keys()).at(-1) ?? 0) + 1 : 0
    const ends = columns ? columns.split(':').map((column, i) => `${column}${i ? lastRow : 1}`) : [from, to]
    const [first, last] = ends.map(parseRef)
    return this.#valuesIn(name, { from: first, to: last })
  }

  #valuesIn(sheet: string, { from, to }: Range): List {
    this.#reads += (to.row - from.row + 1) * (to.col - from.col + 1)
    if (this.#reads > MAX_READS) unknown()
    const cells = this.#cellsOf(sheet)
    const values: List = []
    values.width = to.col - from.col + 1
    for (let row = from.row; row <= to.row; row++)
      for (let column = from.col; column <= to.col; column++)
        values.push(this.#valueAt(sheet, row, column, cells))
    return values
  }
}

type TokenPart = 'number' | 'text' | 'sheet' | 'from' | 'to' | 'columns' | 'call' | 'word' | 'sign'
type Token = Partial<Record<TokenPart, string>>

function tokensOf(formula: string): Token[] {
  const tokens: Token[] = []
  const text = formula.trimEnd()
  TOKEN.lastIndex = 1
  while (TOKEN.lastIndex < text.length) tokens.push(TOKEN.exec(text)?.groups ?? unknown())
  return tokens
}

function storedValue({ type, value, formula }: StoredCell): Value {
  if (type === 'boolean') return value === '1'
  // What a formula leaves blank is a text: nothing can be added to it.
  if (type === 'text') return value || (formula ? '' : null)
  return value ? Number(value) : null
}
