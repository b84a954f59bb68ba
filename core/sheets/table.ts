/** From rows of texts to a typed table. */
import type { CsvStyle } from '../../common/chats/structured.ts'
import { isNumberType, type SheetCell, type SheetColumn } from '../../common/sheets.ts'
import { countNoun, cutEnd, oneLine } from '../../common/text.ts'
import type { DecimalSign } from '../../common/written/numbers.ts'
import { type Fields, headerAt, textsIn } from '../documents/header-row.ts'
import {
  countNumber,
  type Line,
  labelOf,
  mayBeSum,
  NONE,
  type Part,
  type Row,
  saysTotal,
  TableParts,
  type Tally,
} from '../documents/rows/table-parts.ts'
import { type ColumnReading, type NumberStyle, readColumns } from './columns.ts'
import { columnNames, isBooking, joinedHeader, readLikeData } from './layout.ts'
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
  /** The rows in which other tables begin. */
  below?: number[]
  /** How the file writes its rows, and so how some of them are saved. */
  csvStyle?: CsvStyle
  /** Of a workbook: the sheet that this is, and all that it has. */
  sheet?: string
  sheets?: string[]
}

/** What is known of a column so far. */
interface Column extends ColumnReading, Tally {
  name: string
  filled: number
  numbers: number[]
}

interface ReadRow extends Row {
  cells: TableRow
}

/** Rows that decide the types. */
const TYPE_SAMPLE = 1000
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

/** What stands below the names of the columns. */
const nothing = () => ({
  rows: [] as TableRow[],
  /** Also of the rows beyond the cap. */
  count: 0,
  last: undefined as ReadRow | undefined,
  ragged: [] as string[],
  raggedCount: 0,
  totals: [] as Line[],
  aside: [] as Line[],
  headings: [] as Line[],
  /** The names of other tables. */
  below: [] as Line[],
  /** What entries are called that seem to be totals, but sum up nothing. */
  called: [] as string[],
  /** Others that may sum up those above. */
  sums: [] as Line[],
  /** The last entry, if it may be the average of the others, or is a number alone such as a sum that is out of date. */
  odd: [] as Line[],
})

/** Takes the rows one by one, so that those beyond the cap need no memory. One without content is none. */
export class TableBuilder {
  /** The file's own sign for decimals, once it has been read. */
  decimal: DecimalSign
  #cap: number
  #style: NumberStyle
  #isNamed: boolean
  /** The first rows wait here until the header and the types are known. */
  #first: Line[] | undefined = []
  #lines = 0
  #parts: TableParts<ReadRow> | undefined
  #columns: Column[] = []
  #title = ''
  /** What is to be said of a first row that may be one of the data. */
  #header = ''
  #found = nothing()

  /** `isNamed` says that the first row names the columns. */
  constructor(style: NumberStyle, { cap = Number.POSITIVE_INFINITY, isNamed = false }) {
    this.#style = style
    this.decimal = style.decimal
    this.#cap = cap
    this.#isNamed = isNamed
  }

