import { type DocumentKind, dayText } from '../../common/documents.ts'
import { MAX_TEXT } from '../system/reader.ts'
import { CAPS } from './model.ts'
import { sectionLine, sheetLine, slideLine } from './outline.ts'
import { slideTexts, wordParagraphs } from './paragraphs.ts'
import { namedSheets, openWorkbook, type StoredCell } from './workbook.ts'
import { type Parts, readZip } from './zip.ts'

/** One sheet, one slide, or a whole Word document. */
interface Piece {
  summary: string
  text: string
}

/** Empty cells written out between two cells of a row: a reference can name a column in the millions. */
const MAX_GAP = 50

const READERS: Record<DocumentKind, (parts: Parts) => Piece[]> = {
  xlsx: sheets,
  docx: wordDocument,
  pptx: slides,
}

/** Everything that can be read of a Word, Excel or PowerPoint file, after one line that sums it up. */
export function officeText(bytes: Uint8Array, kind: DocumentKind): string {
  const pieces = READERS[kind](readZip(bytes))
  const summary = pieces.map(({ summary }) => summary.replaceAll('\n', ' ')).join('; ')
  return [`Document Studio (${kind}): ${summary}`, ...pieces.map(({ text }) => text)]
    .join('\n\n')
    .slice(0, MAX_TEXT)
}

/** The paragraphs of a Word document, one a line. */
export const wordText = (bytes: Uint8Array) => wordParagraphs(readZip(bytes)).join('\n')

function wordDocument(parts: Parts): Piece[] {
  const paragraphs = wordParagraphs(parts)
  return [{ summary: sectionLine(paragraphs[0]?.slice(0, CAPS.text)), text: paragraphs.join('\n') }]
}

function slides(parts: Parts): Piece[] {
  return slideTexts(parts).map(({ title, bullets }, i) => {
    const summary = slideLine(title, i)
    return { summary, text: [summary, ...bullets.map((bullet) => `- ${bullet}`)].join('\n') }
  })
}

/** Each row as one line with tabs between its cells. */
function sheets(parts: Parts): Piece[] {
  const workbook = openWorkbook(parts)
  let room = MAX_TEXT
  return namedSheets(workbook).map(({ name, part }) => {
    const lines = [name]
    let rows = 0
    let columns = 0
    workbook.readRows(part, (cells) => {
      const texts = rowTexts(cells)
      rows++
      columns = Math.max(columns, texts.length)
      if (room <= 0) return
      const line = texts.join('\t')
      room -= line.length + 1
      lines.push(line)
    })
    return { summary: sheetLine(name, rows, columns), text: lines.join('\n') }
  })
}

function rowTexts(cells: StoredCell[]): string[] {
  const texts: string[] = []
  let next = 0
  for (const cell of cells) {
    for (let gap = Math.min(cell.column - next, MAX_GAP); gap > 0; gap--) texts.push('')
    texts.push(shownText(cell))
    next = cell.column + 1
  }
  return texts
}

function shownText({ type, value, formula = '' }: StoredCell): string {
  if (type === 'boolean') return value === '1' ? 'TRUE' : 'FALSE'
  return (type === 'date' && dayText(Number(value))) || value || formula
}
