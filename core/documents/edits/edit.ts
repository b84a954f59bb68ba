/** Edits of a document that the studio writes itself. */
import { cellRef, cellText, type DocumentIr, type DocumentSheet } from '../../../common/documents.ts'
import { isTableRow } from '../../../common/markdown.ts'
import { countNoun } from '../../../common/text.ts'
import { areasIn, withoutTexts } from '../formulas/areas.ts'
import { checkedText, checkedTitle, checkNames, checkSheetSize, refuse, validateIr } from '../model.ts'
import { placeForRow } from '../rows/new-row.ts'
import { addToRows, shiftSheet } from '../rows/row-cells.ts'
import type { SheetRows } from '../rows/sheet-lists.ts'
import { tellNewRow } from '../rows/tell-new-row.ts'
import { cellPlace, findNamed, givenRow, newCell } from './cell-edits.ts'
import { type Op, type Operations, runOps } from './operations.ts'
import { replacedParagraph } from './paragraph-edits.ts'
import { isWish, placedParagraph, tellPlace, wantedPlace } from './place.ts'
import { endOfSection, headingsOf, putText, textsOf } from './sections.ts'
import { newBullets, newSlideTitle, slideIndex } from './slide-edits.ts'
import { asTableRow, belowHeader, hasTable, withTableRow } from './table-lines.ts'

const OPERATIONS: Operations<DocumentIr> = {
  set_cell: setCell,
  add_row: addRow,
  replace_paragraph: replaceParagraph,
  add_paragraph: addParagraph,
  set_slide_title: setSlideTitle,
  set_slide_bullets: setSlideBullets,
  add_slide: addSlide,
  remove_slide: removeSlide,
  set_title: setTitle,
}

/** The document with these edits, and one line that tells them. The given one stays as it is. */
export function applyOps(before: DocumentIr, list: unknown): { ir: DocumentIr; diff: string } {
  const ir = validateIr(before)
  const diff = runOps(ir.kind, list, OPERATIONS, ir)
  for (const section of ir.doc.sections)
    section.paragraphs = section.paragraphs.filter((text) => text !== REMOVED)
  return { ir: validateIr(ir), diff }
}

/** Some programs show a stored result without calculating: after a change of cells it would be the old total. */
export function forgetResults({ sheets }: DocumentIr): void {
  for (const { rows } of sheets) for (const row of rows) for (const cell of row) if (cell.f) cell.v = 0
}

const sheetNames = ({ sheets }: DocumentIr) => sheets.map(({ name }) => name)

const findSheet = ({ sheets }: DocumentIr, ref: unknown): DocumentSheet =>
  ref == null ? sheets[0] : findNamed(sheets, ref)

function setCell(ir: DocumentIr, op: Op): string {
  const { sheet, row, col } = cellPlace(op)
  const { name, rows } = findSheet(ir, sheet)
  checkSheetSize(name, row + 1, col + 1)

  while (rows.length <= row) rows.push([])
  while (rows[row].length <= col) rows[row].push({ v: '' })
  const old = rows[row][col]
  rows[row][col] = newCell(op, old, rows[row - 1]?.[col])
  checkNames(rows[row][col], sheetNames(ir))
  forgetResults(ir)
  return `${cellRef(row, col)} ${cellText(old)}->${cellText(rows[row][col])}`
}

function addRow(ir: DocumentIr, op: Op) {
  const own = findSheet(ir, op.sheet ?? op.sheetName)
  const sheet = rowsOf(own)
  const place = placeForRow(sheet, givenRow(op), op)
  if (!place.isPrepared) for (const other of ir.sheets) if (other !== own) shiftSheet(other, own.name, place)
  for (const cell of addToRows(sheet, op, place).cells) checkNames(cell, sheetNames(ir))
  forgetResults(ir)
  return tellNewRow(sheet, place)
}

