import { truncate } from '../../../common/text.ts'
import { readRegularFile } from '../regular-file.ts'

const MAX_BYTES = 50 * 1024 ** 2
const MAX_TEXT = 200_000
const NUMBER_WIDTH = 5

export interface Lines {
  /** Each line behind its number. */
  text: string
  count: number
  /** Lines of the whole file. */
  total: number
}

/** Up to `limit` lines of a text file from line `first` on; nothing when the file is too large. */
export default function lines(from: { path: string; first: number; limit: number }): Lines | undefined {
  const text = readRegularFile(from.path, MAX_BYTES)?.toString()
  if (text === undefined) return

  const taken: string[] = []
  let total = 0
  for (let start = 0, end = 0; start <= text.length; start = end + 1) {
    end = text.indexOf('\n', start)
    if (end < 0) end = text.length
    total++
    if (total < from.first || taken.length >= from.limit) continue
    const line = text.slice(start, end < text.length ? end : undefined)
    taken.push(
      `${String(total).padStart(NUMBER_WIDTH)}  ${end < text.length ? line.replace(/\r$/, '') : line}`,
    )
  }
  return { text: truncate(taken.join('\n'), MAX_TEXT), count: taken.length, total }
}
