import { readRegularFile } from '../../system/regular-file.ts'
import { decodeText, markedEncoding } from '../../system/text-bytes.ts'

const MAX_BYTES = 5 * 1024 ** 2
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
export default ({ path, text, content, max }: Wanted): string[] =>
  matchingLines(text ?? textAt(path), new RegExp(content, 'i'), max)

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

/** Empty when it is no text file, or a very large one. */
export function textAt(path: string): string {
  const bytes = readRegularFile(path, MAX_BYTES)
  return !bytes || (!markedEncoding(bytes) && bytes.includes(0)) ? '' : decodeText(bytes)
}
