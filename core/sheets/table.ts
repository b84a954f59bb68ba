/** From rows of texts to a typed table. */
import type { CsvStyle } from '../../common/chats/structured.ts'
import { isNumberType, type SheetCell, type SheetColumn } from '../../common/sheets.ts'
import { countNoun, cutEnd, oneLine } from '../../common/text.ts'
import type { DecimalSign } from '../../common/written/numbers.ts'
import { type Fields, headerAt, textsIn, widthOf } from '../documents/header-row.ts'
import { type ColumnReading, type NumberStyle, readColumns } from './columns.ts'
import {
  columnNames,
  isBooking,
  isTotal,
  joinedHeader,
  type Line,
  labelOf,
  mayBeSum,
  readLikeData,
  saysTotal,
} from './layout.ts'
import { numericStats } from './statistics.ts'

/** Cells in the order of the columns. It may end early, as a ragged row of the file does: read it by `cellAt`. */
export type TableRow = SheetCell[]

export interface SheetTable {
  /** What is said of a column holds for every row of the file, also those that the cap has cut. */
  columns: SheetColumn[]
  rows: TableRow[]
  warnings: string[]
  /** The warnings that belong to every number from the file. */
  caveats: string[]
  truncated: boolean
  /** How the file writes its rows, and so how some of them are saved. */
  csvStyle?: CsvStyle
  /** Of a workbook: the sheet that this is, and all that it has. */
  sheet?: string
  sheets?: string[]
}

/** What is known of a column so far. */
interface Tally extends ColumnReading {
  name: string
  filled: number
  numbers: number[]
  sum: number
}

/** Rows that decide the types. */
const TYPE_SAMPLE = 1000
/** Rows that a total and the notes below it may take. */
const TAIL = 12
const WARNING_BUDGET = 20
const MAX_TITLE = 100

export const cellAt = (row: TableRow, column: number): SheetCell => row[column] ?? null

export const emptyTable = (warnings: string[]): SheetTable => ({
  columns: [],
  rows: [],
  warnings,
  caveats: warnings,
  truncated: false,
})

/** Takes the rows one by one, so that those beyond the cap need no memory. One without content is none. */
export class TableBuilder {
  /** The file's own sign for decimals, once it has been read. */
  decimal: DecimalSign
  #cap: number
  #style: NumberStyle
  /** The first rows wait here until the header and the types are known. */
  #first: Line[] | undefined = []
  /** The last rows wait, too: they may be a total with notes below it. */
  #tail: Line[] = []
  #lines = 0
  #columns: Tally[] = []
  #rows: TableRow[] = []
  #count = 0
  #last: Line | undefined
  #title = ''
  /** What is to be said of a first row that may be one of the data. */
  #header = ''
  #ragged: string[] = []
  #raggedCount = 0
  /** What the rows are called that seem to be totals in the middle. */
  #totals: string[] = []
  /** Others that may sum up those above. */
  #sums: Line[] = []
  /** The last row, if it may be the average of the others. */
  #average: Line[] = []

  constructor(style: NumberStyle, cap = Number.POSITIVE_INFINITY) {
    this.#style = style
    this.decimal = style.decimal
    this.#cap = cap
  }

