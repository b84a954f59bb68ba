/** From a description that a model or a caller wrote to a `DocumentIr`, or to a sentence that says what to mend. */
import { holdsDrawing } from '../../common/diagrams/diagram-text.ts'
import { drawFence } from '../../common/diagrams/draw-fence.ts'
import { PRINT_THEME } from '../../common/diagrams/theme.ts'
import {
  type Cell,
  colIndex,
  type DocumentIr,
  type DocumentKind,
  type DocumentSection,
  type DocumentSheet,
  type DocumentSlide,
  KINDS,
} from '../../common/documents.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import { codeApart, codeIn } from '../../common/markdown.ts'
import { COUNTED, withoutBullet } from '../../common/marked-text.ts'
import { isRecord, itemsOf, recordOf } from '../../common/records.ts'
import { asText, oneLine } from '../../common/text.ts'
import { readFormula, soundFormula } from './formulas/formula-grammar.ts'
import { MAKES_NAMES, renameSheets } from './formulas/formulas.ts'
import { saysAll } from './titles.ts'

export const CAPS = {
  sheets: 10,
  rows: 500,
  cols: 50,
  slides: 100,
  paragraphs: 500,
  /** These four in characters. */
  text: 2000,
  code: 20_000,
  table: 100_000,
  title: 200,
}

const MAX_SHEET_NAME = 31
const MAX_FORMAT = 50

export function refuse(sentence: string): never {
  throw new StatusError(400, sentence)
}

export function validateSpec(kind: unknown, spec: unknown, title: unknown, isStored = false): DocumentIr {
  if (!isKind(kind)) refuse(`kind must be one of ${KINDS.join(', ')}.`)
  const ir: DocumentIr = {
    version: 1,
    kind,
    title: checkedTitle(title),
    doc: { sections: [] },
    sheets: [],
    slides: [],
  }
  if (!isRecord(spec)) refuse('spec must be a JSON object describing the document.')
  if (kind === 'docx') ir.title = shownTitle(ir.title, spec)
  const content = contentOf(kind, spec)
  if (kind === 'xlsx') ir.sheets = checkedSheets(content, isStored ? plainCell : normCell)
  if (kind === 'docx') ir.doc.sections = checkedSections(content)
  if (kind === 'pptx') ir.slides = checkedSlides(content)
  if (!isStored) checkDrawings(ir)
  return ir
}

/** The sheets, sections or slides of a description. */
function contentOf(kind: DocumentKind, spec: Record<string, unknown>): unknown {
  const doc = recordOf(spec.doc)
  if (kind === 'xlsx') return spec.sheets ?? doc.sheets
  return kind === 'docx' ? (doc.sections ?? spec.sections) : spec.slides
}

/** Whether a description says anything of what the document holds. */
export function hasContent(kind: DocumentKind, spec: unknown): boolean {
  const content = isRecord(spec) && contentOf(kind, spec)
  return Array.isArray(content) && content.length > 0
}

/** A document that is stored already. What earlier versions let into it must not refuse an edit of something else. */
export const validateIr = (ir: DocumentIr) => validateSpec(ir.kind, ir, ir.title, true)

export const isKind = (kind: unknown): kind is DocumentKind => KINDS.includes(kind as DocumentKind)

export function checkedTitle(value: unknown): string {
  const title = oneLine(plainText(value, 'title'))
  if (!title) refuse('title is required.')
  if (title.length > CAPS.title) refuse(`title is longer than ${CAPS.title} characters.`)
  return title
}

/** A title within the description is meant to be read, unless the document's own says all of it. */
function shownTitle(title: string, { doc, ...spec }: Record<string, unknown>): string {
  const wished = recordOf(doc).title ?? spec.title
  return wished && !saysAll(title, asText(wished)) ? checkedTitle(wished) : title
}

/** `what` names the field in a refusal. */
export function checkedText(value: unknown, what: string): string {
  const text = plainText(value, what).trim()
  if (codeIn(text) !== undefined) return withinLength(text, what, CAPS.code)
  withinLength(text.replace(TABLE_ROWS, ''), what)
  return withinLength(text, what, CAPS.table)
}

/** A table may have any number of them, and each is as short as a line. */
const TABLE_ROWS = /^ *\|.{1,2000}\| *$/gm

/** A record, also in a list, would stand in the file as "[object Object]". */
function plainText(value: unknown, what: string): string {
  if ([value].flat(Infinity).some(isRecord)) refuse(`${what} must be a text.`)
  return String(value ?? '')
}

