import { readerTask } from '../system/reader.ts'
import type picture from './reader/picture.ts'
import type scannedPages from './reader/scanned-pages.ts'

export const PICTURE_COPY = readerTask<typeof picture>(new URL('./reader/picture.ts', import.meta.url), {
  apart: true,
})
export const SCANNED_PAGES = readerTask<typeof scannedPages>(
  new URL('./reader/scanned-pages.ts', import.meta.url),
  { apart: true, slow: true },
)
