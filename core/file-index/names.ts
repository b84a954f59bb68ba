/** What a name says: of which kind its file is, and whether it may be shown at all. */
import { sep } from 'node:path'
import type { EntryKind, FileIndexEntry } from '../../common/file-index.ts'
import { folded } from '../../common/words.ts'
import { PC_SKIP_DIRS } from '../pc/paths.ts'

/** Wider than what the tools pass over: nobody looks for a build's output by name. */
const INDEX_SKIP_DIRS = new Set([...PC_SKIP_DIRS, 'venv', 'dist', 'build', 'out'])

const EXTENSIONS = {
  pdf: 'pdf',
  image: 'png jpg jpeg gif webp bmp svg heic heif tif tiff ico',
  document: 'doc docx txt md markdown rtf odt xls xlsx csv tsv ppt pptx odp ods',
  code: 'js mjs cjs ts tsx jsx py ps1 psm1 bat cmd sh cs java go rs c h cpp hpp rb php sql html htm css scss vue svelte json jsonc yaml yml toml xml swift kt lua pl r',
}
const KINDS = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, list]) =>
    list.split(' ').map((ext) => [ext, kind as EntryKind]),
  ),
)

export const isSkippedDir = (name: string): boolean => name.startsWith('.') || INDEX_SKIP_DIRS.has(name)

/** Whether the path is that folder or lies below it. */
export const isWithin = (path: string, folder: string): boolean =>
  path.startsWith(folder) &&
  (path.length === folder.length || path[folder.length] === sep || folder.endsWith(sep))

export function entryOf(path: string, name: string, size = 0, mtime = 0): FileIndexEntry {
  const lower = folded(name)
  const dot = lower.lastIndexOf('.')
  const ext = dot < 0 ? '' : lower.slice(dot + 1)
  return { path, name, lower, ext, kind: KINDS.get(ext) ?? 'other', size, mtime: Math.round(mtime) }
}
