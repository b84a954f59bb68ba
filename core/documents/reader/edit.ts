import type { DocumentIr } from '../../../common/documents.ts'
import { patchOffice } from '../patch/patch.ts'
import { loadFormulas } from '../write/word-formula.ts'

/** An Office file that somebody else made with these edits in it. */
export default async function edit(file: {
  bytes: Uint8Array
  document: Pick<DocumentIr, 'kind' | 'title'>
  ops: unknown
}) {
  await loadFormulas(file.ops)
  return patchOffice(file.bytes, file.document, file.ops)
}
