/**
 * Rows of tables and points of lists. In the studio's own Word documents they are lines with bars or a mark, each a
 * paragraph of its own or several in one.
 */
import { isTableRow, tableCells } from '../../../common/markdown.ts'
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { hasTotalWord } from '../../../common/written/totals.ts'
import { refuse } from '../model.ts'
import { type Part, TableParts } from '../rows/table-parts.ts'
import { isTableRule, isTableStart } from '../write/word-table.ts'
import { decimalSign, writtenAmount } from '../written-cells.ts'
import { areNumberedAlike, behindItem, HEADING_MARK, isShortLine } from './headings.ts'
import { patternOf } from './paragraph-edits.ts'

const POINT = /^ *(?:[-*•☐☑]|\d{1,2}[.)]) +/
/** With a box to tick, if it has one. */
const BULLET = /^ *[-*•☐☑] +(?:\[[ x]\] +)?/i
const TICK = /☑|(?<=\[)x/gi

export const isPoint = (text = '') => POINT.test(text)
const isLine = (text: string) => isTableRow(text) || isPoint(text)
export const isRow = (text: string) => isTableRow(text) || text.includes('\t')
const cellsOf = (row: string) => (isTableRow(row) ? tableCells(row) : row.split('\t'))

/** What may be named as a whole: a text, a cell of it, a point. */
export const namedParts = (text: string): string[] => [
  text,
  ...text.split(/[\t|]/),
  ...text.split('\n').flatMap((line) => (isPoint(line) ? line.replace(POINT, '') : [])),
]

/** These cells as a row with bars. */
export const tableRow = (cells: string[]): string =>
  `| ${cells.map((cell) => cell.replaceAll('|', '\\|').replaceAll('\n', '<br>')).join(' | ')} |`

/** A text as a row with bars: models also part the cells with tabs. */
export const asTableRow = (text: string): string =>
  text.includes('\t') && !isTableRow(text) ? tableRow(text.split('\t')) : text

/** A row as it reads in the Word files of others. */
export const withTabs = (text: string): string => (isTableRow(text) ? tableCells(text).join('\t') : text)

/** A text as one more point beside that one. A sentence among words is none, nor is a heading. */
export function asPoint(text: string, beside: string): string {
  const [mark = ''] = BULLET.exec(beside) ?? []
  const isOther = isLine(text) || HEADING_MARK.test(text) || text.includes('\n')
  if (isOther || isShortLine(text) !== isShortLine(beside)) return text
  return mark.replace(TICK, (tick) => (tick === '☑' ? '☐' : ' ')) + text
}

/** "Name:" or "Married?" */
const LABEL = /[:?]$/

/**
 * The new cells of a row, where what was written behind a label stands in the empty cell beside it, as in a form. Of those that
 * are part of the cell before, `old` says nothing.
 */
export function besideLabels(old: (string | undefined)[], cells: string[]): string[] {
  const filled = [...cells]
  for (const [i, label] of old.entries()) {
    const behind = label && cells[i]?.startsWith(label) ? cells[i].slice(label.length) : ''
    const value = behind.trim()
    const next = old.findIndex((text, at) => at > i && text !== undefined)
    // A tab parts two cells.
    const isLabel = !!label && (LABEL.test(label) || value.startsWith(':') || behind.startsWith('\t'))
    if (!value || !isLabel || old[next] !== '' || cells[next]) continue
    filled[i] = label
    filled[next] = value.replace(/^:\s*/, '')
  }
  return Array.from(filled, (text = '') => text)
}

/** A text of the studio's own with the values of its forms in their cells. */
export function withValuesBeside(old: string, text: string): string {
  const before = old.split('\n')
  const filled = text.split('\n').map((line, i) => {
    if (!isTableRow(line) || !isTableRow(before[i] ?? '')) return line
    const cells = tableCells(line)
    const placed = besideLabels(tableCells(before[i]), cells)
    return placed.join() === cells.join() ? line : tableRow(placed)
  })
  return filled.join('\n')
}

/** The line below the names of the columns belongs to them. */
export const belowHeader = (lines: string[], at: number): number => (isTableRule(lines[at]) ? at + 1 : at)

/** The number of the row or the point that says `words`, for a new one beside it. */
function lineNamed(lines: string[], words: string, text: string): number | undefined {
  if (!words) return
  const pattern = patternOf(words, 'i')
  // Among questions an answer may be named, too.
  const isCounted = lines.some((line) => areNumberedAlike(text, line))
  const isAlike = (line: string) => (isRow(text) ? isTableRow(line) : isPoint(line) || isCounted)
  const all = [...lines.keys()].filter((i) => isAlike(lines[i]) && pattern.test(lines[i]))
  const isWhole = (part: string) => part.trim().toLowerCase() === words.toLowerCase()
  const whole = all.filter((i) => namedParts(lines[i]).some(isWhole))
  const [found, another] = whole.length ? whole : all
  if (another) refuse(`"${words}" stands in several lines of a paragraph. Give more of the words of one.`)
  return found
}

/**
 * The lines of a paragraph with one more, `own`, at `at`; nothing where the new one is a paragraph of its own. `beside` is
 * the number of a line, or words of it.
 */
export function withLine(
  paragraph: string,
  text: string,
  { beside, isBefore }: { beside: number | string; isBefore: boolean },
): { lines: string[]; at: number; own: string } | undefined {
  const lines = paragraph.split('\n')
  const found = typeof beside === 'number' ? beside : lineNamed(lines, beside, text)
  if (found === undefined || lines.length === 1) return
  const depthOf = (line = '') => line.search(/\S/)
  const items = [...lines.keys()].filter((i) => areNumberedAlike(text, lines[i]))
  const item = items.findLast((i) => i <= found) ?? found
  let at = isBefore ? found : belowHeader(lines, behindItem(lines, item, text))
  // What is further to the right belongs to the point above it.
  while (!isBefore && depthOf(lines[at]) > depthOf(lines[found])) at++
  const own = isTableRow(lines[found]) ? asTableRow(text) : asPoint(text, lines[found])
  // The line below the first row makes it a table, and follows whichever is the first.
  if (isBefore && isTableStart([lines[found], lines[found + 1]]))
    return { lines: lines.toSpliced(found, 2, own, lines[found + 1], lines[found]), at, own }
  const isAround = at === 0 || at === lines.length
  // A question that is a paragraph with its answers is followed by another paragraph.
  const isWhole = !isBefore && items.join() === '0'
  if (isWhole || (isAround && !isLine(own))) return
  // Empty lines may part them.
  if (!items.slice(1).some((i) => !lines[i - 1])) return { lines: lines.toSpliced(at, 0, own), at, own }
  return lines[at]
    ? { lines: lines.toSpliced(at, 0, own, ''), at, own }
    : { lines: lines.toSpliced(at, 0, '', own), at: at + 1, own }
}

export interface Row {
  /** That of its paragraph. */
  index: number
  cells: string[]
}

/** The tables among the paragraphs of an own document; `line` counts the lines of a paragraph. */
export function tablesIn(texts: string[]): (Row & { line: number })[][] {
  const lines = texts.flatMap((text, index) =>
    text.split('\n').map((words, line) => ({ words, index, line })),
  )
  const tables: (Row & { line: number })[][] = []
  for (const [i, { words, index, line }] of lines.entries()) {
    const [above = '', below] = [lines[i - 1]?.words, lines[i + 1]?.words]
    const row = { index, line, cells: isTableRule(words) ? [] : tableCells(words) }
    if (isTableStart([words, below])) tables.push([row])
    else if (isTableRow(words) && isTableRow(above)) tables.at(-1)?.push(row)
  }
  return tables
}

/** What each row of a table is. The first one names its columns. */
function partsOfRows(rows: string[][]): Part[] {
  const usual = decimalSign(rows.flat())
  const parts: Part[] = ['names']
  const table = new TableParts(rows[0], (part, { number }) => (parts[number] = part))
  for (const [number, cells] of rows.entries()) {
    const fields = cells.map(withoutBoldMarks)
    const numbers = fields.map((text) => Number(writtenAmount(text, usual)?.v ?? Number.NaN))
    if (number && fields.some(Boolean))
      table.add({ fields, number, numbers: numbers.map((n) => (Number.isNaN(n) ? undefined : n)) })
  }
  table.end()
  return parts
}

/** Of a table's rows the last entry. A text over all columns is none, nor is "Total with tax", which adds up nothing. */
function lastEntry<R extends Row>(rows: R[], width?: number): R | undefined {
  const parts = partsOfRows(rows.map(({ cells }) => cells))
  return rows.findLast(({ cells }, i) => {
    const filled = cells.filter(Boolean)
    const isEntry = parts[i] === 'entry' || parts[i] === 'names'
    const isCalledTotal = i === rows.length - 1 && hasTotalWord(filled[0])
    return (
      isEntry &&
      !isCalledTotal &&
      filled.length * 2 > cells.length &&
      cells.length === (width ?? cells.length)
    )
  })
}

/** Whether a table has a total below an entry with a number: in a text nothing adds it up. */
export function hasTotalBelow(texts: string[], entry: number): boolean {
  if (!isRow(texts[entry])) return false
  const end = texts.findIndex((text, index) => index > entry && !isRow(text))
  const rows = texts.slice(entry, end < 0 ? undefined : end).filter((row) => /\d/.test(row))
  return (
    rows[0] === texts[entry] && rows.slice(1).some((row) => hasTotalWord(cellsOf(row).find(Boolean) ?? ''))
  )
}

/** The entry below which a new row goes without a place: that of the only table, or of the only one as wide as it. */
export function entryAbove<R extends Row>(tables: R[][], text: string): R | undefined {
  const width = isRow(text) ? cellsOf(text).length : 0
  if (width < 2) return
  const alike = tables.flatMap((rows) => lastEntry(rows, width) ?? [])
  // A text with a tab may be none.
  const all = isTableRow(text) && !alike.length ? tables.flatMap((rows) => lastEntry(rows) ?? []) : alike
  if (all.length > 1) {
    const labels = all.map(({ cells }) => `"${cells.find(Boolean)}"`).join(', ')
    refuse(
      `there are ${all.length} tables, which end with ${labels}. Name the row above the new one as "after".`,
    )
  }
  return all[0]
}

/** The rows of a text that has nothing else, and is no table of its own: each goes below the one before. */
export function rowsApart(text: string): string[] {
  const lines = text.trim().split(/\s*\n\s*/)
  return lines.every(isTableRow) && !isTableStart(lines) ? lines : [text]
}
