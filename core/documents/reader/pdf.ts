import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { getDocumentProxy } from 'unpdf'
import { StatusError } from '../../../common/errors.ts'
import { MAX_TEXT } from '../../system/reader.ts'
import { linesOf, pieceOf, textOf } from '../pdf/lines.ts'
import { commentsOf, fillIn } from '../pdf/notes.ts'

/** Which letters the codes of Chinese, Japanese and Korean files mean. The interface reads the same tables. */
const CMAPS = fileURLToPath(new URL('../../../public/cmaps/', import.meta.url))

const LOCKED = 'This PDF is locked with a password. Save a copy without one and attach that.'
const DAMAGED = 'This PDF is damaged, or only a part of it has arrived. Save or download it again.'
const BAD_PAGE = '(This page is damaged and cannot be read.)'
const NO_WORDS = '(There is no text on this page: it is a picture, or empty.)'

type Pdf = Awaited<ReturnType<typeof getDocumentProxy>>

/** The text of each page, of a file on disk (its path) or of bytes. All are empty when none has any. */
export default async function pdf(source: string | Uint8Array): Promise<string[]> {
  const document = await open(new Uint8Array(typeof source === 'string' ? await readFile(source) : source))
  try {
    const pages: string[] = []
    let characters = 0
    let bad = 0
    for (let number = 1; number <= document.numPages && characters < MAX_TEXT; number++) {
      const text = await pageText(document, number).catch(() => {
        bad++
        return BAD_PAGE
      })
      pages.push(text)
      characters += text.length
    }
    if (bad === pages.length) throw new StatusError(400, DAMAGED)
    return pages.some(Boolean) ? pages.map((text) => text || NO_WORDS) : pages
  } finally {
    await document.loadingTask.destroy()
  }
}

const open = (data: Uint8Array): Promise<Pdf> =>
  getDocumentProxy(data, { verbosity: 0, cMapUrl: CMAPS, cMapPacked: true }).catch((error) => {
    throw new StatusError(400, error.name === 'PasswordException' ? LOCKED : DAMAGED)
  })

async function pageText(document: Pdf, number: number): Promise<string> {
  const page = await document.getPage(number)
  const { items } = await page.getTextContent()
  const annotations = await page.getAnnotations()
  const lines = linesOf(items.flatMap((item) => ('str' in item ? pieceOf(item) : [])))
  page.cleanup()
  return [textOf(fillIn(lines, annotations)), ...commentsOf(annotations)].filter(Boolean).join('\n')
}
