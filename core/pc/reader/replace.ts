import { readRegularFile } from '../../system/regular-file.ts'

const MAX_BYTES = 256 * 1024 ** 2
const TOO_LARGE = 'Files over 256 MB cannot be edited this way; change them with run_powershell.'

const FEED = 10
const RETURN = 13

interface Replacement {
  path: string
  oldText: string
  newText: string
  /** Otherwise only a text that occurs once is replaced. */
  all: boolean
}

/**
 * A file with a piece of its text replaced, and how often the piece occurs; no bytes when nothing changes.
 * It works on bytes, so that whatever else the file holds stays as it is, in any encoding.
 */
export default function replace(change: Replacement): { count: number; bytes?: Uint8Array } {
  const bytes = readRegularFile(change.path, MAX_BYTES)
  if (!bytes) throw new Error(TOO_LARGE)
  const windows = hasOnlyWindowsBreaks(bytes)
  const [old, fresh] = [change.oldText, change.newText].map((text) =>
    Buffer.from(windows ? text.replace(/\r?\n/g, '\r\n') : text),
  )

  let count = 0
  if (old.length) for (let at = bytes.indexOf(old); at >= 0; at = bytes.indexOf(old, at + old.length)) count++
  if (!count || (count > 1 && !change.all)) return { count }

  const size = bytes.length + count * (fresh.length - old.length)
  if (size > MAX_BYTES) throw new Error(TOO_LARGE)
  // Shared, so that handing it back copies nothing.
  const result = new Uint8Array(new SharedArrayBuffer(size))
  let from = 0
  let to = 0
  for (let i = 0; i < count; i++) {
    const at = bytes.indexOf(old, from)
    to += bytes.copy(result, to, from, at)
    to += fresh.copy(result, to)
    from = at + old.length
  }
  bytes.copy(result, to, from)
  return { count, bytes: result }
}

/** Whoever reads such a file line by line never sees the carriage returns, and cannot write them. */
function hasOnlyWindowsBreaks(bytes: Buffer): boolean {
  let at = bytes.indexOf(FEED)
  if (at < 0) return false
  for (; at >= 0; at = bytes.indexOf(FEED, at + 1)) if (bytes[at - 1] !== RETURN) return false
  return true
}
