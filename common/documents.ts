import { type FileMeta, fileNameOf } from './files.ts'
import { asText } from './text.ts'
import { DAY } from './time.ts'
import { timeText } from './written/times.ts'

export const KINDS = ['docx', 'xlsx', 'pptx'] as const
export type DocumentKind = (typeof KINDS)[number]

export interface Cell {
  /** A number, a boolean or a text, which is empty in an empty cell; for a formula its last result, 0 when unknown. */
  v: unknown
  /** A formula, with its "=". */
  f?: string
  numFmt?: string
  /** The number counts days. */
  fmt?: 'date'
}

export interface DocumentSheet {
  name: string
  /** Row 5 of the sheet is the fifth, also where others are empty. */
  rows: Cell[][]
  /** How far a file that was taken over goes, where `rows` hold only its beginning. */
  size?: { rows: number; cols: number }
  isHidden?: boolean
}

export interface DocumentSection {
  heading: string
  paragraphs: string[]
  /** How many paragraphs there are, where `paragraphs` hold only the first. */
  count?: number
}

export interface DocumentSlide {
  title: string
  bullets: string[]
  notes: string
}

/** What a file is written from, and what edits change. Only the collection of its kind is filled. */
export interface DocumentIr {
  version: 1
  kind: DocumentKind
  title: string
  doc: { sections: DocumentSection[] }
  sheets: DocumentSheet[]
  slides: DocumentSlide[]
}

export interface DocumentVersion {
  version: number
  /** The upload that holds the file. */
  fileId: string
  size: number
  at: number
  note: string
  ir: DocumentIr
}

interface DocumentFacts {
  id: string
  kind: DocumentKind
  title: string
  /**
   * The extension of a file that somebody else made and that was taken over, such as "xlsm". Edits change that file
   * itself. Without it, each version is written anew from its `ir`.
   */
  takenOver?: string
  /** The file of this PC that it is: each version is written there as well. */
  path?: string
  owner: string | null
  createdAt: number
  updatedAt: number
}

export interface StudioDocument extends DocumentFacts {
  currentVersion: number
  /** All versions, oldest first. */
  versions: DocumentVersion[]
  ir: DocumentIr
}

export interface DocumentSummary extends DocumentFacts {
  version: number
  fileId: string
  size: number
  summary: string
}

/** The card of one version in a chat. */
export interface DocumentPart {
  type: 'document'
  document: DocumentSummary & { file: FileMeta | null; ir: DocumentIr }
}

/** What a document's file is called. */
export const documentFileName = ({
  title,
  takenOver,
  kind,
}: Pick<DocumentFacts, 'title' | 'takenOver' | 'kind'>) =>
  `${fileNameOf(title, 'document')}.${takenOver ?? kind}`

/** Stands on a card where an answer names its model. */
export const DOCUMENT_STUDIO = { provider: 'document', id: 'Document Studio' } as const

/** Rows of a sheet that a card shows. */
export const PREVIEW_ROWS = 50
/** Paragraphs of each section that a card shows. */
export const PREVIEW_PARAGRAPHS = 20

const LETTERS = 26
const LETTER_A = 65
/** Makes a small letter a capital one. */
const CAPITAL = ~32
const DAY_ZERO = Date.UTC(1899, 11, 30)
const LAST_DAY = 2_958_465

/** The name of a column, counted from 0: 27 is "AB". */
export function colName(index: number): string {
  const letter = String.fromCharCode(LETTER_A + (index % LETTERS))
  return index < LETTERS ? letter : colName(Math.floor(index / LETTERS) - 1) + letter
}

/** The column, from 0, that the letters at the start of a reference name. */
export function colIndex(reference: string): number {
  let number = 0
  for (let i = 0; i < reference.length; i++) {
    const place = (reference.charCodeAt(i) & CAPITAL) - LETTER_A + 1
    if (place < 1 || place > LETTERS) break
    number = number * LETTERS + place
  }
  return number - 1
}

/** The name of a cell, counted from 0: row 2 and column 1 are "B3". */
export const cellRef = (row: number, col: number) => `${colName(col)}${row + 1}`

/** The date of a spreadsheet's day, counted from 30 December 1899; nothing for a number that is no day there. */
export function dayText(days: number): string | undefined {
  if (days < 1 || days >= LAST_DAY + 1) return
  // Hours that were added up end a trace before midnight.
  const seconds = Math.round((days * DAY) / 1000)
  return new Date(DAY_ZERO + seconds * 1000).toISOString().slice(0, 10)
}

/** The number of a day that is written in ISO 8601. */
export const dayNumber = (text: string) => (Date.parse(text.slice(0, 10)) - DAY_ZERO) / DAY

/** What a cell reads as: its formula, else its value. */
export function cellText({ v, f, fmt, numFmt = '' }: Cell): string {
  if (f) return f
  if (typeof v === 'number' && /^\[?h/.test(numFmt)) return timeText(Math.round((v * DAY) / 1000))
  const day = fmt === 'date' && typeof v === 'number' && dayText(v)
  return day || asText(v)
}