  add(fields: Fields, number = this.#lines + 1, sumsFrom?: number): void {
    this.#lines = number
    if (!fields.some((field) => field?.trim())) return
    const line = { fields, number, sumsFrom }
    if (!this.#first) this.#read(line)
    else if (this.#first.push(line) > TYPE_SAMPLE) {
      this.#begin(this.#first)
      this.#first = undefined
    }
  }

  /** `first` are the warnings of whoever read the rows. */
  finish(first: string[] = []): SheetTable {
    if (!this.#lines || this.#first?.length === 0) return emptyTable([...first, 'The file has no rows.'])
    if (this.#first) this.#begin(this.#first)
    this.#parts?.end()
    const { totals, aside, headings, below } = this.#found
    const others = new Set([...totals, ...aside, ...headings].map(({ number }) => number))
    if (this.#first && (others.size || below.length)) {
      // These have no say in the types.
      this.#begin(this.#first, ({ number }) => !others.has(number) && !(number >= below[0]?.number))
      this.#parts?.end()
    }

    const { count, rows, ragged, raggedCount } = this.#found
    const truncated = count > this.#cap
    const shape = [this.#title, ...ragged].filter(Boolean).slice(0, WARNING_BUDGET - first.length)
    if (raggedCount > WARNING_BUDGET) shape.push(`... and ${raggedCount - WARNING_BUDGET} more ragged rows.`)
    const counting = [this.#header, ...this.#notCounted(), ...this.#doubtful()].filter(Boolean)
    if (truncated) counting.push(`Row cap reached: only the first ${this.#cap} rows were kept.`)

    const [names] = this.#columns
    names.doubt ??= doubtOnGaps(rows.map(([name]) => name))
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
      rows,
      warnings: [...first, ...shape, ...counting],
      caveats: [...first, ...counting],
      truncated,
      ...(below.length && { below: below.slice(0, WARNING_BUDGET).map(({ number }) => number) }),
    }
  }

  #notCounted(): string[] {
    const { totals, aside, below: tables } = this.#found
    const [total, another] = totals
    const below = total ? 'Nor is what stands below it' : 'Not counted is what stands below the table'
    return [
      another
        ? `${totals.length} rows sum up others and are not counted: ${linesText(totals)}.`
        : total && `Row ${total.number} sums up the others and is not counted: ${lineText(total)}.`,
      aside.length && `${below}: ${linesText(aside)}.`,
      ...tables
        .slice(0, WARNING_BUDGET)
        .map(
          (names) => `Another table begins in row ${names.number} and is not counted: ${lineText(names)}.`,
        ),
    ].filter((told) => typeof told === 'string')
  }

  #doubtful(): string[] {
    const { called, sums, odd, last } = this.#found
    return [
      ...(called.length
        ? [
            `Counted like the others, though called totals: ${countNoun(called.length, 'row')} ("${called[0]}").`,
          ]
        : []),
      ...[...new Set([...sums, ...odd])].slice(0, WARNING_BUDGET).map((line) => {
        const [row, below] =
          line === last ? ['The last row', ''] : [`Row ${line.number}`, ', as is what stands below it']
        return `${row} may sum up the others: ${lineText(line)}. It is counted like them${below}.`
      }),
    ]
  }

  /** Finds the header and the types, and takes the rows below. */
  #begin(lines: Line[], isTypical = (_: Line) => true): void {
    const at = this.#isNamed ? 0 : topOfHeader(lines, headerOf(lines))
    const [first, ...others] = lines.slice(at)
    const joined = joinedHeader([first, ...others].map(({ fields }) => fields))
    const header = joined ? { ...first, fields: joined } : first
    let rows = joined ? others.slice(1) : others
    this.#title = at
      ? `The table begins in row ${header.number}; above it stands: ${linesText(lines.slice(0, at))}.`
      : ''
    this.#readColumns(header.fields, rows.filter(isTypical))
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
        rows.filter(isTypical),
      )
      this.#header = 'The file has no names for its columns; the first row is counted like the others.'
    }
    const found = (this.#found = nothing())
    let above: Part = 'entry'
    this.#parts = new TableParts<ReadRow>(header.fields, (part, row) => {
      if (part === 'names') found.below.push(row)
      if (part === 'heading') found.headings.push(row)
      if (found.below.length || part === 'heading') return
      if (part === 'entry') this.#take(row)
      else (part === 'total' && above === 'entry' ? found.totals : found.aside).push(row)
      above = part
    })
    for (const row of rows) this.#read(row)
  }

  #readColumns(header: Fields, rows: Line[]): void {
    const names = columnNames(header)
    const texts = names.map((_, i) => rows.flatMap(({ fields }) => fields[i]?.trim() || []))
    const { readings, decimal } = readColumns(texts, this.#style)
    this.decimal = decimal
    this.#columns = names.map((name, i) => ({ ...readings[i], name, filled: 0, numbers: [], ...NONE }))
  }

  #read(line: Line): void {
    const cells = new Array<SheetCell>(Math.min(line.fields.length, this.#columns.length))
    const numbers = new Array<number | undefined>(cells.length)
    for (let i = 0; i < cells.length; i++) {
      const text = line.fields[i]?.trim()
      const cell = text ? this.#columns[i].read(text) : null
      cells[i] = cell
      numbers[i] = typeof cell === 'number' ? cell : undefined
    }
    this.#parts?.add({ ...line, cells, numbers })
  }

  #take(row: ReadRow): void {
    const { fields, number, cells } = row
    const columns = this.#columns
    const found = this.#found
    const isLikeAbove = isNamedLike(row, found.last)
    found.count++
    found.last = row
    let [filled, own, sums, averages] = [0, 0, 0, 0]
    if (fields.length !== columns.length) this.#noteRagged(number, fields.length, columns.length)
    for (const [i, cell] of cells.entries()) {
      const column = columns[i]
      if (cell === null) continue
      filled++
      column.filled++
      if (typeof cell !== 'number') continue
      // One like the number above it says nothing.
      if (!column.count || cell !== column.last) {
        own++
        if (mayBeSum(cell, column)) sums++
        if (mayBeSum(cell, column, column.sum / column.count)) averages++
      }
      countNumber(column, cell)
      column.numbers.push(cell)
    }
    if (saysTotal(row)) found.called.push(cutEnd(labelOf(fields), MAX_TITLE))
    else if (own && own === sums && !isLikeAbove) found.sums.push(row)
    // In the first column it may number the row.
    const isAlone = filled === 1 && cells[0] === null
    found.odd = own && !isLikeAbove && (own === averages || isAlone) ? [row] : []
    if (found.rows.length < this.#cap) found.rows.push(cells)
  }

  #noteRagged(number: number, fields: number, expected: number): void {
    if (++this.#found.raggedCount > WARNING_BUDGET) return
    const outcome = fields > expected ? 'extra fields ignored' : 'missing fields treated as empty'
    this.#found.ragged.push(`Row ${number} has ${fields} fields, expected ${expected}; ${outcome}.`)
  }
}

