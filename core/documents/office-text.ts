import { SaxesParser } from 'saxes'
import { MAX_TEXT } from '../system/reader.ts'
import { readZip } from './zip.ts'

type Parts = Map<string, Buffer>
type Attributes = Record<string, string>
type OfficeKind = 'xlsx' | 'docx' | 'pptx'

interface OfficeContent {
  summary: string
  text: string
}

/** Empty cells written out between two cells of a row: a reference can name a column in the millions. */
const MAX_GAP = 50
const MAX_HEADING = 2000
const DAY_MS = 86_400_000
const SERIAL_DAY_ZERO = Date.UTC(1899, 11, 30)

const READERS: Record<
  OfficeKind,
  (parts: Parts, bytes: Uint8Array) => OfficeContent | Promise<OfficeContent>
> = {
  xlsx: workbook,
  docx: wordDocument,
  pptx: presentation,
}

/** Everything that can be read of a Word, Excel or PowerPoint file, after one line that sums it up. */
export async function officeText(bytes: Uint8Array, kind: OfficeKind): Promise<string> {
  const { summary, text } = await READERS[kind](readZip(bytes), bytes)
  return `Document Studio (${kind}): ${summary}\n\n${text}`.slice(0, MAX_TEXT)
}

/** The paragraphs of a Word document, one a line. */
export async function wordText(bytes: Uint8Array): Promise<string> {
  return (await wordParagraphs(readZip(bytes), bytes)).join('\n')
}

async function wordDocument(parts: Parts, bytes: Uint8Array): Promise<OfficeContent> {
  const paragraphs = await wordParagraphs(parts, bytes)
  return {
    summary: paragraphs[0]?.slice(0, MAX_HEADING) ?? '(untitled section)',
    text: paragraphs.join('\n'),
  }
}

async function wordParagraphs(parts: Parts, bytes: Uint8Array): Promise<string[]> {
  try {
    const { default: mammoth } = await import('mammoth')
    const { value } = await mammoth.extractRawText({ buffer: Buffer.from(bytes) })
    return value.split(/\n+/).filter((line) => line.trim())
  } catch {
    return paragraphTexts(parts.get('word/document.xml'))
  }
}

function presentation(parts: Parts): OfficeContent {
  const slides = [...parts.keys()]
    .map((name) => Number(/^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1]))
    .filter((number) => number >= 0)
    .sort((a, b) => a - b)
    .map((number, i) => {
      const [title = 'Slide', ...bullets] = paragraphTexts(parts.get(`ppt/slides/slide${number}.xml`))
      return { heading: `Slide ${i + 1}: ${title}`, bullets }
    })
  if (!slides.length) throw new Error('that presentation has no slides.')
  return {
    summary: slides.map((slide) => slide.heading).join('; '),
    text: slides
      .map(({ heading, bullets }) => [heading, ...bullets.map((bullet) => `- ${bullet}`)].join('\n'))
      .join('\n\n'),
  }
}

/** The paragraphs of a document or a slide that hold text. */
function paragraphTexts(xml: Buffer | undefined): string[] {
  const paragraphs: string[] = []
  let paragraph = ''
  readXml(xml, {
    text: (text, element) => {
      if (element === 't') paragraph += text
    },
    close: (element) => {
      if (element !== 'p') return
      if (paragraph.trim()) paragraphs.push(paragraph)
      paragraph = ''
    },
  })
  return paragraphs
}

function workbook(parts: Parts): OfficeContent {
  const targets = new Map<string, string>()
  readXml(parts.get('xl/_rels/workbook.xml.rels'), {
    open: (element, { Id, Target = '' }) => {
      if (element !== 'Relationship') return
      targets.set(Id, Target.startsWith('/') ? Target.slice(1) : `xl/${Target.replace(/^\.\.\//, '')}`)
    },
  })
  const sheets: { name: string; part: Buffer | undefined }[] = []
  readXml(parts.get('xl/workbook.xml'), {
    open: (element, attributes) => {
      if (element !== 'sheet') return
      const id = Object.keys(attributes).find((name) => name.endsWith(':id'))
      sheets.push({ name: attributes.name, part: parts.get(targets.get(attributes[id ?? '']) ?? '') })
    },
  })
  if (!sheets.length) throw new Error('that spreadsheet has no sheets.')

  const strings = sharedStrings(parts.get('xl/sharedStrings.xml'))
  const dates = dateStyles(parts.get('xl/styles.xml'))
  let room = MAX_TEXT
  const read = sheets.map(({ name, part }) => {
    const { rows, columns } = sheetRows(part, strings, dates, room)
    for (const row of rows) room -= row.length
    return { summary: `${name}: ${rows.length} rows x ${columns} cols`, text: [name, ...rows].join('\n') }
  })
  return {
    summary: read.map((sheet) => sheet.summary).join('; '),
    text: read.map((sheet) => sheet.text).join('\n\n'),
  }
}

