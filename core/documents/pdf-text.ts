import { type ReadOptions, readInWorker } from '../system/reader.ts'
import { PDF_TEXT } from './reader-tasks.ts'

/** What a model reads of a PDF that has no text. */
export const SCANNED =
  '(There is no text in it: it was probably scanned. Turn its pages into pictures to look at them.)'

/** What a model reads of a PDF, given as its path or its bytes. */
export async function pdfText(source: string | Uint8Array, options: ReadOptions): Promise<string> {
  const pages = await readInWorker(PDF_TEXT, source, options)
  return pages.join('\n\n').trim() || SCANNED
}

/** Each page below its number, so that a model can name one, or ask for it. */
export const numberPages = (pages: string[]): string =>
  pages.map((page, i) => `--- page ${i + 1} ---\n${page}`).join('\n\n')

const PAGE_BEGIN = /\n\n(?=--- page \d+ ---\n)/

/** The pages of such a text again, each with its number. */
export const numberedPages = (text: string): string[] => text.split(PAGE_BEGIN)
