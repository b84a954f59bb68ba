import { countNoun, truncate } from '../../../common/text.ts'
import { numberedPages, numberPages, SCANNED } from '../../documents/pdf-text.ts'
import { OFFICE_TEXT, PDF_TEXT } from '../../documents/reader-tasks.ts'
import { readInWorker } from '../../system/reader.ts'

/** What a model asks for of a document. */
export interface Wanted {
  /** Of a PDF, from 1. */
  page?: number
  /** Lines of its text, from 1. */
  offset?: number
  /** Lines, or pages beside a page. */
  limit?: number
}

const MAX_TEXT = 200_000
/** Characters. From here on a model may get only both ends, so it is told how to reach the rest. */
const LONG_TEXT = 8000
/** Long reports of a thousand pages take their time. */
const DOCUMENT_TIME = 120_000

/** Each page of a PDF below its number; empty when it was scanned. */
export async function readPdf(path: string, signal: AbortSignal): Promise<string> {
  const pages = await readInWorker(PDF_TEXT, path, { timeoutMs: DOCUMENT_TIME, signal })
  return pages.some((page) => page.trim()) ? numberPages(pages) : ''
}

/** The text of an Office file with its kind; nothing when no Office program has made it. */
export const readOffice = (path: string, signal: AbortSignal) =>
  readInWorker(OFFICE_TEXT, path, { timeoutMs: DOCUMENT_TIME, signal })

/** What a model gets of a PDF whose pages bear their numbers. */
export function pdfPart(name: string, text: string, wanted: Wanted): string {
  if (!text) return `PDF ${name}:\n\n${SCANNED}`
  const pages = numberedPages(text)
  const { page: first } = wanted
  if (!first) {
    const hint = text.length > LONG_TEXT ? '; give "page" to read one of them' : ''
    return documentPart(`PDF ${name} (${countNoun(pages.length, 'page')}${hint})`, text, wanted)
  }
  if (first > pages.length) throw new Error(`${name} has only ${countNoun(pages.length, 'page')}.`)
  const taken = pages.slice(first - 1, first - 1 + (wanted.limit ?? pagesWithin(pages.slice(first - 1))))
  const last = first - 1 + taken.length
  const which = last > first ? `pages ${first}-${last}` : `page ${first}`
  return `PDF ${name} (${which} of ${pages.length}):\n\n${truncate(taken.join('\n\n'), MAX_TEXT)}`
}

/** One page, and those after it that are as short that no model's window cuts them. */
function pagesWithin(pages: string[]): number {
  let length = 0
  const tooLong = pages.findIndex((page) => (length += page.length) > LONG_TEXT)
  return tooLong < 0 ? pages.length : Math.max(1, tooLong)
}

/** All of a text, or the lines that are asked for. */
export function documentPart(title: string, text: string, { offset, limit }: Wanted): string {
  if (!offset && !limit) return `${title}:\n\n${truncate(text, MAX_TEXT)}`
  const lines = text.split('\n')
  const from = (offset ?? 1) - 1
  const taken = lines.slice(from, limit && from + limit)
  const which = `lines ${from + 1}-${from + taken.length} of ${lines.length}`
  return `${title}, ${which}:\n\n${truncate(taken.join('\n'), MAX_TEXT)}`
}