/** Each row as one line with tabs between its cells. */
function sheetRows(part: Buffer | undefined, strings: string[], dates: Set<number>, room: number) {
  const rows: string[] = []
  let columns = 0
  let row: string[] = []
  let cell: Attributes = {}
  let found: Record<string, string> = {}
  readXml(part, {
    open: (element, attributes) => {
      if (element === 'row') row = []
      if (element !== 'c') return
      cell = attributes
      found = {}
    },
    text: (text, element) => {
      found[element] = (found[element] ?? '') + text
    },
    close: (element) => {
      if (element === 'row' && room > 0) {
        columns = Math.max(columns, row.length)
        const line = row.join('\t')
        room -= line.length
        rows.push(line)
      }
      if (element !== 'c') return
      const column = cell.r ? columnIndex(cell.r) : row.length
      for (let gap = Math.min(column - row.length, MAX_GAP); gap > 0; gap--) row.push('')
      row.push(cellText(cell, found, strings, dates))
    },
  })
  return { rows, columns }
}

function cellText(
  cell: Attributes,
  { v, f, t }: Record<string, string>,
  strings: string[],
  dates: Set<number>,
): string {
  if (cell.t === 's') return strings[Number(v)] ?? ''
  if (cell.t === 'inlineStr') return t ?? ''
  if (cell.t === 'b') return v === '1' ? 'TRUE' : 'FALSE'
  if (v === undefined) return f ? `=${f}` : ''
  const serial = Number(v)
  if (!dates.has(Number(cell.s)) || cell.t === 'str' || !Number.isFinite(serial)) return v
  const date = new Date(SERIAL_DAY_ZERO + serial * DAY_MS)
  return Number.isNaN(date.getTime()) ? v : date.toISOString().slice(0, 10)
}

function sharedStrings(xml: Buffer | undefined): string[] {
  const strings: string[] = []
  let string = ''
  readXml(xml, {
    text: (text, element) => {
      if (element === 't') string += text
    },
    close: (element) => {
      if (element !== 'si') return
      strings.push(string)
      string = ''
    },
  })
  return strings
}

/** The cell styles that show a number as a day. */
function dateStyles(xml: Buffer | undefined): Set<number> {
  const formats = new Set(['14', '15', '16', '17', '22'])
  const styles = new Set<number>()
  let inCellFormats = false
  let style = 0
  readXml(xml, {
    open: (element, { numFmtId, formatCode = '' }) => {
      const code = formatCode.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '')
      if (element === 'numFmt' && /[dy]/i.test(code)) formats.add(numFmtId)
      if (element === 'cellXfs') inCellFormats = true
      if (element === 'xf' && inCellFormats && formats.has(numFmtId)) styles.add(style)
      if (element === 'xf' && inCellFormats) style++
    },
    close: (element) => {
      if (element === 'cellXfs') inCellFormats = false
    },
  })
  return styles
}

/** From 0; "AB12" is 27. */
function columnIndex(reference: string): number {
  let column = 0
  for (const letter of /^[a-z]*/i.exec(reference)![0].toUpperCase())
    column = column * 26 + letter.charCodeAt(0) - 64
  return column - 1
}

/** Names are handed over without their prefix, which every writer chooses for itself. */
function readXml(
  xml: Buffer | undefined,
  on: {
    open?(element: string, attributes: Attributes): void
    text?(text: string, element: string): void
    close?(element: string): void
  },
) {
  if (!xml) return
  const parser = new SaxesParser({ position: false })
  const open: string[] = []
  parser.on('opentag', ({ name, attributes }) => {
    open.push(name.slice(name.indexOf(':') + 1))
    on.open?.(open.at(-1)!, attributes as Attributes)
  })
  parser.on('text', (text) => open.length && on.text?.(text, open.at(-1)!))
  parser.on('cdata', (text) => on.text?.(text, open.at(-1)!))
  parser.on('closetag', () => on.close?.(open.pop()!))
  parser.write(xml.toString('utf8')).close()
}
