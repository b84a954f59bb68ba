/** From rows of texts to a typed table. */
import { type ColumnType, isNumberType, type SheetCell, type SheetColumn } from '../../common/sheets.ts'
import { CONVERTERS, inferType } from './cells.ts'
import { numericStats } from './statistics.ts'

/** Cells in the order of the columns. It may end early, as a ragged row of the file does: read it by `cellAt`. */
export type TableRow = SheetCell[]

export interface SheetTable {
  /** They describe every row of the file, also those that the cap has cut. */
  columns: SheetColumn[]
  rows: TableRow[]
  warnings: string[]
  truncated: boolean
}

/** A workbook's row has holes. */
type Fields = (string | undefined)[]

/** What is known of a column so far. */
interface Tally {
  name: string
  type: ColumnType
  filled: number
  numbers: number[]
}

/** Rows that decide the types. */
const TYPE_SAMPLE = 1000
const WARNING_BUDGET = 20
/** As many as a workbook can have. */
const MAX_COLUMNS = 16_384

export const cellAt = (row: TableRow, column: number): SheetCell => row[column] ?? null

export const emptyTable = (warnings: string[]): SheetTable => ({
  columns: [],
  rows: [],
  warnings,
  truncated: false,
})

/** Takes the rows one by one, the header first, so that those beyond the cap need no memory. */
export class TableBuilder {
  #cap: number
  #columns?: Tally[]
  /** The first rows wait here until the types are known. */
  #sample: Fields[] | undefined = []
  #rows: TableRow[] = []
  #count = 0
  #ragged = 0
  #raggedWarnings: string[] = []

  constructor(cap = Number.POSITIVE_INFINITY) {
    this.#cap = cap
  }

  add(fields: Fields): void {
    if (!this.#columns) {
      this.#columns = columnNames(fields).map((name) => ({ name, type: 'text', filled: 0, numbers: [] }))
      return
    }
    this.#count++
    if (fields.length !== this.#columns.length) this.#noteRagged(fields.length, this.#columns.length)
    if (!this.#sample) this.#take(fields, this.#columns)
    else if (this.#sample.push(fields) === TYPE_SAMPLE) this.#settleTypes(this.#columns)
  }

  /** `first` are the warnings of whoever read the rows. */
  finish(first: string[] = []): SheetTable {
    if (!this.#columns) return emptyTable([...first, 'The file has no rows.'])
    this.#settleTypes(this.#columns)

    const count = this.#count
    const truncated = count > this.#cap
    const warnings = [...first, ...this.#raggedWarnings].slice(0, WARNING_BUDGET)
    if (this.#ragged > WARNING_BUDGET)
      warnings.push(`... and ${this.#ragged - WARNING_BUDGET} more ragged rows.`)
    if (truncated) warnings.push(`Row cap reached: only the first ${this.#cap} rows were kept.`)

    const columns = this.#columns.map(({ name, type, filled, numbers }) => ({
      name,
      type,
      missing: count - filled,
      count,
      ...(isNumberType(type) && { stats: numericStats(numbers) }),
    }))
    return { columns, rows: this.#rows, warnings, truncated }
  }

  #noteRagged(fields: number, expected: number): void {
    if (++this.#ragged > WARNING_BUDGET) return
    const outcome = fields > expected ? 'extra fields ignored' : 'missing fields treated as empty'
    this.#raggedWarnings.push(
      `Row ${this.#count + 1} has ${fields} fields, expected ${expected}; ${outcome}.`,
    )
  }

  #settleTypes(columns: Tally[]): void {
    const sample = this.#sample
    if (!sample) return
    this.#sample = undefined
    for (const [i, column] of columns.entries()) column.type = inferType(sample.map((fields) => fields[i]))
    for (const fields of sample) this.#take(fields, columns)
  }

  #take(fields: Fields, columns: Tally[]): void {
    const row = new Array<SheetCell>(Math.min(fields.length, columns.length))
    for (let i = 0; i < row.length; i++) {
      const column = columns[i]
      const text = fields[i]?.trim()
      const cell = text ? CONVERTERS[column.type](text) : null
      if (text) column.filled++
      if (typeof cell === 'number') column.numbers.push(cell)
      row[i] = cell
    }
    if (this.#rows.length < this.#cap) this.#rows.push(row)
  }
}

/** Each one of its own, whatever the case. A second "Total" is "Total (3)", or the next number that is free. */
function columnNames(header: Fields): string[] {
  if (header.length > MAX_COLUMNS) throw new Error(`it has more than ${MAX_COLUMNS} columns`)
  const names = Array.from(header, (cell, i) => cell?.trim() || `Column ${i + 1}`)
  const taken = new Set(names.map((name) => name.toLowerCase()))
  const lastNumbers = new Map<string, number>()
  return names.map((name) => {
    const key = name.toLowerCase()
    let number = lastNumbers.get(key)
    if (number === undefined) {
      lastNumbers.set(key, 2)
      return name
    }
    do number++
    while (taken.has(`${key} (${number})`))
    lastNumbers.set(key, number)
    return `${name} (${number})`
  })
}
