import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

/** Where a path ends when every link is followed, also for a file that does not exist yet. */
export async function realPath(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    const link = missing ? await readlink(path).catch(() => undefined) : undefined
    if (link !== undefined) return realPath(resolve(dirname(path), link))
    const parent = dirname(path)
    return parent === path ? path : join(await realPath(parent), basename(path))
  }
}
