/** Edits as models write them, for the studio's own documents as for files that somebody else made. */
import { type Cell, type DocumentKind, dayNumber, dayText } from '../../common/documents.ts'
import { isRecord } from '../../common/records.ts'
import { asText, countNoun, cutLine, safeJson } from '../../common/text.ts'
import { DAY } from '../../common/time.ts'
import {
  checkedText,
  LOOKS,
  listOf,
  normCell,
  parseRef,
  refuse,
  slideBullets,
  someOf,
  TEXT_FIELDS,
} from './model.ts'

export type Op = Record<string, unknown>

/** Each edit with the one kind of document that it works on. */
const KIND_OF = {
  set_cell: 'xlsx',
  add_row: 'xlsx',
  replace_paragraph: 'docx',
  add_paragraph: 'docx',
  set_slide_title: 'pptx',
  set_slide_bullets: 'pptx',
  add_slide: 'pptx',
  remove_slide: 'pptx',
  set_title: undefined,
} satisfies Record<string, DocumentKind | undefined>

type OpName = keyof typeof KIND_OF

const SLIDE = ['index', 'slide']
const PLACE = ['after', 'before', 'index']

/** What an edit takes. Some of it may have several names; of `needs` it must have one each, or it would empty its place. */
const FIELDS: Record<OpName, { needs?: string[][]; knows: string[] }> = {
  set_cell: {
    needs: [['value', 'v', 'formula', 'f']],
    knows: ['sheet', 'sheetName', 'cell', 'row', 'col', 'numFmt'],
  },
  add_row: { needs: [['row', 'values', 'cells']], knows: ['sheet', 'sheetName', 'after', 'before'] },
  replace_paragraph: {
    needs: [
      ['text', 'value'],
      ['find', 'index', 'paragraph'],
    ],
    knows: [],
  },
  add_paragraph: { needs: [['text']], knows: [...PLACE, 'section'] },
  set_slide_title: { knows: [...SLIDE, 'title', 'text'] },
  set_slide_bullets: { knows: [...SLIDE, 'bullets', ...TEXT_FIELDS] },
  add_slide: { knows: [...PLACE, 'title', 'notes', 'bullets', ...TEXT_FIELDS, ...LOOKS] },
  remove_slide: { knows: SLIDE },
  set_title: { knows: ['title', 'value'] },
}

/** A change that gave another number to what stood at `from`, counted from 0, and to all behind it. */
interface Insertion {
  change: string
  from: number
}

/** What each edit does to a document, and how it tells the change. */
export type Operations<Target> = Record<OpName, (target: Target, op: Op) => string | Insertion>

const KIND_WORDS = { xlsx: 'a spreadsheet', docx: 'a Word document', pptx: 'slides' }
/** Characters of a paragraph that a change quotes. */
const QUOTED = 40
const QUOTED_WHOLE = 400

/** Applies these edits in their order and tells them in one line. */
export function runOps<Target>(
  kind: DocumentKind,
  list: unknown,
  operations: Operations<Target>,
  target: Target,
): string {
  const given = typeof list === 'string' ? safeJson(list) : list
  const edits = isRecord(given) ? [given] : given
  const ops = someOf(edits, 'ops must be a non-empty array of edits.').map((op) => checkedOp(kind, op))
  const moved: Place[] = []
  const changes = ops.map(({ name, op }) => {
    checkMoved(name, op, moved)
    const told = operations[name](target, op)
    if (typeof told === 'string') return told
    moved.push({ sheet: op.sheet ?? op.sheetName, number: told.from })
    return told.change
  })
  return `${countNoun(changes.length, 'change')}: ${changes.join('; ')}`
}

interface Place {
  sheet?: unknown
  number: number
}

/** Whether a model has counted what the same call adds, nobody knows: the wrong cell or paragraph would be written over. */
function checkMoved(name: OpName, op: Op, moved: Place[]): void {
  const place = moved.length && numberedPlace(name, op)
  if (!place) return
  const [sheet, ...sheets] = [place, ...moved].map(({ sheet }) => asText(sheet).toLowerCase())
  const isMoved = moved.some(
    ({ number }, i) => number <= place.number && (!sheet || !sheets[i] || sheet === sheets[i]),
  )
  if (isMoved)
    refuse(
      `${name} names a place by its number, which may be another since something was added above it. Do it in a call of its own.`,
    )
}

