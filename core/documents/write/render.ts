import type { DocumentIr } from '../../../common/documents.ts'
import { renderDocx } from './docx.ts'
import { renderPptx } from './pptx.ts'
import { renderXlsx } from './xlsx.ts'

const WRITERS = { docx: renderDocx, xlsx: renderXlsx, pptx: renderPptx }

/** The bytes of the file. */
export const renderDocument = async (ir: DocumentIr): Promise<Uint8Array> => WRITERS[ir.kind](ir)
