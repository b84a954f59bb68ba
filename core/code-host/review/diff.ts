/** Reads and writes unified diffs. Reading never fails: a line that has no place is only part of the patch. */
import type { DiffFile, DiffHunk } from '../../../common/code-host.ts'

const FILE_HEADER = 'diff --git '
const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/
/** Tried in this order: one name twice may hold " b/" itself; git quotes a name with a tab or a quote in it. */
const PATHS = [/^(a\/(.*)) (b\/\2)$/, /^("a\/(.*?)"|a\/.*?) ("b\/.*"|b\/.*)$/]
const ESCAPES: Record<string, string> = { t: '\t', n: '\n', r: '\r' }

/** What git prints, file by file. */
export function parseUnifiedDiff(text: string): DiffFile[] {
  const sections: { header: string; lines: string[] }[] = []
  for (const line of linesOf(text)) {
    if (line.startsWith(FILE_HEADER)) sections.push({ header: line.slice(FILE_HEADER.length), lines: [] })
    else sections.at(-1)?.lines.push(line)
  }
  return sections.map(({ header, lines }) => {
    const paths = PATHS[0].exec(header) ?? PATHS[1].exec(header)
    return paths ? fileOf(pathOf(paths[3]), pathOf(paths[1]), lines) : fileOf(header, null, lines)
  })
}

/** The hunks of one file whose names are known, as the code host gives them. */
export const parsePatch = (filename: string, oldFilename: string, patch: string): DiffFile =>
  fileOf(filename, oldFilename, linesOf(patch))

/** As reviewers read it: a file goes by its new name alone. */
export const diffText = (files: DiffFile[]): string =>
  files.map(({ filename, patch }) => `${FILE_HEADER}a/${filename} b/${filename}\n${patch}`).join('\n')

function linesOf(text: string): string[] {
  const lines = text.split(/\r?\n/)
  return lines.at(-1) ? lines : lines.slice(0, -1)
}

function pathOf(written: string): string {
  if (!written.startsWith('"')) return written.slice('a/'.length)
  return written.slice('"a/'.length, -1).replace(/\\(.)/g, (_, sign) => ESCAPES[sign] ?? sign)
}

function fileOf(filename: string, oldFilename: string | null, lines: string[]): DiffFile {
  const hunks = hunksOf(lines)
  const count = (type: string) =>
    hunks.flatMap(({ lines }) => lines).filter((line) => line.type === type).length
  const patch = lines.map((line) => `${line}\n`).join('')
  return { filename, oldFilename, additions: count('+'), deletions: count('-'), hunks, patch }
}

/**
 * A hunk's header says how many lines of each version follow, and within those the first character alone
 * counts: "--- text" is there a removed "-- text".
 */
function hunksOf(lines: string[]): DiffHunk[] {
  const hunks: DiffHunk[] = []
  let next = 1
  let left = { old: 0, new: 0 }
  for (const line of lines) {
    if (line.startsWith('@@')) {
      const [fits, oldCount = 1, start = next, newCount = 1] = HUNK_HEADER.exec(line) ?? []
      next = Number(start)
      left = fits ? { old: Number(oldCount), new: Number(newCount) } : { old: Infinity, new: Infinity }
      hunks.push({ header: line, oldStart: 0, newStart: next, lines: [] })
      continue
    }
    // "\ No newline at end of file" is a line of neither version.
    if (line.startsWith('\\') || (left.old <= 0 && left.new <= 0)) continue
    const type = line[0] === '+' || line[0] === '-' ? line[0] : ' '
    if (type !== '+') left.old--
    if (type !== '-') left.new--
    hunks.at(-1)!.lines.push({ type, content: line.slice(1), newLine: type === '-' ? null : next++ })
  }
  return hunks
}
