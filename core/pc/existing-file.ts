import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { errorText } from '../../common/text.ts'
import { assertRegular } from '../system/regular-file.ts'

/** The facts of something that a model names; where there is nothing, the failure tells where to look. */
export async function existing(path: string): Promise<Stats> {
  try {
    return await stat(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const folder = await nearestFolder(dirname(path))
    throw new Error(`${errorText(error)}. ${folder} exists; list_directory shows what is in it.`)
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
