import { type Dirent, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { hasClosedName, isClosedIn } from '../../store/closed-file.ts'
import { PC_SKIP_DIRS } from '../paths.ts'
import { matchingLines, patternFor, textAt } from './matching-lines.ts'

/** Of each file. */
const MAX_LINES = 3

export interface Search {
  root: string
  /** What the whole name of a file must be: `*` stands for anything, `?` for one character. */
  name?: string
  /** Words, or a regular expression, that a line must match. */
  content?: string
  max: number
  /** Holds what no search may show. */
  dataDir: string
  /** Counts the files that were looked at; whoever ends the search early still reads it. */
  scanned: Int32Array
}

/**
 * Reports each file that fits, with the lines that do. It reads in one go: with a promise for every file it
 * would take seven times as long.
 */
export default async function search(wanted: Search, report: (found: string) => void): Promise<void> {
  const name = wanted.name ? globToRegex(wanted.name) : undefined
  const content = wanted.content ? patternFor(wanted.content) : undefined
  let found = 0

  async function walk(folder: string, entries: Dirent[]): Promise<void> {
    for (const entry of entries) {
      if (found >= wanted.max) return
      const path = join(folder, entry.name)
      const mayBeClosed = entry.isSymbolicLink() || hasClosedName(entry.name)
      if (mayBeClosed && (await isClosedIn(wanted.dataDir, path))) continue
      if (entry.isDirectory()) {
        // The program's own folder holds the question itself, in its chat.
        if (!PC_SKIP_DIRS.has(entry.name) && path !== wanted.dataDir) await walk(path, entriesOf(path))
        continue
      }
      wanted.scanned[0]++
      if (name && !name.test(entry.name)) continue
      let lines: string[] = []
      if (content) {
        lines = linesIn(path, content)
        if (!lines.length) continue
      }
      found++
      report([path, ...lines].join('\n'))
    }
  }

  await walk(wanted.root, readdirSync(wanted.root, { withFileTypes: true }))
}

function globToRegex(glob: string): RegExp {
  const pattern = glob
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.')
    // As in `*.{jpg,png}`. Where a name holds the braces themselves, it fits all the same.
    .replace(/\\\{([^{}]*,[^{}]*)\\\}/g, (itself, choices) => `(${itself}|${choices.replaceAll(',', '|')})`)
  return new RegExp(`^${pattern}$`, 'is')
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** None where the file cannot be read. */
function linesIn(path: string, pattern: RegExp): string[] {
  try {
    return matchingLines(textAt(path) ?? '', pattern, MAX_LINES)
  } catch {
    return []
  }
}
