import { type ReadOptions, readInWorker } from '../system/reader.ts'
import { PDF_TEXT } from './reader-tasks.ts'

const SCANNED =
  '(There is no text in it: it was probably scanned. Turn its pages into pictures to look at them.)'

/** What a model reads of a PDF, given as its path or its bytes. */
export async function pdfText(source: string | Uint8Array, options: ReadOptions): Promise<string> {
  const pages = await readInWorker(PDF_TEXT, source, options)
  return pages.join('\n\n').trim() || SCANNED
}
