import { constants, open } from 'node:fs/promises'
import { stemOf } from '../../common/stems.ts'
import { tokenizer } from '../../common/words.ts'
import { MAIL_TEXT } from '../documents/reader-tasks.ts'
import { readInWorker } from '../system/reader.ts'
import { assertRegular } from '../system/regular-file.ts'
import { decodeText, isBinary } from '../system/text-bytes.ts'

export const CHUNK_LINES = 40
/** Neighbours share five lines, so that no paragraph is only there in halves. */
const CHUNK_STEP = 35
export const MAX_FILE_BYTES = 1_500_000
/** Characters that are cut into words in one go: a file may be one long line. */
const STRETCH = 50_000

const split = tokenizer(
  'the and for are was were been its this that with from what who how when where which why can could should would',
)

/** By their stems, so that "backups" finds "backup". */
export function tokenize(text: string): string[] {
  const words = split(text)
  for (let at = 0; at < words.length; at++) words[at] = stemOf(words[at])
  return words
}

/** Lines count from 1, and the last one belongs to it. */
interface Lines {
  startLine: number
  endLine: number
  text: string
}

export interface LibraryChunk extends Lines {
  /** The `wordCode` of each word. As texts they would take ten times the memory. */
  words: Int32Array
}

/** FNV-1a. Two words with one code are very rare, and cost no more than a passage that does not fit. */
export function wordCode(word: string): number {
  let code = 0x811c9dc5
  for (let at = 0; at < word.length; at++) code = Math.imul(code ^ word.charCodeAt(at), 0x01000193)
  return code
}

/** Neither a link nor a pipe that has taken the place of a file is followed. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Nothing for a file that is too large, or is no text. */
export async function readLines(path: string): Promise<string[] | undefined> {
  await using file = await open(path, FLAGS)
  const info = await file.stat()
  assertRegular(path, info)
  if (info.size > MAX_FILE_BYTES) return
  const bytes = await file.readFile()
  if (isBinary(bytes)) return
  const text = /\.eml$/i.test(path) ? (await readInWorker(MAIL_TEXT, bytes)).text : decodeText(bytes)
  return text.replace(/\r?\n$/, '').split(/\r?\n/)
}

export function* windowsOf(lines: string[]): Generator<Lines> {
  for (let start = 0; ; start += CHUNK_STEP) {
    const end = Math.min(start + CHUNK_LINES, lines.length)
    const text = lines.slice(start, end).join('\n')
    if (lines.length <= CHUNK_LINES || text.trim()) yield { startLine: start + 1, endLine: end, text }
    if (end === lines.length) return
  }
}

export async function withWords(windows: Iterable<Lines>, breathe: () => Promise<void>) {
  const chunks: LibraryChunk[] = []
  for (const { startLine, endLine, text } of windows) {
    const codes: number[] = []
    for (const stretch of stretchesOf(text)) {
      for (const word of tokenize(stretch)) codes.push(wordCode(word))
      await breathe()
    }
    chunks.push({ startLine, endLine, text, words: new Int32Array(codes) })
  }
  return chunks
}

/** Every stretch ends between two words. */
function* stretchesOf(text: string) {
  const gap = /[\s\p{P}]/gu
  for (let start = 0; start < text.length; ) {
    gap.lastIndex = start + STRETCH
    const end = gap.exec(text)?.index ?? text.length
    yield text.slice(start, end)
    start = end
  }
}
