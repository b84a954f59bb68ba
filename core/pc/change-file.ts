import { constants, type Stats } from 'node:fs'
import { access, chmod, chown, mkdir, open, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorText } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { realPath } from '../system/real-path.ts'
import { assertRegular } from '../system/regular-file.ts'

/** The folder takes no new file, or another program holds this one open: it can still be written in place. */
const ONLY_IN_PLACE = ['EACCES', 'EBUSY', 'EPERM', 'EROFS']

const turns = new Map<string, Promise<unknown>>()

/**
 * Changes one file after the other changes of the same file, in the order in which they were asked for: two
 * that a model makes at once would otherwise undo each other. `change` gets the place where all links end.
 */
export const changeFile = <T>(path: string, change: (target: string) => Promise<T>): Promise<T> =>
  inTurn(`written as ${path}`, async () => {
    const target = await realPath(path)
    return inTurn(target, () => change(target))
  })

async function inTurn<T>(key: string, work: () => Promise<T>): Promise<T> {
  const before = turns.get(key)
  const mine = before ? before.then(work, work) : work()
  turns.set(key, mine)
  try {
    return await mine
  } finally {
    if (turns.get(key) === mine) turns.delete(key)
  }
}

/** Gives a file new content: whoever reads it, and whatever fails, sees the old content or the new. */
export async function replaceContent(path: string, content: string | Uint8Array): Promise<void> {
  const old = await writable(path)
  const beside = join(dirname(path), `.${uid('brennic_')}.tmp`)
  try {
    await writeFile(beside, content, { flag: 'wx', mode: old?.mode, flush: true })
    if (old) {
      await chown(beside, old.uid, old.gid)
      await chmod(beside, old.mode)
    }
    await rename(beside, path)
  } catch (error) {
    await rm(beside, { force: true })
    if (old && ONLY_IN_PLACE.includes((error as NodeJS.ErrnoException).code!)) {
      return writeInPlace(path, old.size, Buffer.from(content as string))
    }
    throw new Error(errorText(error).replace(beside, path))
  }
}

/** Adds to the end of a file, which is made when it is missing: all of the content or nothing. */
export async function appendContent(path: string, content: string | Uint8Array): Promise<void> {
  await writable(path)
  const file = await open(path, 'a')
  try {
    const { size } = await file.stat()
    try {
      await file.appendFile(content)
    } catch (error) {
      await file.truncate(size)
      throw error
    }
  } finally {
    await file.close()
  }
}

/** The facts of the file that is to be written, if there is one. Its folder is made. */
async function writable(path: string): Promise<Stats | undefined> {
  await mkdir(dirname(path), { recursive: true })
  const old = await stat(path).catch((error) => {
    if (error.code !== 'ENOENT') throw error
  })
  if (!old) return
  if (old.isDirectory()) throw new Error(`${path} is a folder; give the path of a file.`)
  assertRegular(path, old)
  // A new file in its place would pass over a file's write protection.
  await access(path, constants.W_OK)
  return old
}

/** What makes the file longer comes first: when the disk is full, the old content is still whole. */
async function writeInPlace(path: string, size: number, content: Uint8Array): Promise<void> {
  if (content.length > size) await appendContent(path, content.subarray(size))
  const file = await open(path, 'r+')
  try {
    await file.writeFile(content.subarray(0, size))
    await file.truncate(content.length)
  } finally {
    await file.close()
  }
}
