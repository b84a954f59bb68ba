/** Files of this PC that documents are written to. */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { App } from '../../common/app.ts'
import { changeFile, replaceContent } from '../pc/change-file.ts'
import { existingFile } from '../pc/existing-file.ts'
import { openableFile } from '../pc/openable-file.ts'
import { refuse } from './model.ts'

export async function readPcFile(app: App, path: string): Promise<Buffer> {
  await openableFile(app, path)
  await existingFile(path)
  return readFile(path)
}

/** `before` is what the new content was made from: whatever a person saved meanwhile stays. */
export const replacePcFile = (app: App, path: string, before: Uint8Array, content: Uint8Array) =>
  changeFile(path, async (target) => {
    await openableFile(app, path)
    // A file that was deleted comes back.
    if (existsSync(target) && !(await readFile(target)).equals(before))
      refuse(`${path} was changed in the meantime. Try again.`)
    await replaceContent(target, content).catch((error) => {
      if (error.code !== 'EBUSY') throw error
      refuse(`${path} is open in another program. The user must close it there first.`)
    })
  })

/** Whether an Office program shows the file: they leave a file of their own beside it. */
export function isOpenElsewhere(path: string): boolean {
  const [folder, name] = [dirname(path), basename(path)]
  const locks = [`.~lock.${name}#`, `~$${name}`, `~$${name.slice(1)}`, `~$${name.slice(2)}`]
  return locks.some((lock) => existsSync(join(folder, lock)))
}

export const writeNewPcFile = (app: App, path: string, content: Uint8Array) =>
  changeFile(path, async (target) => {
    await openableFile(app, path)
    if (existsSync(target))
      refuse(`${path} is there already. Change it with edit_document, or give another name.`)
    await replaceContent(target, content)
  })
