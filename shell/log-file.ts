import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** Bytes after which a log begins anew. The one before is kept beside it. */
const FULL = 1_000_000

/** Adds a line, with the time, to a file in the data folder's `logs`. A full disk costs only the line. */
export function appendToLog(dataDir: string, file: string, text: string): void {
  try {
    const folder = join(dataDir, 'logs')
    const path = join(folder, file)
    mkdirSync(folder, { recursive: true })
    if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > FULL) renameSync(path, `${path}.old`)
    appendFileSync(path, `${new Date().toISOString()} ${text}\n`)
  } catch {}
}
