import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { freshFolder } from '../start.ts'

/** Stands in for these programs of the system from now on. Returns what tells the arguments that they got. */
export async function fakeOpeners(...names: string[]): Promise<() => string[]> {
  const bin = await freshFolder()
  const opened = join(bin, 'opened')
  for (const name of names)
    writeFileSync(join(bin, name), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n`, { mode: 0o755 })
  process.env.PATH = bin + delimiter + process.env.PATH
  return () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : [])
}