/** The place that an edit names by a number, if it does. */
function numberedPlace(name: OpName, op: Op): Place | undefined {
  if (name === 'set_cell') {
    const { sheet, row } = cellPlace(op)
    return { sheet, number: row }
  }
  const wish =
    name === 'replace_paragraph' ? op.find == null && (op.index ?? op.paragraph) : (op.after ?? op.before)
  const number = name === 'add_paragraph' ? (wish ?? op.index) : wish
  if (!['replace_paragraph', 'add_paragraph', 'add_row'].includes(name) || !/^\d+$/.test(asText(number)))
    return
  return { sheet: op.sheet ?? op.sheetName, number: Number(number) - (name === 'add_row' ? 1 : 0) }
}

function checkedOp(documentKind: DocumentKind, given: unknown): { name: OpName; op: Op } {
  if (!isRecord(given)) refuse('each op must be an object.')
  const op = withName(given)
  const wanted = asText(op.op ?? op.type)
  const name = (wanted === 'set_paragraph' ? 'replace_paragraph' : wanted) as OpName
  if (!Object.hasOwn(KIND_OF, name)) {
    const names = Object.keys(KIND_OF)
    refuse(`unknown edit op "${wanted}". Give "op" as ${names.slice(0, -1).join(', ')} or ${names.at(-1)}.`)
  }
  const kind = KIND_OF[name] ?? documentKind
  if (kind !== documentKind) refuse(`${name} only works on ${KIND_WORDS[kind]}.`)
  checkFields(name, op)
  return { name, op }
}

/** `{ find: "old", replace: "new" }` would take the old words out, and a place that is passed over is the wrong one. */
function checkFields(name: OpName, op: Op): void {
  const { needs = [], knows } = FIELDS[name]
  const known = [...needs.flat(), ...knows]
  const other = Object.keys(op).find(
    (field) => !['op', 'type', ...known].includes(field) && op[field] != null && op[field] !== '',
  )
  if (!other) return
  const missing = needs.find((names) => !names.some((field) => field in op))
  refuse(
    `${name} knows no "${other}". It ${missing ? `needs "${missing[0]}"` : `takes ${known.join(', ')}`}.`,
  )
}

/** Small models also write `{ set_cell: { cell, value } }`. */
function withName(op: Op): Op {
  const [[name, fields] = []] = Object.entries(op)
  return name && Object.hasOwn(KIND_OF, name) && isRecord(fields) ? { op: name, ...fields } : op
}

/** The sheet of that name, or of that place in the list. */
export function findNamed<T extends { name: string }>(sheets: T[], ref: unknown): T {
  const wanted = asText(ref)
  const named = sheets.find(({ name }) => name.toLowerCase() === wanted.toLowerCase())
  const names = sheets.map(({ name }) => name).join(', ')
  return named ?? sheets[Number(wanted)] ?? refuse(`no sheet "${wanted}". Sheets: ${names}.`)
}

const SHEET_AND_CELL = /^(?:'((?:[^']|'')+)'|([^!]+))!([^!]+)$/

/** Which cell is meant. It may name its sheet too, as `Budget!B3`. */
export function cellPlace(op: Op): { sheet: unknown; row: number; col: number } {
  const [, quoted, bare, cell] = SHEET_AND_CELL.exec(asText(op.cell).trim()) ?? []
  const { row, col } = op.cell
    ? parseRef(cell ?? op.cell)
    : { row: Number(op.row) - 1, col: Number(op.col) - 1 }
  if (![row, col].every((place) => place >= 0 && Math.floor(place) === place))
    refuse('set_cell needs a cell like B3, or row and col.')
  return { sheet: op.sheet ?? op.sheetName ?? quoted?.replaceAll("''", "'") ?? bare, row, col }
}

/**
 * What stands in a cell after an edit. Models write numbers and dates as texts: where one replaces a number or a
 * date, or continues a column of them, it becomes one that formulas can use.
 */
export function newCell(op: Op, old: Cell, above?: Cell): Cell {
  const value = op.value ?? op.v
  const f = op.formula ?? op.f
  if (f != null) {
    const cell = normCell({ v: value ?? 0, f, numFmt: op.numFmt })
    return cell.f
      ? shownLike(old, cell)
      : refuse(`${f} is no formula. Write it as in English Excel, such as =SUM(B2:B5).`)
  }
  const like = old.v === '' && !old.f ? above : old
  const typed = typeof value === 'string' && like ? typedCell(value.trim(), like) : undefined
  return shownLike(like, typed ?? normCell(value))
}

