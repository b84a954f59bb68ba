import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

/** Where a path ends when every link is followed, also for a file that does not exist yet. */
export async function realPath(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const folder = dirname(path)
    if (folder === path) return path
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    const link = missing ? await readlink(path).catch(() => undefined) : undefined
    // A link counts from the folder that holds it, not from the one that leads there.
    const parent = await realPath(folder)
    return link === undefined ? join(parent, basename(path)) : realPath(resolve(parent, link))
  }
}
