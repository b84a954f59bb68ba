import { readFile } from 'node:fs/promises'
import { extractText, getDocumentProxy } from 'unpdf'
import { MAX_TEXT } from '../../system/reader.ts'

/** The text of each page, of a file on disk (its path) or of bytes. */
export default async function pdf(source: string | Uint8Array): Promise<string[]> {
  const data = new Uint8Array(typeof source === 'string' ? await readFile(source) : source)
  const document = await getDocumentProxy(data, { verbosity: 0 })
  try {
    const pages: string[] = []
    let characters = 0
    for (let page = 1; page <= document.numPages && characters < MAX_TEXT; page++) {
      const { text } = await extractText(document, { pages: [page] })
      pages.push(text[0])
      characters += text[0].length
    }
    return pages
  } finally {
    await document.loadingTask.destroy()
  }
}
