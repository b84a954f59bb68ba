import type { Cell, DocumentIr, DocumentKind } from '../../common/documents.ts'
import { extensionOf } from '../../common/files.ts'
import { CAPS, checkSheetCount, checkSheetSize, isKind, refuse, validateSpec } from './model.ts'
import { slideTexts, wordParagraphs } from './paragraphs.ts'
import { namedSheets, openWorkbook, type StoredCell, type Workbook } from './workbook.ts'
import { readXml } from './xml.ts'
import { type Parts, readZip } from './zip.ts'

interface NumberedRow {
  number: number
  cells: Cell[]
}

const READERS: Record<DocumentKind, (parts: Parts) => DocumentIr> = {
  xlsx: readWorkbook,
  docx: readWordDocument,
  pptx: readPresentation,
}

/** What the studio can hold of an Office file. A file beyond its caps is refused, never cut. */
export function readOfficeBuffer(bytes: Uint8Array, filename: string): DocumentIr {
  const extension = extensionOf(filename)
  return READERS[isKind(extension) ? extension : 'docx'](readZip(bytes))
}

function readWordDocument(parts: Parts): DocumentIr {
  const [heading, ...paragraphs] = wordParagraphs(parts)
  if (!heading) refuse('that document has no text.')
  return validateSpec('docx', { sections: [{ heading, paragraphs }] }, heading.slice(0, CAPS.title))
}

function readPresentation(parts: Parts): DocumentIr {
  const slides = slideTexts(parts)
  return validateSpec('pptx', { slides }, slides[0].title)
}

function readWorkbook(parts: Parts): DocumentIr {
  const workbook = openWorkbook(parts)
  checkSheetCount(namedSheets(workbook).length)
  const read = workbook.sheets.map(({ name, part }) => {
    const rows = numberedRows(workbook, name, part)
    return { name, rows, formulas: rows.flatMap(({ cells }) => cells.flatMap(({ f }) => f ?? [])) }
  })
  // Where gaps between rows closed, formulas would point at other cells.
  const linked = read.some(({ formulas }) => formulas.some((formula) => formula.includes('!')))
  const sheets = read.map(({ name, rows, formulas }) => ({
    name,
    rows: linked || formulas.length ? withGaps(name, rows) : rows.map(({ cells }) => cells),
  }))
  return validateSpec('xlsx', { sheets }, titleOf(parts) || sheets[0].name)
}

/** Programs write out rows and cells that are merely formatted, by the thousand: these do not count. */
function numberedRows(workbook: Workbook, name: string, part: string): NumberedRow[] {
  const rows: NumberedRow[] = []
  let filled = 0
  workbook.readRows(part, (stored, number) => {
    const cells: Cell[] = []
    for (const cell of stored) {
      if (isFilled(cell)) checkSheetSize(name, rows.length + 1, cell.column + 1)
      else if (cell.column >= CAPS.cols) continue
      cells[cell.column] = importedCell(cell)
    }
    if (rows.length < CAPS.rows) rows.push({ number, cells })
    if (stored.some(isFilled)) filled = rows.length
  })
  return rows.slice(0, filled)
}

const isFilled = ({ value, formula }: StoredCell) => Boolean(value || formula)

function importedCell({ type, value, formula }: StoredCell): Cell {
  const cell: Cell = { v: type === 'text' || !value ? value : Number(value) }
  if (formula) Object.assign(cell, { v: cell.v || 0, f: formula })
  if (type === 'date') cell.fmt = 'date'
  return cell
}

function withGaps(name: string, rows: NumberedRow[]): Cell[][] {
  const length = (rows.at(-1)?.number ?? -1) + 1
  checkSheetSize(name, length, 0)
  const all = Array.from({ length }, (): Cell[] => [])
  for (const { number, cells } of rows) all[number] = cells
  return all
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
