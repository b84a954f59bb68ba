import { chmodSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { appendContent, changeFile, replaceContent } from '../../../core/pc/change-file.ts'
import { IS_WIN } from '../../../core/system/platform.ts'
import { freshFolder } from '../../start.ts'

let folder: string
let file: string
beforeEach(async () => {
  folder = await freshFolder()
  file = join(folder, 'run.sh')
  writeFileSync(file, 'old content')
})
afterEach(() => rm(folder, { recursive: true }))

test('changes of one file wait for each other, whichever way they reach it', async () => {
  const link = join(folder, 'link')
  symlinkSync('run.sh', link)
  const add = (path: string, letter: string) =>
    changeFile(path, async (target) => replaceContent(target, readFileSync(target, 'utf8') + letter))
  const failed = changeFile(file, () => Promise.reject(new Error('no')))
  await Promise.allSettled([failed, ...[...'abcdef'].map((letter) => add(file, letter)), add(link, '!')])
  expect(readFileSync(file, 'utf8')).toMatch(/^old content(?=.*!)!?a!?b!?c!?d!?e!?f!?$/)
  expect(readdirSync(folder).sort()).toEqual(['link', 'run.sh'])
})

describe.skipIf(IS_WIN)('a file', () => {
  test('keeps its mode, and its content until the new one is whole', async () => {
    chmodSync(file, 0o751)
    const { ino } = statSync(file)
    await replaceContent(file, 'new')
    expect(statSync(file).mode & 0o777).toBe(0o751)
    expect(statSync(file).ino).not.toBe(ino)
  })

  test('is written in place where its folder takes no other', async () => {
    chmodSync(file, 0o666)
    chmodSync(folder, 0o555)
    await withoutPrivileges(async () => {
      for (const content of ['longer than the old content', 'short']) {
        await replaceContent(file, content)
        expect(readFileSync(file, 'utf8')).toBe(content)
      }
      await expect(replaceContent(join(folder, 'other'), '')).rejects.toThrow(
        `EACCES: permission denied, open '${join(folder, 'other')}'`,
      )
    })
    chmodSync(folder, 0o755)
  })

  test('that is protected stays as it is', async () => {
    chmodSync(file, 0o444)
    chmodSync(folder, 0o777)
    await withoutPrivileges(async () => {
      await expect(replaceContent(file, 'new')).rejects.toThrow('EACCES')
      await expect(appendContent(file, 'new')).rejects.toThrow('EACCES')
    })
    expect(readFileSync(file, 'utf8')).toBe('old content')
  })
})

const NOBODY = 65_534

/** The system's administrator may write everywhere. */
async function withoutPrivileges(work: () => Promise<void>): Promise<void> {
  const user = process.geteuid!()
  if (user === 0) process.seteuid!(NOBODY)
  try {
    await work()
  } finally {
    process.seteuid!(user)
  }
}
