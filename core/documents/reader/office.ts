import { readFile } from 'node:fs/promises'
import { officeText } from '../office-text.ts'

/** The whole text of a Word, Excel or PowerPoint file on disk. */
export default async function office(file: { path: string; kind: 'xlsx' | 'docx' | 'pptx' }) {
  return officeText(await readFile(file.path), file.kind)
}
