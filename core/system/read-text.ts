import { readFileSync } from 'node:fs'

/** A small file of our own; nothing when it is missing or cannot be read. */
export function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
