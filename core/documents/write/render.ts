import type { DocumentIr } from '../../../common/documents.ts'
import { renderDocx } from './docx.ts'
import { renderPptx } from './pptx.ts'
import { loadFormulas } from './word-formula.ts'
import { renderXlsx } from './xlsx.ts'

const WRITERS = { docx: renderDocx, xlsx: renderXlsx, pptx: renderPptx }

/** The bytes of the file. */
export async function renderDocument(ir: DocumentIr): Promise<Uint8Array> {
  await loadFormulas([ir.doc, ir.slides])
  return WRITERS[ir.kind](ir)
}
