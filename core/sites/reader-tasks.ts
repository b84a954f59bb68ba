import { readerTask } from '../system/reader.ts'
import type awaitAnswersIn from './reader/await-answers.ts'

export const AWAIT_ANSWERS = readerTask<typeof awaitAnswersIn>(
  new URL('./reader/await-answers.ts', import.meta.url),
)