const nameIn = (cells: TableRow): SheetCell | undefined => cells.find((cell) => cell !== null)

/** "Week 3" below "Week 2", or a day below another, is one more of them and no total. */
function isNamedLike({ cells }: ReadRow, above?: ReadRow): boolean {
  const [own, other] = [cells, above?.cells ?? []].map(nameIn)
  const shapeOf = (name: string) => name.replace(/\d+/g, '0')
  return (
    typeof own === 'string' && typeof other === 'string' && /\d/.test(own) && shapeOf(own) === shapeOf(other)
  )
}

const headerOf = (lines: Line[]) =>
  headerAt(
    lines.map(({ fields }) => fields),
    (row) => row > 0 && lines[row].number > lines[row - 1].number + 1,
  )

/** Above the fullest row of names may stand those of their groups, as "Water" and "Power" above a "Use" of each. */
function topOfHeader(lines: Line[], at: number): number {
  const groups = lines[at - 1]
  const areGroups = groups?.number === lines[at].number - 1 && textsIn(groups.fields.slice(1)).length > 1
  return areGroups && joinedHeader(lines.slice(at - 1).map(({ fields }) => fields)) ? at - 1 : at
}

/** A list that is made to be looked at may name each group in its first row only. */
function doubtOnGaps(cells: SheetCell[]): string | undefined {
  const names = cells.filter((cell) => typeof cell === 'string')
  const mayBeGroups = typeof cells[0] === 'string' && names.length > 1 && names.length <= cells.length / 2
  if (mayBeGroups && new Set(names).size === names.length)
    return 'an empty cell may mean what stands above it'
}

const lineText = ({ fields }: Line) => cutEnd(oneLine(textsIn(fields).join(' ')), MAX_TITLE)
const linesText = (lines: Line[]) => lines.slice(0, WARNING_BUDGET).map(lineText).join(' / ')