const rowsOf = ({ name, rows }: DocumentSheet): SheetRows => ({
  name,
  rows,
  areasOf: (formula) =>
    [...areasIn(withoutTexts(formula))].filter(
      ({ sheet = name }) => sheet.toLowerCase() === name.toLowerCase(),
    ),
})

/** Stands for a paragraph that goes at the end, so that the others keep their numbers until then. */
const REMOVED = '\0'

function replaceParagraph({ doc }: DocumentIr, op: Op): string {
  const places = doc.sections.flatMap((section) => [
    ...(section.heading
      ? [{ old: section.heading, put: (text: string) => (section.heading = text.replace(REMOVED, '')) }]
      : []),
    ...section.paragraphs.map((old, i) => ({ old, put: (text: string) => (section.paragraphs[i] = text) })),
  ])
  const { index, text, change } = replacedParagraph(
    op,
    places.map(({ old }) => old),
  )
  places[index].put(text || REMOVED)
  return change
}

/** At the end of the document, unless a place is named. */
function addParagraph({ doc }: DocumentIr, op: Op) {
  const { sections } = doc
  const given = checkedText(op.text, 'paragraph')
  const isNamed = isWish(op.after) || isWish(op.before)
  const isOnlyTable = sections.flatMap(({ paragraphs }) => paragraphs).filter(hasTable).length === 1
  const mayBeRow = isNamed || (isOnlyTable && !isWish(op.index) && !isWish(op.section))
  for (const { paragraphs } of mayBeRow ? sections : []) {
    for (const [i, paragraph] of paragraphs.entries()) {
      const grown = withTableRow(paragraph, op, given)
      if (!grown) continue
      paragraphs[i] = grown.lines.join('\n')
      return `row added to a table${tellPlace(grown.lines, grown.at)}`
    }
  }
  const before = textsOf(sections)
  const headings = headingsOf(sections)
  const placed = placedParagraph(op, before, {
    isHeading: (index) => headings[index],
    end: endOfSection(sections, op.section),
  })
  const at = belowHeader(before, placed.at)
  const isInTable = before.slice(Math.max(0, at - 1), at + 1).some(isTableRow)
  const text = (isInTable && asTableRow(placed.text)) || placed.text
  putText(sections, at, text)
  const change = `paragraph added${tellPlace(before.toSpliced(at, 0, text), at)}`
  return { change, from: at, last: at + textsOf(sections).length - before.length - 1 }
}

function setSlideTitle({ slides }: DocumentIr, op: Op): string {
  const index = slideIndex(op, slides)
  const old = slides[index].title
  slides[index].title = newSlideTitle(op)
  return `slide ${index + 1} title "${old}"->"${slides[index].title}"`
}

function setSlideBullets({ slides }: DocumentIr, op: Op): string {
  const index = slideIndex(op, slides)
  slides[index].bullets = newBullets(op)
  return `slide ${index + 1} has ${countNoun(slides[index].bullets.length, 'bullet')}`
}

function addSlide({ slides }: DocumentIr, op: Op) {
  const titles = slides.map(({ title }) => title)
  const at = wantedPlace(op, titles, 'slide') ?? slides.length
  const title = checkedText(op.title ?? 'New slide', 'slide title')
  slides.splice(at, 0, { title, bullets: newBullets(op), notes: checkedText(op.notes, 'notes') })
  return { change: `slide ${at + 1} added${tellPlace(titles.toSpliced(at, 0, title), at)}`, last: at }
}

function removeSlide({ slides }: DocumentIr, op: Op): string {
  const index = slideIndex(op, slides)
  if (slides.length === 1) refuse('a presentation needs at least one slide.')
  const [{ title }] = slides.splice(index, 1)
  return `slide ${index + 1} "${title}" removed`
}

function setTitle(ir: DocumentIr, op: Op): string {
  const old = ir.title
  ir.title = checkedTitle(op.title ?? op.value)
  return `title "${old}"->"${ir.title}"`
}
