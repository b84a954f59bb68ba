import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname } from 'node:path'
import { errorText } from '../../common/errors.ts'
import { assertRegular } from '../system/regular-file.ts'

/** The facts of something that a model names; where there is nothing, the failure tells where to look. */
export async function existing(path: string): Promise<Stats> {
  try {
    return await stat(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const folder = await nearestFolder(dirname(path))
    // "What is in sales.csv?" names no folder, and it is rarely this one.
    const help =
      folder === homedir() && extname(path)
        ? `search_files with the root ${folder} finds it by its name.`
        : `${folder} exists; list_directory shows what is in it.`
    throw new Error(`${errorText(error)}. ${help}`)
  }
}

export async function existingFile(path: string): Promise<Stats> {
  const info = await existing(path)
  if (info.isDirectory()) throw new Error(`${path} is a folder; use list_directory.`)
  assertRegular(path, info)
  return info
}

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (info) => info.isDirectory(),
    () => false,
  )

async function nearestFolder(path: string): Promise<string> {
  const parent = dirname(path)
  return (await isFolder(path)) || parent === path ? path : nearestFolder(parent)
}
