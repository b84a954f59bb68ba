/** A new table for a Word document that somebody else made. Models write it as in a chat, with bars. */
import { withoutBoldMarks } from '../../../common/marked-text.ts'
import { type CellText, isTableStart, type Table, tablesApart, wordTable } from '../write/word-table.ts'
import { elementOf } from './markup.ts'
import { paragraphsIn } from './new-line.ts'
import { markedRuns } from './paragraph.ts'
import { type Block, blockAt, blocksIn } from './word.ts'

/** The paragraphs and tables of a new text. */
export function partsOf(text: string): (string | Table)[] {
  const lines = text.split(/\s*\n\s*/)
  return lines.some((_, i) => isTableStart(lines.slice(i))) ? tablesApart(lines) : paragraphsIn(text)
}

const CLOSE =
  '<w:spacing w:before="40" w:after="40" w:line="240" w:lineRule="auto"/><w:ind w:left="0" w:firstLine="0"/>'

/** Puts it behind the paragraph or table that ends before `at`, in the letters of the text there. Gives its rows. */
export function putTable(blocks: Block[], table: Table, at: number): number {
  const place = at ? blockAt(blocks, at - 1).place + 1 : 0
  const above = blocks[place - 1]?.xml ?? ''
  const [font = '', size = ''] = [/<w:rFonts\b[^>]*\/>/, /<w:sz w:val="\d+"\/>/].map(
    (look) => look.exec(above)?.[0],
  )
  const cell = ({ text, isName, side }: CellText) => {
    const marked = isName && text ? `**${withoutBoldMarks(text)}**` : text
    const runs = markedRuns('', 'w:', marked, `<w:rPr>${font}${size}</w:rPr>`)
    return `<w:p><w:pPr>${CLOSE}${side ? `<w:jc w:val="${side}"/>` : ''}</w:pPr>${runs}</w:p>`
  }
  // Two tables right below each other would be one.
  const gap = elementOf(above)?.name === 'tbl' ? '<w:p/>' : ''
  const added = blocksIn(gap + wordTable(table, cell))
  blocks.splice(place, 0, ...added)
  return added.reduce((sum, { texts }) => sum + texts.length, 0)
}
