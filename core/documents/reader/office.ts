import { readFile } from 'node:fs/promises'
import type { DocumentKind } from '../../../common/documents.ts'
import { officeText } from '../office-text.ts'

/** The whole text of a Word, Excel or PowerPoint file on disk. */
export default async function office(file: { path: string; kind: DocumentKind }) {
  return officeText(await readFile(file.path), file.kind)
}