  add(fields: Fields, number = this.#lines + 1, hasSum = false): void {
    this.#lines = number
    if (!fields.some((field) => field?.trim())) return
    if (this.#tail.push({ fields, number, hasSum }) > TAIL) this.#accept(this.#tail.shift()!)
  }

  /** `first` are the warnings of whoever read the rows. */
  finish(first: string[] = []): SheetTable {
    if (!this.#tail.length) return emptyTable([...first, 'The file has no rows.'])
    const left = this.#first ? this.#takeFew([...this.#first, ...this.#tail]) : this.#takeLast(this.#tail)
    const total = left[0] && this.#isTotal(left[0]) ? left[0] : undefined
    const notes = left.slice(total ? 1 : 0)

    const count = this.#count
    const truncated = count > this.#cap
    const shape = [this.#title, ...this.#ragged].filter(Boolean).slice(0, WARNING_BUDGET - first.length)
    if (this.#raggedCount > WARNING_BUDGET)
      shape.push(`... and ${this.#raggedCount - WARNING_BUDGET} more ragged rows.`)
    const counting: string[] = []
    if (this.#header) counting.push(this.#header)
    if (total) counting.push(`Row ${total.number} sums up the others and is not counted: ${lineText(total)}.`)
    const notCounted = total ? 'Nor is what stands below it' : 'Not counted is what stands below the table'
    if (notes.length) counting.push(`${notCounted}: ${notes.map(lineText).join(' / ')}.`)
    const { length: totals, 0: called } = this.#totals
    if (totals)
      counting.push(
        `Counted like the others, though called totals: ${countNoun(totals, 'row')} ("${called}").`,
      )
    for (const line of [...this.#sums, ...this.#average].slice(0, WARNING_BUDGET)) {
      const [row, below] =
        line === this.#last ? ['The last row', ''] : [`Row ${line.number}`, ', as is what stands below it']
      counting.push(`${row} may sum up the others: ${lineText(line)}. It is counted like them${below}.`)
    }
    if (truncated) counting.push(`Row cap reached: only the first ${this.#cap} rows were kept.`)

    const columns = this.#columns.map(({ name, type, unit, doubt, filled, numbers }) => ({
      name,
      type,
      ...(unit && { unit }),
      ...(doubt && { doubt }),
      missing: count - filled,
      count,
      ...(isNumberType(type) && { stats: numericStats(numbers) }),
    }))
    return {
      columns,
      rows: this.#rows,
      warnings: [...first, ...shape, ...counting],
      caveats: [...first, ...counting],
      truncated,
    }
  }

  #accept(line: Line): void {
    if (!this.#first) this.#take(line)
    else if (this.#first.push(line) > TYPE_SAMPLE) {
      this.#begin(this.#first)
      this.#first = undefined
    }
  }

  /** All rows of a short table, up to a total or the notes below it. Gives those. */
  #takeFew(lines: Line[]): Line[] {
    const at = headerOf(lines)
    const { length } = lines[at].fields
    for (let i = Math.max(1, lines.length - TAIL); i < lines.length; i++) {
      if (!mayEnd(lines, i, length)) continue
      // The total has no say in the types.
      this.#begin(lines.slice(0, i))
      if (i > at + 1 && areApart(lines, i, length)) return lines.slice(i)
      if (this.#count && this.#isTotal(lines[i])) return lines.slice(i)
    }
    this.#begin(lines)
    return []
  }

  /** The last rows of a long table, up to a total or the notes below it. Gives those. */
  #takeLast(lines: Line[]): Line[] {
    const { length } = this.#columns
    for (const [i, line] of lines.entries()) {
      if (mayEnd(lines, i, length) && this.#isTotal(line)) return lines.slice(i)
      if (areApart(lines, i, length)) return lines.slice(i)
      this.#take(line)
    }
    return []
  }

  /** Finds the header and the types, and takes the rows below. */
  #begin(lines: Line[]): void {
    const at = headerOf(lines)
    const [first, ...others] = lines.slice(at)
    const joined = joinedHeader([first, ...others].map(({ fields }) => fields))
    const header = joined ? { ...first, fields: joined } : first
    let rows = joined ? others.slice(1) : others
    this.#title = at
      ? `The table begins in row ${header.number}; above it stands: ${lines.slice(0, at).map(lineText).join(' / ')}.`
      : ''
    this.#readColumns(header.fields, rows)
    const heads = this.#columns.flatMap(({ type, read }, i) => {
      const name = header.fields[i]?.trim()
      return name && ['integer', 'float', 'date'].includes(type) ? { type, value: read(name) } : []
    })
    this.#header = readLikeData(heads.map(({ value }) => value))
      ? `The first row was taken for the names of the columns and is not counted: ${lineText(header)}.`
      : ''
    if (isBooking(heads)) {
      rows = [first, ...others]
      this.#readColumns(
        first.fields.map(() => ''),
        rows,
      )
      this.#header = 'The file has no names for its columns; the first row is counted like the others.'
    }
    this.#rows = []
    this.#ragged = []
    this.#totals = []
    this.#sums = []
    this.#count = this.#raggedCount = 0
    for (const row of rows) this.#take(row)
  }

  #readColumns(header: Fields, rows: Line[]): void {
    const names = columnNames(header)
    const texts = names.map((_, i) => rows.flatMap(({ fields }) => fields[i]?.trim() || []))
    const { readings, decimal } = readColumns(texts, this.#style)
    this.decimal = decimal
    this.#columns = names.map((name, i) => ({ ...readings[i], name, filled: 0, numbers: [], sum: 0 }))
  }

  #isTotal(line: Line): boolean {
    const { fields } = line
    const cells = this.#columns.map(({ read }, i) => {
      const text = fields[i]?.trim()
      return text ? read(text) : undefined
    })
    const numbers = cells.map((cell) => (typeof cell === 'number' ? cell : undefined))
    // The last group's sum is counted like those of the groups above it.
    const hasSum = line.hasSum && !this.#totals.length && !this.#sums.some(({ hasSum }) => hasSum)
    return isTotal(
      { ...line, hasSum },
      numbers,
      this.#columns.map(({ numbers }) => numbers),
    )
  }

  #take(line: Line): void {
    const { fields, number, hasSum } = line
    const columns = this.#columns
    this.#count++
    this.#last = line
    let [own, sums, averages] = [0, 0, 0]
    if (fields.length !== columns.length) this.#noteRagged(number, fields.length, columns.length)
    const row = new Array<SheetCell>(Math.min(fields.length, columns.length))
    for (let i = 0; i < row.length; i++) {
      const column = columns[i]
      const text = fields[i]?.trim()
      const cell = text ? column.read(text) : null
      if (text) column.filled++
      if (typeof cell === 'number') {
        const { numbers, sum } = column
        // One like the number above it says nothing.
        if (cell !== numbers[numbers.length - 1]) {
          own++
          if (mayBeSum(cell, numbers, sum)) sums++
          if (mayBeSum(cell, numbers, sum / numbers.length)) averages++
        }
        column.sum += cell
        numbers.push(cell)
      }
      row[i] = cell
    }
    if (saysTotal(fields)) this.#totals.push(cutEnd(labelOf(fields), MAX_TITLE))
    else if (hasSum || (own && own === sums)) this.#sums.push(line)
    this.#average = own && own === averages ? [line] : []
    if (this.#rows.length < this.#cap) this.#rows.push(row)
  }

  #noteRagged(number: number, fields: number, expected: number): void {
    if (++this.#raggedCount > WARNING_BUDGET) return
    const outcome = fields > expected ? 'extra fields ignored' : 'missing fields treated as empty'
    this.#ragged.push(`Row ${number} has ${fields} fields, expected ${expected}; ${outcome}.`)
  }
}

/** Whether a line may be a total: below it are notes, or what belongs to it, such as an average. Of a group another follows. */
const mayEnd = (lines: Line[], at: number, columns: number) => {
  const below = lines.slice(at + 1)
  return (
    areNotes(below, columns) ||
    (saysTotal(lines[at].fields) && !below.some(({ fields }) => saysTotal(fields)))
  )
}

const headerOf = (lines: Line[]) =>
  headerAt(
    lines.map(({ fields }) => fields),
    (row) => row > 0 && lines[row].number > lines[row - 1].number + 1,
  )

const areNotes = (lines: Line[], columns: number) =>
  lines.every(({ fields, hasSum }) => hasSum || textsIn(fields).length <= columns / 2)

/** Some banks write the old balance below their table, behind an empty line and in fewer fields. */
const areApart = (lines: Line[], at: number, columns: number) =>
  at > 0 &&
  lines[at].number > lines[at - 1].number + 1 &&
  lines.slice(at).every(({ fields }) => widthOf(fields) <= columns / 2)

const lineText = ({ fields }: Line) => cutEnd(oneLine(textsIn(fields).join(' ')), MAX_TITLE)
