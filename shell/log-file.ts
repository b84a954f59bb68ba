import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'

/** Adds a line, with the time, to a file in the data folder's `logs`. A full disk costs only the line. */
export function appendToLog(dataDir: string, file: string, text: string): void {
  try {
    const folder = join(dataDir, 'logs')
    mkdirSync(folder, { recursive: true })
    appendFileSync(join(folder, file), `${new Date().toISOString()} ${text}\n`)
  } catch {}
}