/** Where a number or a formula takes the place of a number, 0.15 stays 15%. */
function shownLike(old: Cell | undefined, cell: Cell): Cell {
  const isNumber = typeof old?.v === 'number' && typeof cell.v === 'number'
  return isNumber && old.numFmt ? { numFmt: old.numFmt, ...cell } : cell
}

/** A cell of a new row, given as a value or as a record. */
export const newRowCell = (value: unknown, above?: Cell): Cell =>
  isRecord(value) ? normCell(value) : newCell({ value }, { v: '' }, above)

export const givenRow = (op: Op): unknown[] =>
  listOf(op.row ?? op.values ?? op.cells ?? [], 'add_row needs a row array.')

/** Of cells up to a row, or of a table's column, as in `SUBTOTAL(109,Stock[Qty])`. */
const SUM_OF_COLUMN =
  /^=(?:SUM|SUBTOTAL)\((?:\d+,)?(?:\$?[A-Z]+\$?\d+:\$?[A-Z]+\$?(\d+)|[\p{L}\w.]*\[[^\][]+\])\)$/iu

/** Whether a formula sums up cells that end right above it, as those of its table do. Its row counts from 0. */
export function sumsColumnAbove(formula: string, row: number): boolean {
  const [sum, last = String(row)] = SUM_OF_COLUMN.exec(formula) ?? []
  return !!sum && last === String(row)
}

/** Of fewer words some may stand in both by chance. */
const FEWEST_REPEATED = 4

