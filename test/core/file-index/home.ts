import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { freshFolder } from '../../start.ts'

/** A home folder with these files, until the test ends. */
export async function homeWith(...files: string[]): Promise<string> {
  const home = await freshFolder()
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  for (const file of files) {
    mkdirSync(dirname(join(home, file)), { recursive: true })
    writeFileSync(join(home, file), `This is ${file}`)
  }
  return home
}
