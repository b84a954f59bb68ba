import { expect, test } from 'vitest'
import { readInWorker } from '../../../core/system/reader.ts'
import { pdfFile } from '../../fakes/office-files.ts'

test('a PDF is read page by page, beside the event loop', async () => {
  const files = Array.from({ length: 8 }, (_, i) => pdfFile([`File ${i}`, '']))
  const read = await Promise.all(files.map((file) => readInWorker('pdf', file)))
  expect(read).toEqual(files.map((_, i) => [`File ${i}`, '']))
})

test('a task that fails, takes too long or is stopped ends alone', async () => {
  const file = pdfFile(['Text'])
  await expect(readInWorker('pdf', Buffer.from('no PDF'))).rejects.toThrow('Invalid PDF structure')
  const long = pdfFile(Array(2000).fill('Text'))
  await expect(readInWorker('pdf', long, { timeoutMs: 0 })).rejects.toThrow('longer than 0 s')
  const stop = new AbortController()
  const stopped = readInWorker('pdf', long, { signal: stop.signal })
  stop.abort()
  await expect(stopped).rejects.toThrow('aborted')
  expect(await readInWorker('pdf', file)).toEqual(['Text'])
})
