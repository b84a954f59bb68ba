import { rm, stat } from 'node:fs/promises'
import { errorText } from '../../common/errors.ts'
import type { IndexResult } from '../../common/knowledge.ts'
import { breather } from '../system/breather.ts'
import { MAX_FILE_BYTES, readLines, windowsOf, withWords } from './chunks.ts'
import { indexPath, type LibraryFile, writeIndex } from './index-file.ts'
import type { KnowledgeBase } from './knowledge-base.ts'
import type { Library } from './library.ts'
import { changeTime, findFiles } from './walk.ts'

/** Of all libraries together: their text is held in memory. */
const MAX_MEGABYTES = 50
const MAX_ERROR = 300

/** Reads what is new or changed; the finished index replaces the old one in one step. */
export async function indexLibrary(
  base: KnowledgeBase,
  library: Library,
  signal: AbortSignal,
): Promise<IndexResult | null> {
  const { id } = library
  try {
    signal.throwIfAborted()
    await replaceIndex(base, library, signal)
  } catch (error) {
    Object.assign(library, { status: 'error', error: errorText(error).slice(0, MAX_ERROR) })
  }
  if (!base.libraries.includes(library)) await rm(indexPath(base.app.store, id), { force: true })
  if (signal.aborted) return null
  const { fileCount, chunkCount, status, error } = library
  try {
    base.save()
  } finally {
    base.announce('library.updated', library, { fileCount, chunkCount })
    base.announce('library.indexing', library, { status })
  }
  return { id, fileCount, chunkCount, status, error }
}

async function replaceIndex(base: KnowledgeBase, library: Library, signal: AbortSignal): Promise<void> {
  const old = await base.filesOf(library)
  const { files, unreadable, leftOut, folderTimes } = await readFiles(base, library, old ?? [], signal)
  const isSame = files.length === old?.length && files.every((file, at) => file === old[at])
  if (!isSame) await writeIndex(base.app.store, library.id, files, signal)
  signal.throwIfAborted()

  const faults = [
    unreadable && `${unreadable} file(s) could not be read`,
    leftOut && `${leftOut} file(s) left out: all libraries together hold at most ${MAX_MEGABYTES} MB of text`,
  ].filter(Boolean)
  base.indexes.set(library, Promise.resolve(files))
  base.folderTimes.set(library, folderTimes)
  Object.assign(library, {
    fileCount: files.length,
    chunkCount: sum(files, (file) => file.chunks.length),
    bytes: sum(files, (file) => file.size),
    lastIndexedAt: Date.now(),
    stale: false,
    status: faults.length && !files.length ? 'error' : 'ready',
    error: faults.join('; '),
  } satisfies Partial<Library>)
}

async function readFiles(base: KnowledgeBase, library: Library, old: LibraryFile[], signal: AbortSignal) {
  const known = new Map(old.map((file) => [file.path, file]))
  const all = await findFiles(base.app, library, signal)
  const read = { files: [] as LibraryFile[], unreadable: 0, leftOut: 0, folderTimes: all.folderTimes }
  let room = MAX_MEGABYTES * 1e6 - sum(base.libraries, (other) => (other === library ? 0 : other.bytes))
  const breathe = breather()
  for (const found of all.files) {
    signal.throwIfAborted()
    let file = known.get(found.path)
    try {
      const { mtimeMs: mtime, size } = await stat(found.real)
      if (size > MAX_FILE_BYTES) continue
      if (size > room) {
        read.leftOut++
        continue
      }
      if (file?.mtime !== mtime || file.size !== size || lacksLetters(file)) {
        const lines = await readLines(found.real)
        if (!lines) continue
        file = { ...found, mtime, size, chunks: await withWords(windowsOf(lines), breathe) }
      }
    } catch {
      read.unreadable++
      // Perhaps another program holds the file. What was read before stays, and its old time has the next check try again.
      if (!file) continue
    }
    read.files.push(file)
    room -= file.size
  }
  return read
}

/** Once, texts of older Windows programs were read as if they were UTF-8: "M\uFFFDller". */
const lacksLetters = ({ chunks }: LibraryFile) => chunks.some(({ text }) => text.includes('\uFFFD'))

/** By times and sizes alone. A new file shows in the time of its folder, which nobody has looked at after a start. */
export async function hasChanged(base: KnowledgeBase, library: Library): Promise<boolean> {
  const folderTimes = base.folderTimes.get(library)
  // After a fault, the next try may go well.
  if (!folderTimes || library.status === 'error') return true
  for (const [folder, time] of folderTimes) if ((await changeTime(folder)) !== time) return true
  for (const { path, mtime, size } of (await base.filesOf(library)) ?? []) {
    const now = await stat(path).catch(() => undefined)
    if (now?.mtimeMs !== mtime || now.size !== size) return true
  }
  return false
}

const sum = <T>(list: T[], amount: (item: T) => number) => list.reduce((all, item) => all + amount(item), 0)
