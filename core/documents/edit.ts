import {
  type Cell,
  cellRef,
  cellText,
  type DocumentIr,
  type DocumentKind,
  type DocumentSheet,
  dayNumber,
} from '../../common/documents.ts'
import { isRecord } from '../../common/records.ts'
import { asText } from '../../common/text.ts'
import {
  checkedBullets,
  checkedText,
  checkedTitle,
  checkSheetSize,
  listOf,
  normCell,
  parseRef,
  refuse,
  someOf,
  validateIr,
} from './model.ts'

type Op = Record<string, unknown>

interface Operation {
  /** The one kind of document that it works on. */
  kind?: DocumentKind
  /** Changes the document in place and says what changed. */
  apply(ir: DocumentIr, op: Op): string
}

const OPERATIONS = new Map<unknown, Operation>([
  ['set_cell', { kind: 'xlsx', apply: setCell }],
  ['add_row', { kind: 'xlsx', apply: addRow }],
  ['replace_paragraph', { kind: 'docx', apply: replaceParagraph }],
  ['set_slide_title', { kind: 'pptx', apply: setSlideTitle }],
  ['add_slide', { kind: 'pptx', apply: addSlide }],
  ['add_paragraph', { kind: 'docx', apply: addParagraph }],
  ['set_title', { apply: setTitle }],
])

const KIND_WORDS = { xlsx: 'a spreadsheet', docx: 'a Word document', pptx: 'slides' }
/** Characters of a paragraph that a change quotes. */
const QUOTED = 40

/** The document with these edits, and one line that tells them. The given one stays as it is. */
export function applyOps(before: DocumentIr, list: unknown): { ir: DocumentIr; diff: string } {
  const ops = someOf(list, 'ops must be a non-empty array of edits.')
  const ir = validateIr(before)
  if (ops.some((op) => isRecord(op) && OPERATIONS.get(nameOf(op))?.kind === 'xlsx')) forgetResults(ir)
  const changes = ops.map((op) => applyOp(ir, op))
  const count = changes.length === 1 ? '1 change' : `${changes.length} changes`
  return { ir: validateIr(ir), diff: `${count}: ${changes.join('; ')}` }
}

function applyOp(ir: DocumentIr, op: unknown): string {
  if (!isRecord(op)) refuse('each op must be an object.')
  const name = nameOf(op)
  const operation = OPERATIONS.get(name)
  if (!operation) {
    const names = [...OPERATIONS.keys()]
    refuse(`unknown edit op "${asText(name)}". Use ${names.slice(0, -1).join(', ')} or ${names.at(-1)}.`)
  }
  const { kind = ir.kind, apply } = operation
  if (kind !== ir.kind) refuse(`${name} only works on ${KIND_WORDS[kind]}.`)
  return apply(ir, op)
}

function nameOf({ op, type }: Op): unknown {
  const name = op ?? type
  return name === 'set_paragraph' ? 'replace_paragraph' : name
}

/** Some programs show a stored result without calculating: after a change of cells it would be the old total. */
export function forgetResults({ sheets }: DocumentIr): void {
  for (const { rows } of sheets) for (const row of rows) for (const cell of row) if (cell.f) cell.v = 0
}

function findSheet({ sheets }: DocumentIr, ref: unknown): DocumentSheet {
  if (ref == null) return sheets[0]
  const named = sheets.find(({ name }) => name.toLowerCase() === asText(ref).toLowerCase())
  const names = sheets.map(({ name }) => name).join(', ')
  return named ?? sheets[Number(asText(ref))] ?? refuse(`no sheet "${asText(ref)}". Sheets: ${names}.`)
}

function setCell(ir: DocumentIr, op: Op): string {
  const { name, rows } = findSheet(ir, op.sheet ?? op.sheetName)
  const { row, col } = op.cell ? parseRef(op.cell) : { row: Number(op.row) - 1, col: Number(op.col) - 1 }
  if (![row, col].every((place) => place >= 0 && Math.floor(place) === place))
    refuse('set_cell needs a cell like B3, or row and col.')
  checkSheetSize(name, row + 1, col + 1)

  while (rows.length <= row) rows.push([])
  while (rows[row].length <= col) rows[row].push({ v: '' })
  const old = rows[row][col]
  rows[row][col] = newCell(op, old)
  return `${cellRef(row, col)} ${cellText(old)}->${cellText(rows[row][col])}`
}

function newCell(op: Op, old: Cell): Cell {
  const value = op.value ?? op.v
  const f = op.formula ?? op.f
  // A date that replaces a date stays one to calculate with.
  const day = old.fmt === 'date' && !f && /^\d{4}-\d\d-\d\d$/.test(String(value)) && dayNumber(String(value))
  if (day) return { v: day, fmt: 'date' }
  return normCell(f == null ? value : { v: value ?? 0, f, numFmt: op.numFmt })
}

function addRow(ir: DocumentIr, op: Op): string {
  const { name, rows } = findSheet(ir, op.sheet)
  rows.push(listOf(op.row ?? op.values ?? op.cells ?? [], 'add_row needs a row array.').map(normCell))
  return `row ${rows.length} added to ${name}`
}

/** Counts through the whole document, and headings count. */
function replaceParagraph({ doc }: DocumentIr, op: Op): string {
  const places = doc.sections.flatMap((section) => [
    ...(section.heading ? [{ old: section.heading, put: (text: string) => (section.heading = text) }] : []),
    ...section.paragraphs.map((old, i) => ({ old, put: (text: string) => (section.paragraphs[i] = text) })),
  ])
  const index = op.index ?? op.paragraph ?? 0
  const { old, put } =
    places[Number(index)] ?? refuse(`no paragraph ${index}. This document has ${places.length} paragraphs.`)
  const text = put(checkedText(op.text ?? op.value, 'paragraph'))
  return `paragraph ${index} "${old.slice(0, QUOTED)}"->"${text.slice(0, QUOTED)}"`
}

function addParagraph({ doc: { sections } }: DocumentIr, op: Op): string {
  const section = sections[Number(op.section ?? 0)] ?? sections[0]
  section.paragraphs.push(checkedText(op.text, 'paragraph'))
  return 'paragraph added'
}

function setSlideTitle({ slides }: DocumentIr, op: Op): string {
  const index = Number(op.index ?? op.slide ?? 0)
  const slide = slides[index] ?? refuse(`no slide ${index + 1}.`)
  const old = slide.title
  slide.title = checkedText(op.title ?? op.text, 'slide title') || refuse('a slide needs a title.')
  return `slide ${index + 1} title "${old}"->"${slide.title}"`
}

function addSlide({ slides }: DocumentIr, op: Op): string {
  slides.push({
    title: checkedText(op.title ?? 'New slide', 'slide title'),
    bullets: checkedBullets(op.bullets),
    notes: checkedText(op.notes, 'notes'),
  })
  return `slide ${slides.length} added`
}

function setTitle(ir: DocumentIr, op: Op): string {
  const old = ir.title
  ir.title = checkedTitle(op.title ?? op.value)
  return `title "${old}"->"${ir.title}"`
}
