/** Models write a table as they do in a chat, with bars between its cells. */
import { tableCells } from '../../../common/text.ts'
import { readsFromRight } from '../direction.ts'
import { INK } from './package.ts'

const ROW = /^\s*\|.+\|\s*$/
/** Stands below the names of the columns. */
const RULE = /^\s*\|[\s:|-]*-[\s:|-]*\|\s*$/
const NUMBER = /^[-+(]?[€$£¥]?\s?\d[\d.,\s]*[%€$£¥)]?$/

/** Between the margins of a page, in twentieths of a point. */
const WIDTH = 9360

export const isTableRow = (text: string): boolean => ROW.test(text)
export const isTableRule = (text = ''): boolean => RULE.test(text)

/** Lines of text, and the rows of each table among them. */
export function tablesApart(texts: string[]): (string | string[][])[] {
  const parts: (string | string[][])[] = []
  for (let at = 0; at < texts.length; at++) {
    if (!ROW.test(texts[at]) || !RULE.test(texts[at + 1] ?? '')) {
      parts.push(texts[at])
      continue
    }
    const rows: string[][] = []
    for (; ROW.test(texts[at] ?? ''); at++) if (!RULE.test(texts[at])) rows.push(tableCells(texts[at]))
    at--
    parts.push(rows)
  }
  return parts
}

/** `paragraph` writes the text of a cell; in the first row it is a name. */
export function wordTable(
  rows: string[][],
  paragraph: (text: string, look: { isName: boolean; atEnd: boolean }) => string,
): string {
  const columns = Array.from({ length: Math.max(...rows.map(({ length }) => length)) }, (_, column) => ({
    atEnd: rows.slice(1).every(({ [column]: cell = '' }) => !cell || NUMBER.test(cell)),
  }))
  const line = (side: string, color: string) =>
    `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="${color}"/>`
  const borders = ['top', 'bottom', 'insideH'].map((side) => line(side, INK.accent)).join('')
  const isRtl = readsFromRight(rows.flat().join(''))
  const written = rows.map((cells, row) => {
    const shade = row ? '' : `<w:shd w:val="clear" w:color="auto" w:fill="${INK.tint}"/>`
    const content = columns.map(
      ({ atEnd }, column) =>
        `<w:tc><w:tcPr>${shade}</w:tcPr>${paragraph(cells[column] ?? '', { isName: !row, atEnd })}</w:tc>`,
    )
    return `<w:tr><w:trPr><w:cantSplit/>${row ? '' : '<w:tblHeader/>'}</w:trPr>${content.join('')}</w:tr>`
  })
  return (
    `<w:tbl><w:tblPr>${isRtl ? '<w:bidiVisual/>' : ''}<w:tblW w:w="5000" w:type="pct"/><w:tblBorders>${borders}</w:tblBorders></w:tblPr>` +
    `<w:tblGrid>${columns.map(() => `<w:gridCol w:w="${Math.floor(WIDTH / columns.length)}"/>`).join('')}</w:tblGrid>${written.join('')}</w:tbl><w:p/>`
  )
}
