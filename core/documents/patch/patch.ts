/**
 * Edits of an Office file that somebody else made: each changes its own spot there, and nothing else. Those of the
 * studio's own documents stand in `edits/own-documents.ts`.
 */
import { holdsDrawing } from '../../../common/diagrams/diagram-text.ts'
import type { DocumentIr } from '../../../common/documents.ts'
import { type Operations, runOps } from '../edits/operations.ts'
import type { Notes } from '../footnotes.ts'
import { readOfficeParts } from '../import.ts'
import { checkedTitle, NO_DRAWING, refuse } from '../model.ts'
import { addParagraph } from './add-paragraph.ts'
import { calculateAnew } from './calculate-anew.ts'
import { putFootnotes, withoutFootnotes } from './footnotes.ts'
import { OfficePackage } from './package.ts'
import { addSlide, removeSlide } from './slide-list.ts'
import { setSlideBullets, setSlideTitle } from './slides.ts'
import { openText, replaceParagraph, saveText, type WordText } from './word.ts'
import { addRow, type Book, openBook, setCell } from './workbook.ts'

interface Patch {
  file: OfficePackage
  title: string
  /** Opened by the first change of a cell, or of a paragraph. */
  book?: Book
  text?: WordText
  /** New footnotes, which wait until all edits are made. */
  notes: Notes
}

const bookOf = (patch: Patch): Book => (patch.book ??= openBook(patch.file))
const textOf = (patch: Patch): WordText => (patch.text ??= openText(patch.file))

const OPERATIONS: Operations<Patch> = {
  set_cell: (patch, op) => setCell(bookOf(patch), op),
  add_row: (patch, op) => addRow(bookOf(patch), op),
  replace_paragraph: (patch, op) =>
    withoutFootnotes(op, patch.notes, (own) => replaceParagraph(patch.file, textOf(patch), own)),
  add_paragraph: (patch, op) => withoutFootnotes(op, patch.notes, (own) => addParagraph(textOf(patch), own)),
  set_slide_title: ({ file }, op) => setSlideTitle(file, op),
  set_slide_bullets: ({ file }, op) => setSlideBullets(file, op),
  add_slide: ({ file }, op) => addSlide(file, op),
  remove_slide: ({ file }, op) => removeSlide(file, op),
  /** The file gets another name. */
  set_title(patch, op) {
    const old = patch.title
    patch.title = checkedTitle(op.title ?? op.value)
    return `title "${old}"->"${patch.title}"`
  },
}

/** The file with these edits, as a document too, and one line that tells them. */
export function patchOffice(
  bytes: Uint8Array,
  { kind, title }: Pick<DocumentIr, 'kind' | 'title'>,
  ops: unknown,
) {
  // The old words may be the code of one.
  const given = JSON.stringify(ops, (name, value) => (name === 'find' ? undefined : value))
  if (holdsDrawing(given ?? '')) refuse(NO_DRAWING)
  const patch: Patch = { file: new OfficePackage(bytes), title, notes: new Map() }
  const diff = runOps(kind, ops, OPERATIONS, patch)
  const { file, book, notes } = patch
  const text = notes.size ? textOf(patch) : patch.text
  const results = book ? calculateAnew(file, book, book) : ''
  if (text) {
    saveText(file, text)
    putFootnotes(file, text.part, notes)
  }
  return {
    bytes: file.toBytes(),
    ir: { ...readOfficeParts(file.parts, kind), title: patch.title },
    diff: diff + results,
  }
}
