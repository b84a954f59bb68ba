import { constants, crc32, deflateRawSync } from 'node:zlib'

const deflate = (data: Buffer): Buffer => deflateRawSync(data, { level: 1 })

/** A ZIP archive of these parts, deflated as office programs do. */
export function zip(parts: Record<string, string | Uint8Array>, pack = deflate): Buffer {
  const local: Buffer[] = []
  const central: Buffer[] = []
  let offset = 0
  for (const [name, content] of Object.entries(parts)) {
    const data = Buffer.from(content as string)
    const packed = pack(data)
    const fields = Buffer.alloc(26)
    fields.writeUInt16LE(20, 0)
    fields.writeUInt16LE(8, 4)
    fields.writeUInt32LE(crc32(data), 10)
    fields.writeUInt32LE(packed.length, 14)
    fields.writeUInt32LE(data.length, 18)
    fields.writeUInt16LE(Buffer.byteLength(name), 22)
    const entry = Buffer.concat([Buffer.from('PK\x03\x04'), fields, Buffer.from(name), packed])
    const rest = Buffer.alloc(14)
    rest.writeUInt32LE(offset, 10)
    central.push(Buffer.concat([Buffer.from('PK\x01\x02\x14\0'), fields, rest, Buffer.from(name)]))
    local.push(entry)
    offset += entry.length
  }
  const end = Buffer.alloc(18)
  end.writeUInt16LE(central.length, 4)
  end.writeUInt16LE(central.length, 6)
  end.writeUInt32LE(Buffer.concat(central).length, 8)
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...local, ...central, Buffer.from('PK\x05\x06'), end])
}

/** An archive whose one entry claims to hold a byte and unpacks to 300 MB. */
export function zipBomb(name: string): Buffer {
  const megabyte = deflateRawSync(Buffer.alloc(1024 ** 2), { finishFlush: constants.Z_FULL_FLUSH })
  return zip({ [name]: 'x' }, (last) => Buffer.concat([...Array(300).fill(megabyte), deflate(last)]))
}

const OOXML = 'http://schemas.openxmlformats.org'

/** A Word file with these paragraphs. */
export function wordFile(paragraphs: string[]): Buffer {
  const body = paragraphs.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join('')
  return zip({
    '[Content_Types].xml': `<Types xmlns="${OOXML}/package/2006/content-types"><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': `<Relationships xmlns="${OOXML}/package/2006/relationships"><Relationship Id="rId1" Type="${OOXML}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
    'word/document.xml': `<w:document xmlns:w="${OOXML}/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
  })
}

/** A file of an Office program before 2007, as far as its name tells it: "Workbook", "WordDocument" … */
export function oldOfficeFile(stream: string): Buffer {
  const file = Buffer.alloc(1024)
  file.write('\xd0\xcf\x11\xe0', 'latin1')
  file.writeUInt16LE(2 * stream.length + 2, 512 + 64)
  file.write(stream, 512, 'utf16le')
  return file
}

/** A PDF with one line of text on each page. */
export function pdfFile(pages: string[]): Buffer {
  return pdfOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${4 + 2 * i} 0 R`).join(' ')}]>>`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...pages.flatMap((text, i) => [
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + 2 * i} 0 R>>`,
      pdfStream(text && `BT /F1 12 Tf 50 700 Td (${text}) Tj ET`),
    ]),
  ])
}

export const pdfStream = (content: string) => `<</Length ${content.length}>>stream\n${content}\nendstream`

/**
 * As in many files, the font lies on the reader's PC, and a table says what its codes mean. <82a082a2> is あい.
 */
export const JAPANESE_FONT = `<</Type/Font/Subtype/Type0/BaseFont/Ryumin-Light/Encoding/90ms-RKSJ-H
  /DescendantFonts[<</Type/Font/Subtype/CIDFontType0/BaseFont/Ryumin-Light
    /CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>>>]>>`

/** A PDF of these objects, numbered from 1; the first is its catalogue. */
export function pdfOf(objects: string[]): Buffer {
  let file = '%PDF-1.4\n'
  const offsets = objects.map((object, i) => {
    const at = file.length
    file += `${i + 1} 0 obj${object}endobj\n`
    return `${String(at).padStart(10, '0')} 00000 n \n`
  })
  const table = file.length
  file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${offsets.join('')}`
  file += `trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${table}\n%%EOF`
  return Buffer.from(file, 'latin1')
}
