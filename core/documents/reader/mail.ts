import { readFile } from 'node:fs/promises'
import { type MailFile, mailText } from '../mail-text.ts'

/** What a saved mail says, given as its path or its bytes, and the files that came with it. */
export default async function mail(source: string | Uint8Array) {
  const files: MailFile[] = []
  const text = await mailText(typeof source === 'string' ? await readFile(source) : source, files)
  return { text, files }
}
