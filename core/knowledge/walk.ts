import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, resolve } from 'node:path'
import type { App } from '../../common/app.ts'
import { extensionOf, isSkippedFolder } from '../../common/files.ts'
import { isLeftOut } from '../../common/secret-files.ts'
import { closedFolder, hasClosedName, isClosedFile } from '../store/closed-file.ts'
import { breather } from '../system/breather.ts'
import { realPath } from '../system/real-path.ts'
import { TEXT_EXT } from '../uploads/text-extensions.ts'
import type { Library } from './library.ts'

/** A saved mail has some, too. */
const hasText = (path: string) => TEXT_EXT.has(extensionOf(path)) || extensionOf(path) === 'eml'

export interface FoundFile {
  path: string
  /** Where the file really lies: a path that the person gave may be a link. */
  real: string
  /** What citations show. */
  rel: string
}

export const absolute = (path: string) => resolve(path.replace(/^~(?=$|[\\/])/, () => homedir()))

/** When each folder of a library was last changed, which tells of new files in it; 0 for a path that is not there. */
export type FolderTimes = Map<string, number>

export const changeTime = async (path: string): Promise<number> =>
  (await stat(path).catch(() => undefined))?.mtimeMs ?? 0

/** The extracted text of the upload that a path names, if that is this member's own. */
export function ownUploadText({ store }: App, path: string, owner: string | null): string | undefined {
  // A member knows no path on the host, and names an upload by its id.
  if (dirname(resolve(store.filesDir, path)) !== resolve(store.filesDir)) return
  const meta = store.fileMeta(basename(path, '.txt'))
  if (!meta || meta.private || !owner || meta.owner !== owner || isLeftOut(meta.name)) return
  return resolve(`${store.filePath(meta.id)}.txt`)
}

/** The files of a library that the rules let in, each once and in the order of their paths. */
export async function findFiles(app: App, library: Library, signal: AbortSignal) {
  const roots = app.tenant
    ? library.paths.flatMap((path) => ownUploadText(app, path, library.owner) ?? [])
    : library.paths.map(absolute)
  const found = new Map<string, FoundFile>()
  const folderTimes: FolderTimes = new Map()
  for (const root of roots) {
    // Before the walk, so that the next check sees what is added meanwhile.
    folderTimes.set(root, await changeTime(root))
    for await (const file of filesOf(app, root, signal, folderTimes)) {
      if (hasText(file.path) && ![file.path, file.real].some(isLeftOut) && !found.has(file.path))
        found.set(file.path, file)
    }
  }
  return { files: [...found.values()].sort((a, b) => (a.path < b.path ? -1 : 1)), folderTimes }
}

async function* filesOf(
  app: App,
  root: string,
  signal: AbortSignal,
  folderTimes: FolderTimes,
): AsyncGenerator<FoundFile> {
  const info = await stat(root).catch(() => undefined)
  if (!info || (await isClosedFile(app, root))) return
  const realRoot = await realPath(root)
  // A member knows an upload by its name, not by the id under which it is stored.
  const upload = app.tenant && app.store.fileMeta(basename(root, '.txt'))
  if (info.isFile()) yield { path: root, real: realRoot, rel: upload?.name || basename(root) }
  if (!info.isDirectory()) return

  // The data folder holds the indexes themselves, and the chats of everybody.
  const dataFolder = await realPath(closedFolder(app))
  if (realRoot === dataFolder) return
  const breathe = breather()
  const folders = [realRoot]
  for (const folder of folders) {
    signal.throwIfAborted()
    folderTimes.set(folder, await changeTime(folder))
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      await breathe()
      const real = join(folder, entry.name)
      if (real === dataFolder || (hasClosedName(entry.name) && (await isClosedFile(app, real)))) continue
      // A link is neither of the two.
      if (entry.isDirectory() && !isSkippedFolder(entry.name)) folders.push(real)
      if (!entry.isFile()) continue
      const rel = relative(realRoot, real)
      yield { path: join(root, rel), real, rel }
    }
  }
}
