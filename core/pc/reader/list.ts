import { type Dirent, readdirSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { PC_SKIP_DIRS } from '../paths.ts'

const MAX_LINES = 800

/** The lines of a folder's listing, subfolders indented below their names, `depth` levels in all. */
export default function list({ path, depth }: { path: string; depth: number }): string[] {
  const lines: string[] = []
  const { compare } = new Intl.Collator()

  function listFolder(folder: string, level: number, indent: string): void {
    let entries: Dirent[]
    try {
      entries = readdirSync(folder, { withFileTypes: true })
    } catch (error) {
      lines.push(`${indent}(cannot read: ${(error as NodeJS.ErrnoException).code})`)
      return
    }
    entries.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name))
    for (const entry of entries) {
      if (lines.length > MAX_LINES) return
      const place = join(folder, entry.name)
      if (!entry.isDirectory()) {
        lines.push(indent + entry.name + facts(place))
        continue
      }
      lines.push(indent + entry.name + sep)
      if (level < depth && !PC_SKIP_DIRS.has(entry.name)) listFolder(place, level + 1, `${indent}  `)
    }
  }

  listFolder(path, 1, '')
  return lines.length > MAX_LINES ? [...lines, '…(truncated)'] : lines
}

function facts(path: string): string {
  try {
    const { size, mtime } = statSync(path)
    return `  ${size.toLocaleString()} B  ${mtime.toISOString().slice(0, 16).replace('T', ' ')}`
  } catch {
    return ''
  }
}