function withinLength(text: string, what: string, most = CAPS.text): string {
  if (text.length > most) refuse(`${what} is longer than ${most} characters.`)
  return text
}

/** Asked before a sheet grows to that size. */
export function checkSheetSize(name: string, rows: number, cols: number): void {
  if (rows > CAPS.rows) refuse(`sheet "${name}" has more than ${CAPS.rows} rows.`)
  if (cols > CAPS.cols) refuse(`sheet "${name}" has more than ${CAPS.cols} columns.`)
}

/** `=SUM(Stock[Qty])` or `=[Plan.xlsx]May!B2`: as texts they would stand where a result is wanted. */
const TABLE_OR_FILE = /^=(?![=> ]).*(?:[\p{L}\d_]\[+[#@\p{L}]|\[@|\[[^[\]]+\][^[\]!]*!)/su

export function normCell(cell: unknown): Cell {
  const normal = plainCell(cell)
  const { v, f } = normal
  if (!f && typeof v === 'string' && TABLE_OR_FILE.test(v))
    refuse(`${v} names a table or another file. Name cells of this one, such as B2:B5.`)
  return normal
}

/** What begins with "=" and is no formula is a text. */
function plainCell(cell: unknown): Cell {
  const given = typeof cell === 'string' && cell.startsWith('=') ? { v: 0, f: cell } : cell
  const { v, f, numFmt, fmt } = isRecord(given) ? given : ({ v: given } as Record<string, unknown>)
  const normal: Cell = { v: typeof v === 'object' ? plainText(v, 'a cell') : (v ?? '') }
  if (f !== undefined) {
    if (typeof f !== 'string') refuse('a formula must be a string starting with "=".')
    if (!f.startsWith('=')) refuse('a formula must start with "=" (e.g. "=SUM(A1:A3)").')
    const formula = soundFormula(f)
    if (!formula) return { v: withinLength(f, 'cell text') }
    normal.f = formula
  }
  if (numFmt !== undefined) normal.numFmt = checkedText(numFmt, 'numFmt').slice(0, MAX_FORMAT)
  if (fmt === 'date') normal.fmt = fmt
  if (typeof normal.v === 'string') withinLength(normal.v, 'cell text')
  return normal
}

/** A formula that names what is not there would show an error, or make a file that programs want to repair. */
export function checkNames({ f }: Cell, sheets: string[], names: string[] = []): void {
  const found = f && readFormula(f)
  if (!found) return
  const isIn = (list: string[]) => (name: string) =>
    list.some((other) => other.toLowerCase() === name.toLowerCase())
  const unknown = found.sheets.filter((name) => !isIn(sheets)(name))
  const sheet = unknown.flatMap((name) => name.split(':')).find((name) => !isIn(sheets)(name))
  if (sheet) refuse(`${f} names a sheet "${sheet}", which is not there. Sheets: ${sheets.join(', ')}.`)
  const name = !MAKES_NAMES.test(f) && found.names.find((name) => !isIn(names)(name))
  if (name) refuse(`${f} names "${name}", which is not there. Name the cells, such as B3.`)
}

/** "B3" is column 1 and row 2. */
export function parseRef(ref: unknown): { col: number; row: number } {
  const [, letters, digits] = /^\$?([a-z]+)\$?(\d+)$/i.exec(asText(ref).trim()) ?? []
  if (!letters) refuse(`bad cell reference "${asText(ref)}" (use e.g. B3).`)
  return { col: colIndex(letters), row: Number(digits) - 1 }
}

/**
 * What a slide says below its title, under whatever name a model gives it. Points within a point come indented or as a list
 * within the list, and are kept with two blanks for each level.
 */
export function slideBullets(fields: Record<string, unknown>): string[] {
  const bullets = fields.bullets || []
  // "[" begins a list that was written as a text.
  const isText = typeof bullets === 'string' && !bullets.startsWith('[')
  const given = isText ? linesOf(bullets, BEFORE_POINT) : listOf(bullets, 'slide bullets must be an array.')
  const texts = [...given, ...otherTexts(fields, ['title', 'bullets', 'notes'], BEFORE_POINT)]
  const points = texts.flatMap((text) => pointsIn(text))
  return points.map((point, i) => {
    const text = withoutBullet(checkedText(point, 'bullet'))
    const outer = points.slice(0, i).map(indentOf)
    const level = new Set(outer.filter((indent) => indent < indentOf(point))).size
    return text && '  '.repeat(level) + text
  })
}

const BEFORE_POINT = /\s*\n/
const POINT = `(?:[-*•]|${COUNTED}) `
const INNER_POINT = new RegExp(String.raw`\n *${POINT}`)
const BEGINS_AS_POINT = new RegExp(`^ *${POINT}`)
const indentOf = (text: string) => text.search(/\S|$/)

function pointsIn(given: unknown, indent = ''): string[] {
  if (Array.isArray(given)) return given.flatMap((text) => pointsIn(text, `${indent}  `))
  const text = indent + plainText(given, 'bullet')
  if (!INNER_POINT.test(text) || codeIn(text) !== undefined) return [text]
  const [first, ...others] = text.split(BEFORE_POINT)
  // What a point without a mark counts up is part of it.
  const deeper = BEGINS_AS_POINT.test(first) ? '' : '  '
  return [first, ...others.map((line) => deeper + line)]
}

function checkedSheets(value: unknown, cellOf: typeof normCell): DocumentSheet[] {
  const sheets = someOf(value, 'spec.sheets must list at least one sheet.')
  if (sheets.length > CAPS.sheets) refuse(`at most ${CAPS.sheets} sheets.`)
  const given = sheets.map((sheet, i) => {
    if (!isRecord(sheet)) refuse(`sheet ${i + 1} is not an object.`)
    return plainText(sheet.name, 'a sheet name') || `Sheet${i + 1}`
  })
  const names = ownNames(given)
  const checked = sheets.map((sheet, i) => {
    const name = names[i]
    const fields = sheet as Record<string, unknown>
    const rows = listOf(fields.rows, `sheet "${name}" needs a rows array.`)
    // Whether the formulas count them as a row, only their author knows.
    if (itemsOf(fields.headers ?? fields.columns).some((header) => typeof header === 'string'))
      refuse(`sheet "${name}" has its headers apart. Write them as the first of its rows.`)
    checkSheetSize(name, rows.length, 0)
    return { name, rows: rows.map((row) => checkedRow(row, name, cellOf)) }
  })
  const renamed = new Map(
    [given.map((name) => name.toLowerCase()), given].flatMap((all) => all.map((name, i) => [name, names[i]])),
  )
  if (given.join() !== names.join()) renameInFormulas(checked, renamed)
  return checked
}

/** Office programs take no longer names, and "budget" beside "Budget" neither. These are told apart by a number. */
function ownNames(names: string[]): string[] {
  const isShort = ({ length }: string) => length <= MAX_SHEET_NAME
  const lower = names.map((name) => name.toLowerCase())
  const taken = new Set(lower.filter(isShort))
  return names.map((name, i) =>
    isShort(name) && lower.indexOf(lower[i]) === i ? name : freeSheetName(name, taken),
  )
}

/** The name, shortened and numbered until nothing in `taken` is like it. It is taken from then on. */
export function freeSheetName(wanted: string, taken: Set<string>): string {
  let name = wanted.slice(0, MAX_SHEET_NAME)
  for (let number = 2; taken.has(name.toLowerCase()); number++) {
    const end = ` (${number})`
    name = wanted.slice(0, MAX_SHEET_NAME - end.length).trimEnd() + end
  }
  taken.add(name.toLowerCase())
  return name
}

function renameInFormulas(sheets: DocumentSheet[], renamed: Map<string, string>): void {
  const nameOf = (sheet: string) =>
    renamed.get(sheet) ?? renamed.get(sheet.toLowerCase()) ?? (sheet.includes(':') ? undefined : sheet)
  for (const cell of sheets.flatMap(({ rows }) => rows.flat()))
    if (cell.f) cell.f = renameSheets(cell.f, nameOf)
}

function checkedRow(row: unknown, sheet: string, cellOf: typeof normCell): Cell[] {
  const cells = listOf(row, `a row in "${sheet}" is not an array.`)
  checkSheetSize(sheet, 0, cells.length)
  return Array.from(cells, cellOf)
}

function checkedSections(value: unknown): DocumentSection[] {
  let count = 0
  return someOf(value, 'spec.doc.sections must list at least one section.').map((section) => {
    const fields = recordOf(section)
    const heading = checkedText(fields.heading ?? fields.title, 'heading')
    const given = listOf(fields.paragraphs ?? [], 'section paragraphs must be an array.')
    const others = otherTexts(fields, ['heading', 'title', 'paragraphs'], BEFORE_PARAGRAPH, TABLES)
    const paragraphs = [...given, ...others].map(checkedParagraph)
    count += paragraphs.flatMap(blocksOf).length
    if (count > CAPS.paragraphs) refuse(`at most ${CAPS.paragraphs} paragraphs.`)
    return { heading, paragraphs }
  })
}

/** It stays one text, by which its author counts in later edits. Only the file has a paragraph for each block. */
function checkedParagraph(value: unknown): string {
  const text = withoutEnds(plainText(value, 'paragraph'))
  for (const block of blocksOf(text)) checkedText(block, 'paragraph')
  return text
}

/** Texts that may be a drawing. */
const blocksIn = ({ doc, slides }: DocumentIr): string[] => [
  ...doc.sections.flatMap(({ paragraphs }) => paragraphs).flatMap(blocksOf),
  ...slides.flatMap(({ bullets }) => bullets),
]

/** A chart that cannot be drawn would stand in the file as its code. Those of `before` are let be. */
export function checkDrawings(ir: DocumentIr, before?: DocumentIr): void {
  const known = before && blocksIn(before)
  for (const block of blocksIn(ir)) {
    if (known?.includes(block) || !holdsDrawing(block)) continue
    if (ir.kind === 'pptx') refuse(NO_DRAWING)
    try {
      drawFence(block, codeIn(block) ?? '', PRINT_THEME)
    } catch (error) {
      refuse(`a drawing cannot be made: ${errorText(error)}. Mend it, or give its numbers as a table.`)
    }
  }
}

export const NO_DRAWING = 'this file takes no chart or diagram: write its numbers as a text or a table.'

/** What empty lines part in the text of one paragraph. */
export const blocksOf = (text: string): string[] => partsOf(text, /\n\s*\n/).map(withoutEnds)

/** The blanks before a point tell to which one it belongs. */
const INNER_ITEM = new RegExp(`^ +(?=${POINT})`)
const withoutEnds = (text: string): string => (INNER_ITEM.exec(text)?.[0] ?? '') + text.trim()

function checkedSlides(value: unknown): DocumentSlide[] {
  const slides = someOf(value, 'spec.slides must list at least one slide.')
  if (slides.length > CAPS.slides) refuse(`at most ${CAPS.slides} slides.`)
  return slides.map(recordOf).map((fields) => ({
    title: checkedText(fields.title, 'slide title') || refuse('every slide needs a title.'),
    bullets: slideBullets(fields),
    notes: checkedText(fields.notes, 'notes'),
  }))
}

/** The parts of a text; a block of code stays whole. */
export const partsOf = (text: string, between: RegExp) =>
  codeApart(text)
    .flatMap((piece, i) => (i % 2 ? piece : piece.split(between)))
    .filter((part) => part.trim() || !text)

/** Where models put a text that belongs elsewhere. */
export const TEXT_FIELDS = ['subtitle', 'content', 'text', 'body', 'points', 'items', 'bullets']

/** How a slide or a section looks is the studio's affair. */
export const LOOKS = ['layout', 'style', 'theme', 'type']

const TABLES = ' A paragraph may be a Markdown table.'

/** An indented line belongs to the one above, as in a list within a list. */
const BEFORE_PARAGRAPH = /\s*\n(?=\S)/

const linesOf = (text: string, between = /\s*\n\s*/) => partsOf(text.trim(), between)

/** Nothing that a model wrote is left out in silence. Each line of a text becomes a text of its own. */
function otherTexts(
  fields: Record<string, unknown>,
  known: string[],
  between?: RegExp,
  advice = '',
): unknown[] {
  return Object.entries(fields).flatMap(([name, value]) => {
    if (known.includes(name) || LOOKS.includes(name) || !value) return []
    if (TEXT_FIELDS.includes(name)) return typeof value === 'string' ? linesOf(value, between) : value
    return holdsText(value) ? refuse(`unknown field "${name}". Use ${known.join(', ')}.${advice}`) : []
  })
}

/** A list, or a text of several words, be it inside of a record: `{ headers: […], rows: […] }`. */
const holdsText = (value: unknown): boolean =>
  typeof value === 'string'
    ? value.includes(' ')
    : Array.isArray(value) || Object.values(recordOf(value)).some(holdsText)

export const listOf = (value: unknown, refusal: string): unknown[] =>
  Array.isArray(value) ? value : refuse(refusal)

/** A list that is not empty. */
export const someOf = (value: unknown, refusal: string): unknown[] =>
  Array.isArray(value) && value.length ? value : refuse(refusal)
