/** Models write a table as they do in a chat, with bars between its cells. */

import { isTableRow, tableCells } from '../../../common/markdown.ts'
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { readsFromRight } from '../direction.ts'
import { INK } from './package.ts'
import { shareWidth } from './word-columns.ts'

/** Stands below the names of the columns. */
const RULE = /^\s*\|[\s:|-]*-[\s:|-]*\|\s*$/
/** An amount or a share; not 0171 555 or 14.05.2020, which are read like a name. */
const NUMBER = /^[-−+(]?(?:[€$£¥]|[A-Z]{3})?\s?(?!0\d|\d+\.\d\d?\.)\d[\d.,'\s]*(?:[%€$£¥]|[A-Z]{3})?\)?$/

type Side = 'center' | 'right' | undefined

export interface Table {
  rows: string[][]
  /** Where the cells of each column stand, if its author says so. */
  sides: Side[]
}

export interface CellText {
  text: string
  /** It stands above a column. */
  isName: boolean
  style: string
  side: Side
}

export const isTableRule = (text = ''): boolean => RULE.test(text)
export const isTableStart = ([names = '', rule]: string[]): boolean => isTableRow(names) && isTableRule(rule)

/** Lines of text, and the rows of each table among them. */
export function tablesApart(texts: string[]): (string | Table)[] {
  const parts: (string | Table)[] = []
  for (let at = 0; at < texts.length; at++) {
    if (!isTableStart(texts.slice(at, at + 2))) {
      parts.push(texts[at])
      continue
    }
    const sides = tableCells(texts[at + 1]).map(sideOf)
    const rows: string[][] = []
    for (; isTableRow(texts[at] ?? ''); at++) if (!isTableRule(texts[at])) rows.push(tableCells(texts[at]))
    at--
    parts.push({ rows, sides })
  }
  return parts
}

const sideOf = (rule: string): Side =>
  rule.endsWith(':') ? (rule.startsWith(':') ? 'center' : 'right') : undefined

/** The rows that are shown, since names that are all empty are none, and what stands in each column. */
export function tableColumns({ rows, sides }: Table) {
  const hasNames = rows[0].some(Boolean) || !rows[1]
  const shown = hasNames ? rows : rows.slice(1)
  const columns = Array.from({ length: Math.max(...rows.map(({ length }) => length)) }, (_, column) => {
    const cells = shown.map(({ [column]: cell = '' }) => cell)
    const filled = cells.slice(hasNames ? 1 : 0).filter(Boolean)
    const numbers = filled.filter((cell) => NUMBER.test(withoutBoldMarks(cell)))
    // "Total" below some prices stands where these do.
    const isOfNumbers = numbers.length > 0 && numbers.length * 2 >= filled.length
    // What stands first names its row, also as a week or a position. Who has placed one column has looked at all.
    const side: Side = sides.some(Boolean) ? sides[column] : isOfNumbers && column > 0 ? 'right' : undefined
    return { cells, isWhole: isOfNumbers && numbers.length === filled.length, side }
  })
  return { rows: shown, hasNames, columns }
}

/** `paragraph` writes the text of a cell. */
export function wordTable(table: Table, paragraph: (cell: CellText) => string): string {
  const { rows, hasNames, columns } = tableColumns(table)
  const { look, widths } = shareWidth(columns)
  const line = (side: string, color: string) =>
    `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="${color}"/>`
  const borders = ['top', 'bottom', 'insideH'].map((side) => line(side, INK.accent)).join('')
  const margins = ['left', 'right'].map((side) => `<w:${side} w:w="${look.margin}" w:type="dxa"/>`).join('')
  const written = rows.map((_, row) => {
    const isName = hasNames && !row
    const shade = isName ? `<w:shd w:val="clear" w:color="auto" w:fill="${INK.tint}"/>` : ''
    const content = columns.map(({ cells, side }, column) => {
      const width = `<w:tcW w:w="${widths[column]}" w:type="dxa"/>`
      const text = paragraph({ text: cells[row], isName, style: look.style, side })
      return `<w:tc><w:tcPr>${width}${shade}</w:tcPr>${text}</w:tc>`
    })
    return `<w:tr><w:trPr><w:cantSplit/>${isName ? '<w:tblHeader/>' : ''}</w:trPr>${content.join('')}</w:tr>`
  })
  const isRtl = readsFromRight(rows.flat().join(''))
  return (
    `<w:tbl><w:tblPr>${isRtl ? '<w:bidiVisual/>' : ''}<w:tblW w:w="5000" w:type="pct"/><w:tblBorders>${borders}</w:tblBorders><w:tblCellMar>${margins}</w:tblCellMar></w:tblPr>` +
    `<w:tblGrid>${widths.map((width) => `<w:gridCol w:w="${width}"/>`).join('')}</w:tblGrid>${written.join('')}</w:tbl><w:p/>`
  )
}
