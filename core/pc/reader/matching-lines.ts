import { readRegularFile } from '../../system/regular-file.ts'
import { decodeText, markedEncoding } from '../../system/text-bytes.ts'

/** Of each file of a folder, and of one that is named. */
const MAX_BYTES = { each: 5 * 1024 ** 2, named: 50 * 1024 ** 2 }
const TOO_LARGE = 'The file is larger than 50 MB; search it with run_powershell.'
const NO_TEXT =
  'The file holds no text that could be searched. If it is a picture, look at it with read_file.'
const MAX_LINE = 200
/** As `numberPages` writes it above each page of a PDF. */
const PAGE = /^--- (page \d+) ---$/

interface Wanted {
  path: string
  /** What was read out of the file, where it is no text file itself. */
  text?: string
  /** A regular expression that a line must match. */
  content: string
  max: number
}

/** The lines of one file that fit. */
export default function linesOfFile({ path, text, content, max }: Wanted): string[] {
  const searched = text ?? textAt(path, MAX_BYTES.named)
  if (searched === undefined) throw new Error(TOO_LARGE)
  if (!searched) throw new Error(NO_TEXT)
  return matchingLines(searched, new RegExp(content, 'i'), max)
}

/** The first lines that fit, each behind its number and, in a PDF, its page. */
export function matchingLines(text: string, pattern: RegExp, max: number): string[] {
  const found: string[] = []
  let page = ''
  try {
    for (const [i, line] of text.split(/\r?\n/).entries()) {
      const [, begun] = PAGE.exec(line) ?? []
      if (begun) page = `${begun}, line `
      if (begun || !pattern.test(line)) continue
      found.push(`    ${page}${i + 1}: ${line.trim().slice(0, MAX_LINE)}`)
      if (found.length === max) break
    }
  } catch {
    // A line is too long for the pattern.
  }
  return found
}

/** Empty when it is no text file; nothing when it is too large. */
export function textAt(path: string, max = MAX_BYTES.each): string | undefined {
  const bytes = readRegularFile(path, max)
  return bytes && (!markedEncoding(bytes) && bytes.includes(0) ? '' : decodeText(bytes))
}
