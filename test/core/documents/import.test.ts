import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { cellText } from '../../../common/documents.ts'
import { moveFormula } from '../../../core/documents/formulas/formulas.ts'
import { readOfficeBuffer } from '../../../core/documents/import.ts'
import { isDateFormat } from '../../../core/documents/shown-number.ts'
import { wordFile, zip } from '../../fakes/office-files.ts'

/** Saved by LibreOffice. */
const ORDERS = readFileSync(new URL('./orders.xlsx', import.meta.url))

const workbook = (rows: string, settings = '') =>
  zip({
    'xl/workbook.xml': `<workbook>${settings}<sheets><sheet name="Data" r:id="a"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="a" Target="worksheets/sheet1.xml"/></Relationships>',
    'xl/styles.xml': '<styleSheet><cellXfs><xf/><xf numFmtId="14"/></cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`,
  })

const texts = (file: Uint8Array) =>
  readOfficeBuffer(file, 'xlsx').sheets[0].rows.map((row) => row.map(cellText))

test("another program's workbook keeps its dates, and its formulas their cells", () => {
  const { title, sheets } = readOfficeBuffer(ORDERS, 'xlsx')
  expect(title).toBe('Orders')
  expect(sheets[0].rows[1].slice(0, 2)).toEqual([{ v: 45292, fmt: 'date' }, { v: 'Tea & cups' }])
  expect(sheets[0].rows.map((row) => row[4])).toEqual([
    ...[{ v: 'Sum' }, { v: 9, f: '=C2*D2' }, { v: 20, f: '=C3*D3' }, undefined, undefined],
    { v: 29, f: '=SUM(E2:E3)' },
  ])
})

test.each([
  [
    'rows that a file leaves out',
    '<row r="1"><c r="C1"><v>1</v></c></row><row r="4"><c><v>2</v></c></row>',
    [['', '', '1'], [], [], ['2']],
  ],
  [
    'a formula that was filled down',
    '<row><c><f t="shared" si="0">B1*$C$1</f></c></row><row><c><f t="shared" si="0"/><v>2</v></c></row>',
    [['=B1*$C$1'], ['=B2*$C$1']],
  ],
  [
    'cells and rows that are only formatted',
    `<row><c><v>1</v></c><c r="AMJ1" s="1"/></row>${'<row><c s="1"/></row>'.repeat(1000)}`,
    [['1']],
  ],
  [
    'errors, pronunciation, written-out days and unknown references',
    '<row><c t="e"><v>#DIV/0!</v></c><c t="inlineStr"><is><t>東京</t><rPh><t>トウキョウ</t></rPh></is></c>' +
      '<c t="d"><v>2024-01-01T10:00:00</v></c><c t="str"><v>&nbsp;&#x1F600;</v></c></row>',
    [['#DIV/0!', '東京', '2024-01-01', '&nbsp;😀']],
  ],
])('%s', (_, rows, expected) => {
  expect(texts(workbook(rows))).toEqual(expected)
})

test('dates are told by their format, also in a workbook that counts from 1904', () => {
  const late = workbook('<row><c s="1"><v>43830</v></c></row>', '<workbookPr date1904="1"/>')
  expect(texts(late)).toEqual([['2024-01-01']])
  const unknown = readOfficeBuffer(workbook('<row><c s="1"><f>TODAY()</f></c></row>'), 'xlsx')
  expect(unknown.sheets[0].rows).toEqual([[{ v: 0, f: '=TODAY()', fmt: 'date' }]])
  const dates = ['dd/mm/yyyy', 'm/d', 'd mmm', '[$-409]mmm\\-yy']
  const others = ['hh:mm', '0 "days"', '[Red]0.00', 'General', '#,##0 USD']
  expect([...dates, ...others].filter(isDateFormat)).toEqual(dates)
})

test('a copied formula moves its references and nothing else', () => {
  expect(moveFormula(`LOG10(A1)+$A1+A$1+SUM(Z:Z,1:2)&"A1"&'A1 x'!A1&Q1!A1&1.5E3`, 2, 1)).toBe(
    `LOG10(B3)+$A3+B$1+SUM(AA:AA,3:4)&"A1"&'A1 x'!B3&Q1!B3&1.5E3`,
  )
})

test('of a file that goes beyond what a new one may hold, the beginning is shown and the size is told', () => {
  const cell = (reference: string) => `<c r="${reference}"><v>1</v></c>`
  const large = workbook(
    `<row r="1">${cell('A1')}${cell('AAAAAAA1')}</row><row r="900">${cell('B900')}</row>`,
  )
  const [{ rows, size }] = readOfficeBuffer(large, 'xlsx').sheets
  expect([rows.length, rows[0].length, size]).toEqual([1, 50, { rows: 900, cols: 321272407 }])
  const { doc } = readOfficeBuffer(wordFile(Array(700).fill('x'.repeat(3000))), 'docx')
  expect(doc.sections[0]).toMatchObject({ count: 699, paragraphs: { length: 500, 0: 'x'.repeat(2000) } })
})

test.each([
  ['xlsx', workbook('<row><c></row>'), 'that file could not be read.'],
  ['xlsx', wordFile(['Plan']), 'that spreadsheet has no sheets.'],
  ['pptx', wordFile(['Plan']), 'that presentation has no slides.'],
  ['docx', Buffer.from('Just a text with that name'), 'that file is not a valid Office file.'],
] as const)('a file that cannot be taken over (%s, %#) is refused', (kind, file, message) => {
  expect(() => readOfficeBuffer(file, kind)).toThrow(expect.objectContaining({ status: 400, message }))
})

test('a Word file gives each paragraph once, and its first one is the title', () => {
  const box = '<w:txbxContent><w:p><w:t>In a box</w:t></w:p></w:txbxContent>'
  const second = `Step </w:t><mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback><w:t>one`
  expect(readOfficeBuffer(wordFile(['Plan', second]), 'docx')).toMatchObject({
    title: 'Plan',
    doc: { sections: [{ heading: 'Plan', paragraphs: ['In a box', 'Step one'] }] },
  })
})
