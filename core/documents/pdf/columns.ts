/** The columns of a table: a value stays below its heading, also behind empty cells. */
import type { Piece } from './lines.ts'

interface Span {
  start: number
  end: number
}

/** What stands in one line without a wide gap. */
interface Cell extends Span {
  pieces: Piece[]
}

interface Column extends Span {
  cells: Cell[]
  /** Lines that have a cell in it. */
  rows: Set<Cell[]>
}

/** Parts of the letter size: what is further apart stands in another column, and within a table already the half. */
const COLUMN_GAP = 2
const CELL_GAP = 0.8
/** A row of two columns that has two cells is full. */
export const FEWEST_COLUMNS = 3

/** One row, such as the one with the headings, has a cell in nearly all columns. Forms and drawings have no such row. */
const MOST_COLUMNS = 1.5
/** Parts of the letter size. What stands further below is apart, unless the rows of the table do so too. */
const ROW_GAP = 3
const SAME_PITCH = 1.5

/** With decimals. */
const AMOUNT = /^[-+]?\d[\d.,']*[.,]\d\d$/
const DIGIT = /\p{Nd}/u
const YEAR = /^(19|20)\d\d$/
/** The dots that lead from a chapter to its page. */
const LEADER = /^[\s.…·]+$/

/** The columns of each line that belongs to a table, from the left, with nothing for an empty cell. */
export function cellsInColumns(lines: Piece[][]): Map<Piece[], (Piece[] | undefined)[]> {
  const found = new Map<Piece[], (Piece[] | undefined)[]>()
  for (const table of tablesIn(lines)) {
    const wide = columnsOf([...table.values()])
    const rows = [...table.values()].map((row) => row.flatMap((cell) => apart(cell, wide)))
    const columns = joined(columnsOf(rows))
    if (!isTable(rows, columns)) continue
    for (const [i, line] of [...table.keys()].entries()) found.set(line, placed(rows[i], columns))
  }
  return found
}

function isTable(rows: Cell[][], columns: Column[]): boolean {
  const [most = 0, next = 0] = rows.map(({ length }) => length).sort((a, b) => b - a)
  const isRegular = columns.length >= FEWEST_COLUMNS && columns.length <= MOST_COLUMNS * most
  return isRegular && next > 1 && rows.some(hasWideGap)
}

/** Lines that stand below one another and have cells. */
function tablesIn(lines: Piece[][]): Map<Piece[], Cell[]>[] {
  const tables: Map<Piece[], Cell[]>[] = []
  /** The last row with several cells, and how far below one another the last two lines stand. */
  let above: Cell[] = []
  let pitch = 0
  for (const [i, line] of lines.entries()) {
    const cells = cellsOf(line)
    const down = i ? lines[i - 1][0].line - line[0].line : 0
    const isBelow = down > 0 && (down < ROW_GAP * line[0].size || down < SAME_PITCH * pitch)
    const reachesOver = (cell: Cell) => above.filter((other) => touch(cell, other)).length > 1
    const isText = !hasWideGap(cells) && cells.some(reachesOver)
    if (!above.length || !isBelow || isText) {
      tables.push(new Map())
      above = []
    }
    pitch = down
    if (cells.length > 1) above = cells
    tables.at(-1)!.set(line, cells)
  }
  return tables
}

function cellsOf(line: Piece[]): Cell[] {
  const cells: Cell[] = []
  for (const piece of line.toSorted((one, other) => one.start - other.start)) {
    const cell = cells.at(-1)
    if (cell && (piece.start - cell.end <= CELL_GAP * piece.size || LEADER.test(piece.text))) {
      cell.pieces.push(piece)
      cell.end = Math.max(cell.end, piece.end)
    } else cells.push({ start: piece.start, end: piece.end, pieces: [piece] })
  }
  return cells
}

const hasWideGap = (row: Cell[]) =>
  row.some(({ start, pieces }, i) => i && start - row[i - 1].end > COLUMN_GAP * pieces[0].size)

const touch = (one: Span, other: Span) => one.start < other.end && other.start < one.end

/** The fullest rows tell where the columns are. A cell that reaches over several of them tells nothing. */
function columnsOf(rows: Cell[][]): Column[] {
  const columns: Column[] = []
  for (const row of rows.toSorted((one, other) => other.length - one.length)) {
    for (const cell of row) {
      const [column, ...others] = columns.filter((column) => touch(column, cell))
      if (others.length) continue
      if (!column) {
        columns.push({ start: cell.start, end: cell.end, cells: [cell], rows: new Set([row]) })
        continue
      }
      column.start = Math.min(column.start, cell.start)
      column.end = Math.max(column.end, cell.end)
      column.cells.push(cell)
      column.rows.add(row)
    }
  }
  return columns.sort((one, other) => one.start - other.start)
}

/** In narrow columns texts nearly touch: they are cells if they stand in columns of their own. A heading may be all that is in one. */
function apart(cell: Cell, columns: Column[]): Cell[] {
  const { pieces, least } = partsOf(cell)
  const own = pieces.map((piece) => columns.filter((column) => touch(column, piece)))
  const touched = own.flat()
  const areAlone = own.every(({ length }) => length < 2) && new Set(touched).size === touched.length
  return areAlone && touched.length >= Math.max(least, own.length / 2)
    ? pieces.map((piece) => ({ start: piece.start, end: piece.end, pieces: [piece] }))
    : [cell]
}

/** What may be cells of their own, and how many of them must stand in a column. */
function partsOf(cell: Cell): { pieces: Piece[]; least: number } {
  const words = cell.pieces.flatMap(wordsOf)
  if (words.every(({ text }) => AMOUNT.test(text))) return { pieces: words, least: words.length }
  if (!isHeading(cell)) return { pieces: cell.pieces, least: cell.pieces.length }
  return cell.pieces.length > 1 ? { pieces: cell.pieces, least: 2 } : { pieces: words, least: FEWEST_COLUMNS }
}

/** Some files have several cells in one piece. Where its words stand is an estimate. */
function wordsOf(piece: Piece): Piece[] {
  const width = (piece.end - piece.start) / piece.text.length
  return Array.from(piece.text.matchAll(/\S+/g), ({ 0: text, index }) => {
    const start = piece.start + index * width
    return { ...piece, text, start, end: start + text.length * width }
  })
}

/** A heading on the left of its column stands beside numbers on the right of it, not above them. */
function joined(columns: Column[]): Column[] {
  const kept: Column[] = []
  for (const column of columns) {
    const before = kept.at(-1)
    if (before && areOne(before, column)) {
      before.end = column.end
      before.cells.push(...column.cells)
      before.rows = before.rows.union(column.rows)
    } else kept.push(column)
  }
  return kept
}

function areOne(one: Column, other: Column): boolean {
  const headings = [one, other].filter(({ cells }) => cells.every(isHeading))
  return (
    one.rows.isDisjointFrom(other.rows) &&
    headings.some(({ cells }) => headings.length < 2 || cells.length < 2)
  )
}

const isHeading = ({ pieces }: Cell) =>
  pieces.every(({ text }) => !DIGIT.test(text) || YEAR.test(text.trim()))

function placed(row: Cell[], columns: Column[]): (Piece[] | undefined)[] {
  const places: (Piece[] | undefined)[] = columns.map(() => undefined)
  let next = 0
  for (const cell of row) {
    const away = columns.map((column) => Math.max(column.start - cell.end, cell.start - column.end, 0))
    const nearest = away.indexOf(Math.min(...away))
    next = Math.max(next, nearest)
    places[next++] = cell.pieces
  }
  return places
}
