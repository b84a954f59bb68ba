import type { Cell, DocumentIr, DocumentKind, DocumentSheet } from '../../common/documents.ts'
import { cleanLine } from '../../common/text.ts'
import { CAPS } from './model.ts'
import { paragraphTexts, slideLines, slideParts, wordMainPart } from './paragraphs.ts'
import { namedSheets, openWorkbook, type StoredCell, type Workbook } from './workbook.ts'
import { readXml } from './xml.ts'
import { type Parts, readZip } from './zip.ts'

const READERS: Record<DocumentKind, (parts: Parts) => Pick<DocumentIr, 'title'> & Partial<DocumentIr>> = {
  xlsx: readWorkbook,
  docx: readWordDocument,
  pptx: readPresentation,
}

/**
 * An Office file as the studio shows it. What goes beyond the caps of a new document is counted and left out: the file
 * itself, which edits change, keeps it.
 */
export const readOfficeBuffer = (bytes: Uint8Array, kind: DocumentKind) =>
  readOfficeParts(readZip(bytes), kind)

export function readOfficeParts(parts: Parts, kind: DocumentKind): DocumentIr {
  const { title, ...content } = READERS[kind](parts)
  return {
    version: 1,
    kind,
    title: cleanLine(title, CAPS.title) || 'Untitled',
    doc: { sections: [] },
    sheets: [],
    slides: [],
    ...content,
  }
}

const shortened = (text: string) => text.slice(0, CAPS.text)

/** The lines of a Word document by which edits count: its paragraphs, and the rows of its tables. */
export const countedLines = (xml: Buffer | undefined): string[] => paragraphTexts(xml, { inRows: true })

function readWordDocument(parts: Parts) {
  // A letter paper has nothing on it yet.
  const [heading = '', ...paragraphs] = countedLines(parts.get(wordMainPart(parts)))
  const section = {
    heading: shortened(heading),
    paragraphs: paragraphs.slice(0, CAPS.paragraphs).map(shortened),
  }
  const all = paragraphs.length > CAPS.paragraphs ? { count: paragraphs.length } : {}
  return { title: heading, doc: { sections: [{ ...section, ...all }] } }
}

function readPresentation(parts: Parts) {
  const slides = slideParts(parts).map((part) => {
    const [title = 'Slide', ...bullets] = slideLines(parts.get(part)).map(shortened)
    return { title, bullets, notes: '' }
  })
  return { title: slides[0].title, slides }
}

function readWorkbook(parts: Parts) {
  const workbook = openWorkbook(parts)
  const room = { cells: CAPS.sheets * CAPS.rows * CAPS.cols }
  const sheets = namedSheets(workbook).map((sheet) => readSheet(workbook, sheet, room))
  return { title: titleOf(parts) || sheets[0].name, sheets }
}

/** Programs write out rows and cells that are merely formatted, by the thousand: these do not count. */
function readSheet(
  workbook: Workbook,
  { name, part, isHidden }: Workbook['sheets'][number],
  room: { cells: number },
): DocumentSheet {
  const rows: Cell[][] = []
  const size = { rows: 0, cols: 0 }
  workbook.readRows(part, (stored, number) => {
    const filled = stored.filter(({ value, formula }) => value || formula)
    if (!filled.length) return
    const width = filled.at(-1)!.column + 1
    size.rows = number + 1
    size.cols = Math.max(size.cols, width)
    if (number >= CAPS.rows || room.cells <= 0) return
    while (rows.length < number) rows.push([])
    const cells = Array.from({ length: Math.min(width, CAPS.cols) }, (): Cell => ({ v: '' }))
    for (const cell of stored) if (cell.column < cells.length) cells[cell.column] = importedCell(cell)
    rows[number] = cells
    room.cells -= cells.length
  })
  const sheet: DocumentSheet = { name, rows }
  if (size.rows > rows.length || size.cols > CAPS.cols) sheet.size = size
  if (isHidden) sheet.isHidden = true
  return sheet
}

export function importedCell({ type, value, formula }: StoredCell): Cell {
  const cell: Cell = { v: type === 'text' || !value ? shortened(value) : Number(value) }
  if (type === 'boolean') cell.v = value === '1'
  if (formula) Object.assign(cell, { v: cell.v || 0, f: formula })
  if (type === 'date') cell.fmt = 'date'
  return cell
}

function titleOf(parts: Parts): string {
  let title = ''
  readXml(parts.get('docProps/core.xml'), {
    text: (text, element) => {
      if (element === 'title') title += text
    },
  })
  return title.trim()
}
