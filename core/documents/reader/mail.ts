import { readFile } from 'node:fs/promises'
import { mailText } from '../mail-text.ts'

/** What a saved mail says, given as its path or its bytes. */
export default async function mail(source: string | Uint8Array): Promise<string> {
  return mailText(typeof source === 'string' ? await readFile(source) : source)
}