const NUMBER = /^[+-]?\d+(\.\d+)?$/
/** Half of Europe writes thirteen hundred like that. */
const THOUSANDS = /^[+-]?[1-9]\d{0,2}\.\d{3}$/
export const PERCENTAGE = /^[+-]?\d+(\.\d+)? ?%$/
/** An amount with a currency or separators, which mean one thing here and another there. 00123 is a code. */
const WRITTEN_NUMBER = /^[-+$€£¥\s]*(?!0\d)\d{1,3}([.,' ]?\d{3})*([.,]\d+)?[%$€£¥\s]*$/
/** A day whose month stands here in one place and there in another. */
const WRITTEN_DAY = /^\d{1,4}([./-])\d{1,2}\1\d{1,4}\.?$/
const MOMENT = /^(?=\d)(\d{4}-\d\d-\d\d)?[ T]?(?:(\d\d?):(\d\d)(?::(\d\d))?)?$/

/** A text as what it would become for somebody who typed it where `like` stands; nothing when it stays a text. */
function typedCell(text: string, { v, fmt, numFmt = '' }: Cell): Cell | undefined {
  if (typeof v === 'boolean')
    return /^(true|false)$/i.test(text) ? { v: text.toLowerCase() === 'true' } : undefined
  if (typeof v !== 'number' || !text) return
  const moment = fmt === 'date' || /h/i.test(numFmt) ? momentIn(text) : undefined
  if (moment !== undefined) return { v: moment, ...(moment >= 1 && fmt && { fmt }) }
  if (fmt && WRITTEN_DAY.test(text))
    refuse(`"${text}" would be a text among dates. Give the day as 2026-12-31.`)
  checkThousands(text)
  if (NUMBER.test(text)) return { v: Number(text) }
  if (PERCENTAGE.test(text) && numFmt.includes('%')) return { v: parseFloat(text) / 100 }
  checkAmount(text)
}

/** Formulas pass over amounts that are written as texts. */
export function checkAmount(text: string): void {
  if (WRITTEN_NUMBER.test(text))
    refuse(`"${text}" would be a text among numbers. Give the bare number, such as 1234.5.`)
}

export function checkThousands(text: string): void {
  if (!THOUSANDS.test(text)) return
  const [fraction, whole] = [`${text}0`, text.replace('.', '')]
  refuse(
    `"${text}" may mean two numbers. Give it as a number and not as a text, or as ${fraction} or ${whole}.`,
  )
}

function momentIn(text: string): number | undefined {
  const found = MOMENT.exec(text)
  if (!found) return
  const [, day, ...time] = found
  if (day && dayText(dayNumber(day)) !== day) refuse(`${day} is no day of the calendar.`)
  const [hours, minutes, seconds] = time.map((part) => Number(part ?? 0))
  return (day ? dayNumber(day) : 0) + ((hours * 60 + minutes) * 60 + seconds) * (1000 / DAY)
}

/**
 * With `find`, only these words of a paragraph are exchanged. Otherwise it is named by its number through the whole
 * document, in which headings count, and gets a new text.
 */
export function replacedParagraph(op: Op, texts: string[]): { index: number; text: string; change: string } {
  const place = op.find == null ? undefined : placeOf(op, texts)
  const index = place?.index ?? Number(op.index ?? op.paragraph ?? 0)
  const old = texts[index] ?? refuse(`no paragraph ${index}. This document has ${texts.length} paragraphs.`)
  const words = checkedText(op.text ?? op.value, 'paragraph')
  const text = place ? exchanged(old, place.found, words) : tabsBefore(op, old) + words
  const was = `paragraph ${index} "${(place?.found ?? old).slice(0, QUOTED)}"`
  if (!text.trim()) return { index, text, change: `${was} removed` }
  // Only the whole of it shows whether the right words were exchanged.
  const now = place && text !== words ? `, now "${cutLine(text, QUOTED_WHOLE)}"` : ''
  return { index, text, change: `${was}->"${words.slice(0, QUOTED)}"${now}` }
}

/** In front of a table's row they stand for empty cells. */
const tabsBefore = (op: Op, old: string) =>
  old.startsWith('\t') ? /^\t*/.exec(asText(op.text ?? op.value))![0] : ''

/** Some models give the whole new paragraph where only the new words are wanted. */
function exchanged(old: string, found: string, words: string): string {
  const start = old.indexOf(found)
  const [before, after] = [old.slice(0, start), old.slice(start + found.length)]
  const isWhole = words.startsWith(before) && words.endsWith(after)
  if (!isWhole && repeats(words, found, after))
    refuse(
      `"${found}" is only a part of that paragraph, and your text repeats what follows it. Give all the old words in find, or index and text for the whole paragraph.`,
    )
  return isWhole ? words : before + words + after
}

/** Whether a text says most of what follows again, beside the words that it takes the place of. */
function repeats(text: string, found: string, after: string): boolean {
  const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []
  const [own, old, next] = [text, found, after].map(wordsOf)
  for (const word of old) if (own.includes(word)) own.splice(own.indexOf(word), 1)
  const again = next.filter((word) => own.includes(word)).length
  return next.length >= FEWEST_REPEATED && again > next.length / 2
}

/** Of several places the one in the paragraph that is named too. */
function placeOf({ find, index: wanted }: Op, texts: string[]): { index: number; found: string } {
  const words = checkedText(find, 'find') || refuse('find needs some words of the old paragraph.')
  const pattern = patternOf(words)
  const all = texts.flatMap((text, index) => (text.match(pattern) ?? []).map((found) => ({ index, found })))
  const named = all.filter(({ index }) => index === Number(wanted ?? Number.NaN))
  const places = named.length ? named : all
  const exact = places.filter(({ index, found }) => found.length === texts[index].length)
  const [place, another] = exact.length === 1 ? exact : places
  if (!place) refuse(`no paragraph says "${words}". Copy some words as they stand there.`)
  if (another) {
    const all = [...new Set(places.map(({ index }) => index))]
    const more = all.length > 1 ? ', or its index too' : ''
    refuse(
      `"${words}" stands more than once, in paragraph ${all.join(', ')}. Give more of the words around it${more}.`,
    )
  }
  return place
}

export function hasWords(find: unknown, texts: string[]): boolean {
  const pattern = patternOf(asText(find))
  return texts.some((text) => text.search(pattern) >= 0)
}

/** Models write straight quotes where a document has curved ones, and other blanks. */
export const patternOf = (words: string, flags = 'g') =>
  new RegExp(
    words
      .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
      .replace(/\s+/g, '\\s+')
      .replace(/['‘’]/g, "['‘’]")
      .replace(/["“”„]/g, '["“”„]'),
    flags,
  )

/** From 0. */
export function slideIndex(op: Op, slides: unknown[]): number {
  const index = Number(op.index ?? op.slide ?? 0)
  return index in slides ? index : refuse(`no slide ${index + 1}.`)
}

export const newSlideTitle = (op: Op): string =>
  checkedText(op.title ?? op.text, 'slide title') || refuse('a slide needs a title.')

/** Also what a model calls otherwise. */
export const newBullets = (op: Op): string[] =>
  slideBullets(Object.fromEntries(['bullets', ...TEXT_FIELDS].map((name) => [name, op[name]])))
