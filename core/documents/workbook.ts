import { MAX_TEXT } from '../system/reader.ts'
import type { OfficeContent, Parts } from './office-text.ts'
import { type Attributes, readXml } from './xml.ts'

/** Empty cells written out between two cells of a row: a reference can name a column in the millions. */
const MAX_GAP = 50
const DAY_MS = 86_400_000
const SERIAL_DAY_ZERO = Date.UTC(1899, 11, 30)

/** The sheets of a workbook, cell by cell. */
export function workbook(parts: Parts): OfficeContent {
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
