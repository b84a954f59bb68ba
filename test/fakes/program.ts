import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { onTestFinished } from 'vitest'

/** Puts a program of that name first on the search path until the test ends. Returns its folder. */
export function fakeProgram(name: string, script: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'brennic-program-'))
  const file = join(folder, name)
  writeFileSync(file, `#!${process.execPath}\n${script}`)
  chmodSync(file, 0o755)
  const before = process.env.PATH
  process.env.PATH = folder + delimiter + before
  onTestFinished(() => {
    process.env.PATH = before
    rmSync(folder, { recursive: true, force: true })
  })
  return folder
}
