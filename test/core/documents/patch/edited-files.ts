/** Changes Office files as models ask for it, and builds the text of Word files. */
import { patchOffice } from '../../../../core/documents/patch/patch.ts'
import { readZip } from '../../../../core/documents/zip.ts'

export function edit(file: Uint8Array, kind: 'xlsx' | 'docx' | 'pptx', ...ops: object[]) {
  const before = readZip(file)
  const { bytes, ir, diff } = patchOffice(file, { kind, title: 'Mine' }, ops)
  const after = readZip(bytes)
  const names = [...new Set([...before.keys(), ...after.keys()])]
  const changed = names.filter((name) => String(before.get(name)) !== String(after.get(name)))
  return { bytes, ir, diff, changed, part: (name: string) => String(after.get(name)) }
}

export const run = (words: string, look = '') => `<w:r>${look}<w:t xml:space="preserve">${words}</w:t></w:r>`
export const cell = (words: string) => `<w:tc><w:p>${words && run(words)}</w:p></w:tc>`
export const BOLD = '<w:rPr><w:b/></w:rPr>'

const numbering = (id: number, format: string, sign: string) =>
  `<w:abstractNum w:abstractNumId="${id}"><w:lvl w:ilvl="0"><w:numFmt w:val="${format}"/><w:lvlText w:val="${sign}"/></w:lvl></w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`
/** 1 has bullets, and 2 numbers. */
export const LISTS = `<w:numbering xmlns:w="w">${numbering(1, 'bullet', '•')}${numbering(2, 'decimal', '%1.')}</w:numbering>`
