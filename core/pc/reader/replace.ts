import { readRegularFile } from '../../system/regular-file.ts'
import { encodingOf, inWindowsLetters } from '../../system/text-bytes.ts'

const MAX_BYTES = 256 * 1024 ** 2
const TOO_LARGE = 'Files over 256 MB cannot be edited this way; change them with run_powershell.'
const cannotChange = (encoding: string) =>
  `This file is written in ${encoding.toUpperCase()}, which edit_file cannot change. Read it with read_file and write it whole with write_file, which saves it as UTF-8.`
const noSuchLetter = (encoding: string) =>
  `This file is written in ${encoding}, which lacks a letter of new_text. Use others, or write it whole with write_file, which saves it as UTF-8.`

const FEED = 10
const RETURN = 13

interface Replacement {
  path: string
  oldText: string
  newText: string
  /** Without this, only a text that occurs once is replaced. */
  all: boolean
}

interface Span {
  from: number
  to: number
}

/**
 * A file with a piece of its text replaced, and how often the piece occurs; no bytes when nothing changes.
 * It works on bytes, so that whatever else the file holds stays as it is, in any encoding. The texts are written as
 * the file is.
 */
export default function replace(change: Replacement): { count: number; bytes?: Uint8Array } {
  const bytes = readRegularFile(change.path, MAX_BYTES)
  if (!bytes) throw new Error(TOO_LARGE)
  const encoding = encodingOf(bytes)
  if (encoding !== 'utf-8' && !encoding.startsWith('windows')) throw new Error(cannotChange(encoding))
  const encode = encoding === 'utf-8' ? (text: string) => Buffer.from(text) : inWindowsLetters
  const lines = change.oldText.split(/\r?\n/).map(encode)
  const found = lines.every((line) => line !== undefined) ? spansOf(bytes, lines) : []
  const count = found.length
  if (!count || (count > 1 && !change.all)) return { count }

  const plain = encode(change.newText)
  const windows = encode(change.newText.replace(/\r?\n/g, '\r\n'))
  if (!plain || !windows) throw new Error(noSuchLetter(encoding))
  const breaksAsWindows = lineBreaksOf(bytes)
  const pieces = found.map((span) => (breaksAsWindows(span) ? windows : plain))
  const size = pieces.reduce(
    (sum, piece, i) => sum + piece.length - (found[i].to - found[i].from),
    bytes.length,
  )
  if (size > MAX_BYTES) throw new Error(TOO_LARGE)
  // Shared, so that handing it back copies nothing.
  const result = new Uint8Array(new SharedArrayBuffer(size))
  let from = 0
  let to = 0
  for (const [i, span] of found.entries()) {
    to += bytes.copy(result, to, from, span.from)
    to += pieces[i].copy(result, to)
    from = span.to
  }
  bytes.copy(result, to, from)
  return { count, bytes: result }
}

/** Where a text stands. Whoever reads a file line by line never sees how its lines end, so any end will do. */
function spansOf(bytes: Buffer, [first, ...others]: Buffer[]): Span[] {
  const found: Span[] = []
  if (!first.length && !others.length) return found
  const start = first.length ? first : Buffer.of(FEED)
  for (let at = bytes.indexOf(start); at >= 0; ) {
    const begin = first.length || bytes[at - 1] !== RETURN ? at : at - 1
    const end = endOfLines(bytes, begin + first.length, others)
    if (end) found.push({ from: begin, to: end })
    at = bytes.indexOf(start, end || at + 1)
  }
  return found
}

/** Where these lines end, when they follow in the file; otherwise 0. */
function endOfLines(bytes: Buffer, from: number, lines: Buffer[]): number {
  let at = from
  for (const line of lines) {
    if (bytes[at] === RETURN) at++
    if (bytes[at] !== FEED) return 0
    at++
    if (!bytes.subarray(at, at + line.length).equals(line)) return 0
    at += line.length
  }
  return at
}

/**
 * New lines end like the one in which they begin; in the last, like the one before. To be asked from the first place to
 * the last: the end of a long line is looked for once.
 */
function lineBreaksOf(bytes: Buffer): (span: Span) => boolean {
  const last = bytes.lastIndexOf(FEED)
  let end = -1
  return ({ from }) => {
    if (end < from) end = from > last ? last : bytes.indexOf(FEED, from)
    return bytes[end - 1] === RETURN
  }
}
