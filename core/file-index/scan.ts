/** One walk over the person's folders. */
import { join } from 'node:path'
import type { FileIndexEntry, FileIndexProgress } from '../../common/file-index.ts'
import { isSecretFile } from '../../common/secret-files.ts'
import { breather } from '../system/breather.ts'
import { entryOf, isSkippedDir, isWithin } from './names.ts'
import type { Named } from './reader/names.ts'
import { namesIn } from './reader-tasks.ts'

const MAX_FILE_SIZE = 100 * 1024 ** 2
/** Folders are entries themselves down to this level below a root, and up to this number. */
const FOLDERS = { levels: 4, most: 20_000 }

interface Scan {
  roots: string[]
  /** Whole paths. */
  excludes: ReadonlySet<string>
  maxFiles: number
  progress: FileIndexProgress
  /** Called before each folder; it may wait, and ends the scan by failing. */
  pace(): Promise<void>
  onDenied(path: string): void
}

interface Found {
  files: FileIndexEntry[]
  folders: FileIndexEntry[]
  capped: boolean
}

export async function scanFolders(scan: Scan): Promise<Found> {
  const found: Found = { files: [], folders: [], capped: false }
  // A root inside another goes first: when the cap is reached, Documents is in and the rest of the home is not.
  const outerRoots = (root: string) => scan.roots.filter((other) => isWithin(root, other)).length
  for (const root of scan.roots.toSorted((a, b) => outerRoots(b) - outerRoots(a)))
    await walk(scan, found, root, 1)
  return found
}

async function walk(scan: Scan, found: Found, folder: string, level: number): Promise<void> {
  const { progress } = scan
  const listsFolders = () => level <= FOLDERS.levels && found.folders.length < FOLDERS.most
  if (found.capped && !listsFolders()) return
  await scan.pace()
  progress.current = folder
  const names = await namesIn(folder, true)
  if (!names) {
    progress.scanned++
    return scan.onDenied(folder)
  }
  progress.dirs++

  const breathe = breather()
  const below: string[] = []
  for (const item of names) {
    const { name, type, facts } = item
    const path = join(folder, name)
    if (isLeftOut(item) || scan.excludes.has(path)) progress.skipped++
    else if (type === 'file') addFile(scan, found, path, item)
    else {
      if (listsFolders()) found.folders.push({ ...entryOf(path, name, 0, facts?.mtime), kind: 'folder' })
      if (!scan.roots.includes(path)) below.push(path)
    }
    await breathe()
  }
  for (const path of below) await walk(scan, found, path, level + 1)
}

const isLeftOut = ({ name, type, facts }: Named) =>
  type === 'other' ||
  isSecretFile(name) ||
  (type === 'folder' ? isSkippedDir(name) : (facts?.size ?? 0) > MAX_FILE_SIZE)

function addFile(scan: Scan, found: Found, path: string, { name, facts }: Named): void {
  const { progress } = scan
  found.capped ||= found.files.length >= scan.maxFiles
  if (found.capped) progress.skipped++
  else if (!facts) scan.onDenied(path)
  else {
    found.files.push(entryOf(path, name, facts.size, facts.mtime))
    progress.files++
    progress.scanned++
  }
}
