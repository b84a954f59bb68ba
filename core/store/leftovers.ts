import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isAlive } from '../system/platform.ts'

/** As `temporaryName` makes them, with the id of the writing process. */
const TEMPORARY = /\.(\d+)\.tmp\d*$/
/** Levels of folders below the data folder in which data files lie. */
const DEPTH = 2
/** The web engine's own, the organisations', which clear theirs, and what was made for a person. */
const NOT_OURS = new Set(['engine', 'tenants', 'exports'])

/** Removes the temporary files that a killed program left in a data folder. */
export async function clearLeftovers(folder: string, depth = DEPTH): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const writer = entry.isFile() && TEMPORARY.exec(entry.name)?.[1]
    if (writer && !isAlive(Number(writer))) await rm(join(folder, entry.name), { force: true })
    else if (depth && entry.isDirectory() && !NOT_OURS.has(entry.name)) {
      await clearLeftovers(join(folder, entry.name), depth - 1)
    }
  }
}
