import { readerTask } from '../system/reader.ts'
import type picture from './reader/picture.ts'

export const PICTURE_COPY = readerTask<typeof picture>(new URL('./reader/picture.ts', import.meta.url), {
  apart: true,
})
