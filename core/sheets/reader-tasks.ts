import { readerTask } from '../system/reader.ts'
import type query from './reader/query.ts'

export const SHEET_QUERY = readerTask<typeof query>(new URL('./reader/query.ts', import.meta.url), {
  apart: true,
  slow: true,
})
