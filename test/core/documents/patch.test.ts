import { expect, test } from 'vitest'
import { buildPptx } from '../../../core/decks/pptx.ts'
import { validateSpec } from '../../../core/documents/model.ts'
import { patchOffice } from '../../../core/documents/patch/patch.ts'
import editFile from '../../../core/documents/reader/edit.ts'
import { renderDocx } from '../../../core/documents/write/docx.ts'
import { readZip } from '../../../core/documents/zip.ts'
import { workbookRows } from '../../../core/sheets/workbook-rows.ts'
import { zip } from '../../fakes/office-files.ts'
import { faultsOf } from './validator.ts'

const REFERENCES = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const list = (...entries: [id: string, type: string, target: string][]) =>
  `<Relationships>${entries.map(([id, type, target]) => `<Relationship Id="${id}" Type="${REFERENCES}/${type}" Target="${target}"/>`).join('')}</Relationships>`

const row = (number: number, cells: string) => `<row r="${number}" spans="1:2" ht="20">${cells}</row>`
const text = (reference: string, words: string) =>
  `<c r="${reference}" s="1" t="inlineStr"><is><t>${words}</t></is></c>`

/** A sheet of a person's own: an empty row, a merged title, formats, a chart, a picture and a table. */
function budget(rows: string, parts: Record<string, string> = {}) {
  return zip({
    '[Content_Types].xml': '<Types><Override PartName="/xl/calcChain.xml" ContentType="x"/></Types>',
    '_rels/.rels': list(['rId1', 'officeDocument', 'xl/workbook.xml']),
    'xl/workbook.xml':
      '<workbook xmlns:r="r"><sheets><sheet name="Lists" r:id="rId2" state="hidden"/><sheet name="Budget" r:id="rId1"/></sheets>' +
      '<definedNames><definedName name="Costs">Budget!$B$4:$B$6</definedName></definedNames></workbook>',
    'xl/_rels/workbook.xml.rels': list(
      ['rId1', 'worksheet', 'worksheets/sheet1.xml'],
      ['rId2', 'worksheet', 'worksheets/sheet2.xml'],
      ['rId3', 'calcChain', 'calcChain.xml'],
      ['rId4', 'styles', 'styles.xml'],
    ),
    'xl/calcChain.xml': '<calcChain/>',
    'xl/styles.xml':
      '<styleSheet><numFmts><numFmt numFmtId="170" formatCode="#,##0.00 &quot;€&quot;"/></numFmts><cellXfs>' +
      ['0', '0', '170', '20', '10', '14'].map((id) => `<xf numFmtId="${id}"/>`).join('') +
      '</cellXfs></styleSheet>',
    'xl/worksheets/sheet1.xml': `<worksheet xmlns:r="r"><!-- made by hand --><dimension ref="A1:B8"/><sheetData>${rows}</sheetData><mergeCells count="1"><mergeCell ref="A1:B1"/></mergeCells><drawing r:id="rId1"/></worksheet>`,
    'xl/worksheets/_rels/sheet1.xml.rels': list(['rId1', 'drawing', '../drawings/drawing1.xml']),
    'xl/worksheets/sheet2.xml':
      '<worksheet><sheetData><row><c><f>Budget!B5*2</f><v>900</v></c><c><f>1+1</f><v>2</v></c></row></sheetData></worksheet>',
    'xl/drawings/drawing1.xml': '<drawing/>',
    'xl/media/photo.png': '\x89PNG\r\n\0not really',
    ...parts,
  })
}

const ROWS = [
  row(1, text('A1', 'Household 2027')),
  row(3, text('A3', 'Item') + text('B3', 'Amount')),
  row(4, `${text('A4', 'Rent')}<c r="B4" s="2"><v>1200</v></c>`),
  row(5, `${text('A5', 'Food')}<c r="B5" s="2"><v>450</v></c>`),
  row(6, `${text('A6', 'Car')}<c r="B6" s="2"><v>300</v></c><c r="C6" s="0"/>`),
  row(8, `${text('A8', 'Total')}<c r="B8" s="2"><f>SUM(Costs)</f><v>1950</v></c>`),
]

function edit(file: Uint8Array, kind: 'xlsx' | 'docx' | 'pptx', ...ops: object[]) {
  const before = readZip(file)
  const { bytes, ir, diff } = patchOffice(file, { kind, title: 'Mine' }, ops)
  const after = readZip(bytes)
  const names = [...new Set([...before.keys(), ...after.keys()])]
  const changed = names.filter((name) => String(before.get(name)) !== String(after.get(name)))
  return { bytes, ir, diff, changed, part: (name: string) => String(after.get(name)) }
}
const edited = (file: Uint8Array, ...ops: object[]) => {
  const result = edit(file, 'xlsx', ...ops)
  return { ...result, sheet: result.part('xl/worksheets/sheet1.xml') }
}
const editSheet = (rows: string, ...ops: object[]) => edited(budget(rows), ...ops)

test('a changed cell keeps its look, and all else in the workbook stays as it was', () => {
  const { changed, diff, sheet, part, ir } = editSheet(ROWS.join(''), {
    op: 'set_cell',
    cell: 'B5',
    value: '500',
  })
  expect(diff).toBe('1 change: B5 450->500')
  // What depends on the cell is calculated anew when the file is opened, and shows no old total until then.
  expect(changed).toEqual(['xl/workbook.xml', 'xl/worksheets/sheet1.xml', 'xl/worksheets/sheet2.xml'])
  const old = String(readZip(budget(ROWS.join(''))).get('xl/worksheets/sheet1.xml'))
  expect(sheet).toBe(old.replace('<v>450</v>', '<v>500</v>').replace('<v>1950</v>', ''))
  expect(part('xl/worksheets/sheet2.xml')).toContain('<c><f>Budget!B5*2</f></c><c><f>1+1</f><v>2</v></c>')
  expect(part('xl/workbook.xml')).toContain('</definedNames><calcPr fullCalcOnLoad="1"/></workbook>')
  expect(ir.sheets[1].rows[4]).toEqual([{ v: 'Food' }, { v: 500 }])
})

test.each([
  [
    'a new row looks like the one above it',
    { op: 'add_row', row: ['Dog', '80'] },
    '<c r="A7" s="1" t="inlineStr"><is><t xml:space="preserve">Dog</t></is></c><c r="B7" s="2"><v>80</v></c></row><row r="9"',
  ],
  [
    'a cell in a row that the file leaves out',
    { op: 'set_cell', cell: 'B7', value: 5 },
    '</row><row r="7"><c r="B7" s="2"><v>5</v></c></row><row r="8"',
  ],
  ['a formula', { op: 'set_cell', cell: 'Budget!B6', value: '=B5*2' }, '<c r="B6" s="2"><f>B5*2</f></c>'],
  ['a cell in the first style', { op: 'set_cell', cell: 'C6', value: 5 }, '<c r="C6" s="0"><v>5</v></c>'],
])('%s', (_, op, expected) => {
  expect(editSheet(ROWS.join(''), op).sheet).toContain(expected)
})

test('a new row moves all that lies below it, and lists and names grow with it', () => {
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': list(
      ['rId1', 'drawing', '../drawings/drawing1.xml'],
      ['rId2', 'table', '../tables/table1.xml'],
    ),
    'xl/drawings/drawing1.xml': '<a><from><row>2</row></from></a><a><from><row>7</row></from></a>',
    'xl/tables/table1.xml':
      '<table displayName="Plan" ref="A3:B6"><autoFilter ref="A3:B6"/><tableColumns><tableColumn name="Item"/><tableColumn name="Amount"/></tableColumns></table>',
    'xl/charts/chart1.xml':
      '<c:chart><c:f>Budget!$B$4:$B$1048576</c:f><c:f>Budget!$B$4:$B$6</c:f><c:f>Lists!$B$8</c:f></c:chart>',
    'xl/worksheets/sheet2.xml':
      '<worksheet><sheetData><row><c><f>Budget!B8&amp;"B8"</f><v>1950</v></c></row></sheetData></worksheet>',
  }
  const shared = ['<f t="shared" ref="C4:C5" si="0">B4*2</f>', '<f t="shared" si="0"/>']
  const rows = ROWS.with(
    2,
    row(4, `${text('A4', 'Rent')}<c r="B4" s="2"><v>1200</v></c><c r="C4">${shared[0]}</c>`),
  ).with(3, row(5, `${text('A5', 'Food')}<c r="B5" s="2"><v>450</v></c><c r="C5">${shared[1]}</c>`))
  const { diff, sheet, part } = edited(budget(rows.join(''), parts), {
    op: 'add_row',
    row: ['Dog', 80],
    after: 'rent',
  })
  expect(diff).toBe('1 change: row 5 added to Budget, between "Rent" and "Food"; B9 counts it')
  expect(sheet).toContain('<row r="5" ht="20"><c r="A5" s="1" t="inlineStr">')
  expect(sheet).toContain('<c r="B5" s="2"><v>80</v></c><c r="C5"><f>B5*2</f></c></row><row r="6"')
  expect(sheet).toContain('<c r="C6"><f>B6*2</f></c></row><row r="7"')
  expect(sheet).toContain('<c r="B9" s="2"><f>SUM(Costs)</f></c>')
  expect(part('xl/workbook.xml')).toContain('>Budget!$B$4:$B$7<')
  expect(part('xl/drawings/drawing1.xml')).toBe(parts['xl/drawings/drawing1.xml'].replace('7', '8'))
  expect(part('xl/tables/table1.xml')).toContain('ref="A3:B7"><autoFilter ref="A3:B7"/>')
  expect(part('xl/charts/chart1.xml')).toContain(
    '$B$1048576</c:f><c:f>Budget!$B$4:$B$7</c:f><c:f>Lists!$B$8<',
  )
  expect(part('xl/worksheets/sheet2.xml')).toContain('<f>Budget!B9&amp;&quot;B8&quot;</f></c>')
})

test('a new row neither parts the table beside its own nor repeats what stands there', () => {
  const table = (name: string, range: string, ...columns: string[]) =>
    `<table displayName="${name}" ref="${range}"><tableColumns>${columns.map((column) => `<tableColumn name="${column}"/>`).join('')}</tableColumns></table>`
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': list(
      ['rId1', 'table', '../tables/table1.xml'],
      ['rId2', 'table', '../tables/table2.xml'],
    ),
    'xl/tables/table1.xml': table('Plan', 'A3:B6', 'Item', 'Amount'),
    'xl/tables/table2.xml': table('Top', 'D5:E7', 'Place', 'Sum'),
  }
  const top = [6, 7].map(
    (n) => `<c r="D${n}"><v>${n}</v></c><c r="E${n}"><f>LARGE(Plan[Amount],D${n})</f></c>`,
  )
  const rows = [
    ...ROWS.slice(0, 4),
    row(6, `${text('A6', 'Car')}<c r="B6" s="2"><v>300</v></c>${top[0]}`),
    row(7, top[1]),
  ]
  const add = (after: string) =>
    edited(budget(rows.join(''), parts), { op: 'add_row', row: ['Dog', 80], after })
  expect(() => add('Car')).toThrow('a row there would part the table beside it, in rows 6 to 7.')
  const { sheet, diff } = add('Rent')
  expect(sheet).toContain('<c r="B5" s="2"><v>80</v></c></row><row r="6"')
  expect(diff).toContain('between "Rent" and "Food"')
})

test('the first entry of a list does not look like the names of its columns', () => {
  const names = row(1, text('A1', 'Name') + text('B1', 'Phone'))
  const cells = (first: string, second: string) =>
    `<c r="A2"${first} t="inlineStr"><is><t xml:space="preserve">Ann</t></is></c><c r="B2"${second}><v>171</v></c>`
  const add = { op: 'add_row', row: ['Ann', 171] }
  expect(editSheet(names, add).sheet).toContain(`<row r="2">${cells('', '')}</row>`)
  const prepared = row(2, '<c r="A2" s="3"/><c r="B2" s="4"/>')
  expect(editSheet(names + prepared, add).sheet).toContain(cells(' s="3"', ' s="4"'))
  const diary = names + row(2, '<c r="A2" s="5"><v>46000</v></c><c r="B2" s="2"><v>5</v></c>')
  const newest = { op: 'add_row', row: ['2025-12-10', 7] }
  // A text among days would be neither sorted nor found.
  for (const [rows, place] of [
    [diary, { after: 'Name' }],
    [diary.slice(names.length), { before: 2 }],
  ] as const)
    expect(editSheet(rows, { ...newest, ...place }).sheet).toContain(
      '<row r="2" ht="20"><c r="A2" s="5"><v>46001</v></c><c r="B2" s="2"><v>7</v></c></row>',
    )
})

test('a new entry of a group belongs to its merged cell', () => {
  const prices = (...groups: string[]) =>
    `<worksheet><sheetData>${[
      row(1, text('A1', 'Tea') + text('B1', 'Green')),
      row(2, `<c r="A2"/>${text('B2', 'Black')}`),
      row(3, text('A3', 'Cake') + text('B3', 'Plum')),
    ].join(
      '',
    )}</sheetData><mergeCells>${groups.map((ref) => `<mergeCell ref="${ref}"/>`).join('')}</mergeCells></worksheet>`
  const file = budget('', { 'xl/worksheets/sheet1.xml': prices('A1:A2') })
  const add = (group: string, after: string) =>
    edited(file, { op: 'add_row', row: [group, 'White'], after }).sheet
  for (const [group, after] of [
    ['Tea', 'Green'],
    ['', 'Black'],
  ])
    expect(add(group, after)).toContain('<mergeCell ref="A1:A3"/>')
  expect(add('Juice', 'Black')).toContain('<mergeCell ref="A1:A2"/>')
})

test('a new first entry is seen below a frozen heading', () => {
  const view =
    '<sheetViews><sheetView><pane ySplit="1" topLeftCell="A2" state="frozen"/></sheetView></sheetViews>'
  const rows = row(1, text('A1', 'Item')) + row(2, text('A2', 'Rent'))
  const file = budget('', {
    'xl/worksheets/sheet1.xml': `<worksheet>${view}<sheetData>${rows}</sheetData></worksheet>`,
  })
  const { sheet } = edited(file, { op: 'add_row', row: ['Gym'], after: 'Item' })
  expect(sheet).toContain(view)
})

test('a total that names its column alone is that of its table, and is calculated anew', () => {
  const total = row(7, `${text('A7', 'Total')}<c r="B7" s="2"><f>SUBTOTAL(109,[Amount])</f><v>1950</v></c>`)
  const file = budget([...ROWS.slice(0, 5), total].join(''), {
    'xl/worksheets/_rels/sheet1.xml.rels': list(['rId2', 'table', '../tables/table1.xml']),
    'xl/tables/table1.xml':
      '<table displayName="Plan" ref="A3:B7" totalsRowCount="1"><tableColumns><tableColumn name="Item"/><tableColumn name="Amount"/></tableColumns></table>',
  })
  const { sheet, bytes } = edited(file, { op: 'set_cell', cell: 'B5', value: 500 })
  expect(sheet).toContain('<f>SUBTOTAL(109,[Amount])</f></c>')
  expect(workbookRows(bytes).rows.at(-1)?.fields).toEqual(['Total', '2000'])
})

test('where no formula has a result yet, an edit leaves none that says 0', () => {
  const sheet = (cells: string) => `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`
  const file = budget('', {
    'xl/workbook.xml':
      '<workbook xmlns:r="r"><sheets><sheet name="Budget" r:id="rId1"/></sheets><calcPr fullCalcOnLoad="1"/></workbook>',
    'xl/worksheets/sheet1.xml': sheet('<c r="A1"><v>2</v></c><c r="B1"><f>5*C1</f><v>0</v></c>'),
  })
  const { part } = edit(file, 'xlsx', { op: 'set_cell', cell: 'A1', value: 3 })
  expect(part('xl/worksheets/sheet1.xml')).toBe(sheet('<c r="A1"><v>3</v></c><c r="B1"><f>5*C1</f></c>'))
})

test('a formula that others share lives on in them when its own cell is written over', () => {
  const shared = '<f t="shared" ref="B4:B6" si="0">A4*$A$1</f>'
  const { sheet } = editSheet(
    `<row r="4"><c r="B4">${shared}<v>1</v></c></row><row r="5"><c r="B5"><f t="shared" si="0"/><v>2</v></c></row>`,
    { op: 'set_cell', cell: 'B4', value: 7 },
  )
  expect(sheet).toContain('<c r="B4"><v>7</v></c></row><row r="5"><c r="B5"><f>A5*$A$1</f><v>2</v></c>')
})

test.each([
  [{ cell: 'B1', value: 1 }, 'B1 is merged into A1: change that one.'],
  [{ cell: 'A9', value: 1 }, 'A9 belongs to one formula for all of A9:A10, which changes only as a whole.'],
  [
    { cell: 'B4', value: '1,200' },
    '"1,200" would be a text among numbers. Give the bare number, such as 1234.5.',
  ],
  [
    { cell: 'B4', value: '1.300' },
    '"1.300" may mean two numbers. Give it as a number and not as a text, or as 1.3000 or 1300.',
  ],
  [{ cell: 'B9', value: '2027-02-30' }, '2027-02-30 is no day of the calendar.'],
  [{ cell: 'B9', value: '3/4/2027' }, '"3/4/2027" would be a text among dates. Give the day as 2026-12-31.'],
  [{ sheet: 'Plan', cell: 'B4', value: 1 }, 'no sheet "Plan". Sheets: Lists, Budget.'],
  [
    { cell: 'B5', value: '=SUM(Costs)' },
    '"=SUM(Costs)" in B5 would read itself. Name other cells, or give the result.',
  ],
])('what would damage a workbook is refused (%#)', (place, message) => {
  const array =
    '<row r="9"><c r="A9"><f t="array" ref="A9:A10">B4:B5</f><v>1</v></c><c r="B9" s="5"><v>46000</v></c></row><row r="10"><c r="A10"><v>1</v></c></row>'
  expect(() => editSheet(ROWS.join('') + array, { op: 'set_cell', ...place })).toThrow(
    expect.objectContaining({ status: 400, message }),
  )
})

const run = (words: string, look = '') => `<w:r>${look}<w:t xml:space="preserve">${words}</w:t></w:r>`
const cell = (words: string) => `<w:tc><w:p>${words && run(words)}</w:p></w:tc>`
const BOLD = '<w:rPr><w:b/></w:rPr>'

test('a new paragraph comes below a picture that ends the document', () => {
  const picture = '<w:p><w:r><w:drawing><pic/></w:drawing></w:r></w:p>'
  const body = `<w:p>${run('Plan')}</w:p>${picture}`
  const file = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${body}<w:p/></w:body></w:document>`,
  })
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text: 'Seen from above' })
  expect(part('word/document.xml')).toContain(`${body}<w:p>${run('Seen from above')}</w:p><w:p/>`)
})

test('a formula is one in a Word file of somebody else, too', async () => {
  const before = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body><w:p>${run('The area is known.')}</w:p></w:body></w:document>`,
  })
  const change = async (file: Uint8Array, op: object) => {
    const { bytes } = await editFile({ bytes: file, document: { kind: 'docx', title: 'Maths' }, ops: [op] })
    return { bytes, body: String(readZip(bytes).get('word/document.xml')) }
  }
  for (const op of [
    { op: 'add_paragraph', text: 'It is $r^2$, for $5.' },
    { op: 'replace_paragraph', find: 'known.', text: '$r^2$, for $5.' },
  ]) {
    const { bytes, body } = await change(before, op)
    expect(body).toMatch(
      / is <\/w:t><\/w:r><m:oMath [^>]+><m:sSup>.*<\/m:oMath><w:r><w:t xml:space="preserve">, for \$5\.</,
    )
    const again = { op: 'replace_paragraph', find: 'r2', text: '$r^3$' }
    await expect(change(bytes, again)).rejects.toThrow('a formula stands there already')
  }
  const table = { op: 'add_paragraph', text: '| Shape | Area |\n|---|---|\n| Square | $r^2$ |' }
  expect((await change(before, table)).body).toMatch(/>Square<.*<m:sSup>.*<\/w:tbl>/)
  const template = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body><w:p>${run('Dear $NAME$, bye')}</w:p></w:body></w:document>`,
  })
  const whole = { op: 'replace_paragraph', index: 0, text: 'Hi $NAME$, see you' }
  expect((await change(template, whole)).body).toContain('>Hi $NAME$, see you<')
})

test('an empty document takes a heading with its text', () => {
  const empty = (...texts: string[]) =>
    `<w:document xmlns:w="w"><w:body>${texts.map((words) => `<w:p>${run(words)}</w:p>`).join('')}<w:p/></w:body></w:document>`
  const { part } = edit(zip({ 'word/document.xml': empty() }), 'docx', {
    op: 'add_paragraph',
    text: '## Plan\nWe meet at 8.',
  })
  expect(part('word/document.xml')).toBe(empty('Plan', 'We meet at 8.'))
})

test('the text of a new chapter is no point of the list above it, and no heading', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const step = `<w:p><w:pPr><w:pStyle w:val="ListNumber"/></w:pPr>${run('Fry.')}</w:p>`
  const recipe = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Steps'), step, ...more].join('')}</w:body></w:document>`
  const add = (text: string) => ({ op: 'add_paragraph', text })
  const text = 'Use old pans.'
  for (const ops of [[add(`## Tips\n${text}`)], [add(`**Tips**\n${text}`)], [add('## Tips'), add(text)]]) {
    const { part } = edit(zip({ 'word/document.xml': recipe() }), 'docx', ...ops)
    expect(part('word/document.xml')).toBe(recipe(heading('Tips'), `<w:p>${run(text)}</w:p>`))
  }
  const question = edit(zip({ 'word/document.xml': recipe() }), 'docx', add(`**How long?**\n${text}`))
  expect(question.part('word/document.xml')).toContain(heading('How long?'))
})

test('an older job stands behind the text of the one above it, and looks like it', () => {
  const job = (name: string, work: string) => `<w:p>${run(name, BOLD)}</w:p><w:p>${run(work)}</w:p>`
  const cv = (...jobs: string[]) =>
    `<w:document xmlns:w="w"><w:body>${jobs.join('')}<w:p>${run('Languages', BOLD)}</w:p></w:body></w:document>`
  const baker = job('2018 – 2022: Baker', 'Made bread.')
  for (const after of ['2018 – 2022', 'Made bread.']) {
    const older = { op: 'add_paragraph', text: '2016 – 2017: Waiter\nServed tea.', after }
    const { part } = edit(zip({ 'word/document.xml': cv(baker) }), 'docx', older)
    expect(part('word/document.xml')).toBe(cv(baker, job('2016 – 2017: Waiter', 'Served tea.')))
  }
})

test('a new clause looks like a clause, and a new line of a table is one', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const lease = (clause = '', entry = '') =>
    `<w:document xmlns:w="w"><w:body>${heading('4. Noise')}${body('Quiet from 22:00.')}${clause}${heading('5. Keys')}` +
    `<w:tbl><w:tr><w:trPr><w:tblHeader/></w:trPr>${cell('Key')}${cell('Number')}</w:tr>${entry}${line('Door', '2')}</w:tbl>${body('Signed: ____')}</w:body></w:document>`
  const { part, diff } = edit(
    zip({ 'word/document.xml': lease() }),
    'docx',
    { op: 'add_paragraph', text: '5. Smoke', after: 'Quiet from' },
    { op: 'add_paragraph', text: '5 metres from each door.', after: '5. Smoke' },
    { op: 'add_paragraph', text: '## Pets', after: '5 metres' },
    { op: 'add_paragraph', text: '| Cellar | 1 |', after: 'Key Number' },
  )
  expect(part('word/document.xml')).toBe(
    lease(heading('5. Smoke') + body('5 metres from each door.') + heading('Pets'), line('Cellar', '1')),
  )
  expect(diff).toContain('paragraph added between "5 metres from each door." and "5. Keys"')
})

test('a new row looks like the entries, also above a row that is one text', () => {
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const list = (...rows: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${[line('Thing', 'Who'), line('Tent', 'Tom'), ...rows, line('Bring coats!')].join('')}</w:tbl></w:body></w:document>`
  // Of the only table that has as many columns, it is known without a place.
  for (const place of [{ before: 'Bring coats' }, {}]) {
    const lamp = { op: 'add_paragraph', text: 'Lamp\tIda', ...place }
    const { part } = edit(zip({ 'word/document.xml': list() }), 'docx', lamp)
    expect(part('word/document.xml')).toBe(list(line('Lamp', 'Ida')))
  }
})

test('the positions of an invoice keep a cell of their own, also as "1."', () => {
  const bill = (...rows: string[][]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${rows.map((cells) => `<w:tr>${cells.map(cell).join('')}</w:tr>`).join('')}</w:tbl></w:body></w:document>`
  const rows = [
    ['No.', 'Item', 'Price'],
    ['1.', 'Lamp', '60'],
  ]
  const { part } = edit(
    zip({ 'word/document.xml': bill(...rows, ['2.', 'Desk', '200']) }),
    'docx',
    { op: 'replace_paragraph', find: '200', text: '210' },
    { op: 'add_paragraph', text: '3.\tChair\t80' },
  )
  expect(part('word/document.xml')).toBe(bill(...rows, ['2.', 'Desk', '210'], ['3.', 'Chair', '80']))
})

test('a text below a table looks like other texts, and not like its cells', () => {
  const table = `<w:tbl><w:tr><w:tc><w:p>${run('Who', BOLD)}</w:p></w:tc>${cell('What')}</w:tr></w:tbl>`
  const plan = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p>${run('We meet at 8.')}</w:p>${[table, ...more].join('')}<w:p>${run('Bye.')}</w:p></w:body></w:document>`
  const op = { op: 'add_paragraph', text: 'It is open.', after: 'What' }
  const { part } = edit(zip({ 'word/document.xml': plan() }), 'docx', op)
  expect(part('word/document.xml')).toBe(plan(`<w:p>${run('It is open.')}</w:p>`))
})

test('a row of a table is named by one of its cells, and the new one may begin with empty cells', () => {
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const bill = (...tax: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${[line('1', 'Subtotal', '50'), ...tax, line('', 'Total', '50')].join('')}</w:tbl></w:body></w:document>`
  const tax = { op: 'add_paragraph', text: '\tTax\t5', before: 'total' }
  const { part } = edit(zip({ 'word/document.xml': bill() }), 'docx', tax)
  expect(part('word/document.xml')).toBe(bill(line('', 'Tax', '5')))
})

test('a table in Markdown becomes one of the file, between the texts that came with it', async () => {
  const ir = validateSpec('docx', { sections: [{ heading: 'Flat', paragraphs: ['Call Ann.'] }] }, 'Flat')
  const table = '| Who | Bed |\n|---|---|\n| **Ann** | 1 |'
  const { bytes, part } = edit(
    await renderDocx(ir),
    'docx',
    { op: 'add_paragraph', text: `## Rooms\nWho sleeps where:\n${table}\nMore beds are upstairs.` },
    { op: 'add_paragraph', text: 'Bye.' },
    { op: 'add_paragraph', text: 'Welcome!', before: 'Flat' },
  )
  expect(await faultsOf(bytes, 'docx')).toEqual([])
  const body = part('word/document.xml')
  const texts = [...body.matchAll(/<w:tbl>|<w:t [^>]*>([^<]*)/g)].map(([all, words]) => words ?? all)
  expect(texts).toEqual([
    ...['Welcome!', 'Flat', 'Call Ann.', 'Rooms', 'Who sleeps where:', '<w:tbl>', 'Who', 'Bed', 'Ann', '1'],
    ...['More beds are upstairs.', 'Bye.'],
  ])
  expect(body).not.toMatch(/<w:b\/>(?:(?!<w:t ).)*<w:t [^>]*>More/)
})

test('the first row below the heading of a group looks like an entry', () => {
  const line = (...cells: string[]) => `<w:tr>${cells.join('')}</w:tr>`
  const group = line(`<w:tc><w:p>${run('Work', BOLD)}</w:p></w:tc>`, cell(''))
  const cv = (...jobs: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${[line(cell('Name'), cell('Ann')), group, ...jobs, line(cell('2010'), cell('Baker'))].join('')}</w:tbl></w:body></w:document>`
  const job = { op: 'add_paragraph', text: '2014\tCook', after: 'Work' }
  const { part } = edit(zip({ 'word/document.xml': cv() }), 'docx', job)
  expect(part('word/document.xml')).toBe(cv(line(cell('2014'), cell('Cook'))))
})

test('of a point and a row that say the same, a new point follows the point, and a new row the row', () => {
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const bins = ([point = '', row = '']: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p>${run('paper')}</w:p>${point}<w:tbl>${line('Paper', 'Monday')}${row}</w:tbl></w:body></w:document>`
  const add = (text: string) =>
    edit(zip({ 'word/document.xml': bins([]) }), 'docx', { op: 'add_paragraph', text, after: 'paper' })
  expect(add('glass').part('word/document.xml')).toBe(bins([`<w:p>${run('glass')}</w:p>`]))
  expect(add('Glass\tFriday').part('word/document.xml')).toBe(bins(['', line('Glass', 'Friday')]))
})

test('where a table lays out the page, points come and go within its cells', () => {
  const point = (words: string) => `<w:p><w:pPr><w:numPr/></w:pPr>${run(words)}</w:p>`
  const cv = (...skills: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl><w:tr><w:tc><w:p>${run('SKILLS', BOLD)}</w:p>${skills.map(point).join('')}</w:tc>${cell('Ann')}</w:tr></w:tbl></w:body></w:document>`
  const { part, diff } = edit(
    zip({ 'word/document.xml': cv('First aid', 'Driving') }),
    'docx',
    { op: 'add_paragraph', text: 'Spanish', after: 'First aid' },
    { op: 'add_paragraph', text: 'French', after: 'First aid' },
    { op: 'add_paragraph', text: 'Python', after: 'Skills' },
    { op: 'replace_paragraph', find: 'Driving', text: '' },
  )
  expect(part('word/document.xml')).toBe(cv('Python', 'First aid', 'Spanish', 'French'))
  expect(diff).toContain('paragraph added after "First aid", in a cell of a table')
})

test('a row of a table can be taken out, and the others keep their numbers until then', () => {
  const line = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const tasks = (...rows: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${rows.join('')}</w:tbl></w:body></w:document>`
  const rows = [line('Who', 'What'), line('Ida', 'Cake'), line('Paul', 'Tea'), line('Rosa', 'Music')]
  const { part, diff } = edit(
    zip({ 'word/document.xml': tasks(...rows) }),
    'docx',
    { op: 'replace_paragraph', find: 'Ida\tCake', text: '' },
    { op: 'replace_paragraph', find: '| Paul | Tea |', text: '| Paul | Coffee |' },
    { op: 'replace_paragraph', index: 3, text: '' },
  )
  expect(part('word/document.xml')).toBe(tasks(rows[0], line('Paul', 'Coffee')))
  expect(diff).toContain('paragraph 1 "Ida\tCake" removed')
})

test('a heading is known by its level in the outline, in whichever language Word was', () => {
  const styled = (style: string, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${run(words)}</w:p>`
  const rules = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[styled('Tytu', 'Zasady'), styled('Nagwek1', 'Kuchnia'), `<w:p>${run('Czysto.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const style = (id: string, name: string, more: string) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/>${more}</w:style>`
  const file = zip({
    'word/document.xml': rules(),
    'word/styles.xml': `<w:styles xmlns:w="w">${[
      style('Tytu', 'Title', ''),
      style('Nagwek', 'heading', '<w:pPr><w:outlineLvl w:val="0"/></w:pPr>'),
      style('Nagwek1', 'heading 1', '<w:basedOn w:val="Nagwek"/>'),
    ].join('')}</w:styles>`,
  })
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text: '## Ogród\nZielony.', after: 'Kuchnia' })
  expect(part('word/document.xml')).toBe(rules(styled('Nagwek1', 'Ogród'), `<w:p>${run('Zielony.')}</w:p>`))
  const first = edit(file, 'docx', { op: 'add_paragraph', text: 'Witamy w domu.', after: 'Zasady' })
  expect(first.part('word/document.xml')).toContain(`<w:p>${run('Witamy w domu.')}</w:p>`)
})

test('a new chapter stands behind all parts of the one before it, and does not look like them', () => {
  const heading = (level: number, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>${run(words)}</w:p>`
  const text = (words: string) => `<w:p>${run(words)}</w:p>`
  const [life, food] = ['Life', 'Food'].map((name, i) => [
    ...[heading(1, `${i + 1} ${name}`), text(name)],
    ...[heading(2, `${i + 1}.1 ${name} in winter`), text(`${name} in the cold`)],
  ])
  const bees = (...parts: string[][]) =>
    `<w:document xmlns:w="w"><w:body>${parts.flat().join('')}</w:body></w:document>`
  const add = (...ops: object[]) =>
    edit(
      zip({ 'word/document.xml': bees(life, food) }),
      'docx',
      ...ops.map((op) => ({ op: 'add_paragraph', ...op })),
    ).part('word/document.xml')
  const chapter = (name: string) => [heading(1, name), text('Smith.')]
  for (const name of ['3 Sources', 'Sources'])
    expect(add({ text: `## ${name}\nSmith.` })).toBe(bees(life, food, chapter(name)))
  expect(add({ text: '3 Sources' }, { text: 'Smith.' })).toBe(bees(life, food, chapter('3 Sources')))
  const books = { text: '3.1 Books\nTwo.', after: 'Smith.' }
  expect(add({ text: '3 Sources' }, { text: 'Smith.' }, books)).toBe(
    bees(life, food, chapter('3 Sources'), [heading(2, '3.1 Books'), text('Two.')]),
  )
  expect(add({ text: '## Sources\nSmith.', after: '1 Life' })).toBe(bees(life, chapter('Sources'), food))
  const [title, intro, ...winter] = life
  const summer = bees([title, intro], [heading(2, 'Summer'), text('Hot.')], winter, food)
  for (const op of [
    { text: '### Summer\nHot.', after: '1 Life' },
    // Models know but one mark of a heading. Right above a part of a chapter it is that of another.
    { text: '## Summer\nHot.', after: 'Life' },
  ])
    expect(add(op)).toBe(summer)
})

test('the first heading of a letter is one, and no second title', () => {
  const paragraph = (words: string, settings: string) => `<w:p>${settings}${run(words)}</w:p>`
  const styled = (id: string) => `<w:pPr><w:pStyle w:val="${id}"/></w:pPr>`
  const letter = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[paragraph('Trip', styled('Name')), paragraph('We go.', ''), ...more].join('')}</w:body></w:document>`
  const title = '<w:style w:styleId="Name"><w:name w:val="Title"/></w:style>'
  const chapter = '<w:style w:styleId="Kop1"><w:pPr><w:outlineLvl w:val="0"/></w:pPr></w:style>'
  for (const [styles, heading] of [
    [title + chapter, paragraph('Food', styled('Kop1'))],
    [title, `<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr>${run('Food', BOLD)}</w:p>`],
  ]) {
    const file = zip({ 'word/document.xml': letter(), 'word/styles.xml': `<w:styles>${styles}</w:styles>` })
    const add = (text: string) => ({ op: 'add_paragraph', text })
    const { part } = edit(file, 'docx', add('## Food'), add('We cook.'))
    expect(part('word/document.xml')).toBe(letter(heading, paragraph('We cook.', '')))
  }
  const tent = '<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr><w:r><w:t>Tent</w:t></w:r></w:p>'
  const list = zip({ 'word/document.xml': `<w:document xmlns:w="w"><w:body>${tent}</w:body></w:document>` })
  const { part } = edit(list, 'docx', { op: 'add_paragraph', text: '## Food' })
  expect(part('word/document.xml')).toContain(run('Food', BOLD))
})

test('a new heading keeps the distance of the others', () => {
  const heading = (words: string) => `<w:p>${run(words, BOLD)}</w:p>`
  const lease = (...clause: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Art. 1 Rent'), `<w:p>${run('500')}</w:p>`, ...clause, '<w:p/>', heading('Art. 2 Keys')].join('')}</w:body></w:document>`
  const file = zip({ 'word/document.xml': lease() })
  for (const place of [{ after: '500' }, { before: 'Art. 2' }]) {
    const { part } = edit(
      file,
      'docx',
      { op: 'add_paragraph', text: 'Art. 1a Pets', ...place },
      { op: 'add_paragraph', text: 'None.', after: 'Art. 1a' },
    )
    expect(part('word/document.xml')).toBe(
      lease('<w:p/>', heading('Art. 1a Pets'), `<w:p>${run('None.')}</w:p>`),
    )
  }
})

test('a heading with a number by hand, changed to "## 2. Keys", has no signs in Word', () => {
  const lease = (words: string) =>
    `<w:document xmlns:w="w"><w:body><w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p></w:body></w:document>`
  const op = { op: 'replace_paragraph', index: 0, text: '## 2. Keys' }
  expect(edit(zip({ 'word/document.xml': lease('2. Key') }), 'docx', op).part('word/document.xml')).toBe(
    lease('2. Keys'),
  )
})

test('what is given at once as a heading and its text, or as several points, stands in paragraphs', () => {
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const point = (words: string) => `<w:p><w:pPr><w:numPr/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const lease = (points: string[], clause: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading('Keys'), point('Door'), ...points, body('Two each.'), ...clause, heading('Signed')].join('')}</w:body></w:document>`
  const { part } = edit(
    zip({ 'word/document.xml': lease([], []) }),
    'docx',
    { op: 'add_paragraph', text: '## Pets\nNone.', after: 'Two each.' },
    // Whoever reads the document sees the numbers of its points.
    { op: 'add_paragraph', text: '- Cellar\n2. Attic', after: '[no. 1.] Door' },
    { op: 'add_paragraph', text: 'Noise\nNot at night.', after: 'Pets' },
    { op: 'add_paragraph', text: '- Gate', before: 'Two each.' },
  )
  expect(part('word/document.xml')).toBe(
    lease(['Cellar', 'Attic', 'Gate'].map(point), [
      heading('Pets'),
      body('None.'),
      heading('Noise'),
      body('Not at night.'),
    ]),
  )
})

test('a name that was changed in one place is told where it still stands', () => {
  const text = (...lines: string[]) => lines.map((words) => `<w:p>${run(words)}</w:p>`).join('')
  const file = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${text('Between Ann Bell and Bo.', 'Ann Bell')}</w:body></w:document>`,
    'word/header1.xml': `<w:hdr xmlns:w="w">${text('Lease of Ann Bell')}</w:hdr>`,
  })
  const change = { op: 'replace_paragraph', find: 'Ann Bell', text: 'Ann Ball' }
  expect(edit(file, 'docx', change).diff).toBe(
    '1 change: paragraph 1 "Ann Bell"->"Ann Ball"; "Ann Bell" still stands in paragraph 0; the same words still stand in the margin of the pages or in a note',
  )
  expect(edit(file, 'docx', { ...change, index: 0 }).diff).toMatch(/now "Between Ann Ball and Bo\."$/)
})

test('a point taken out of a list leaves no empty one, and a picture stays', () => {
  const point = (content: string) => `<w:p><w:pPr><w:numPr/></w:pPr>${content}</w:p>`
  const picture = '<w:r><w:drawing/></w:r>'
  const [first, second, third] = [point(run('One')), point(run('Two')), point(run('Three') + picture)]
  const document = (...points: string[]) =>
    `<w:document xmlns:w="w"><w:body>${points.join('')}</w:body></w:document>`
  const file = zip({ 'word/document.xml': document(first, second, third) })
  const { part, diff } = edit(
    file,
    'docx',
    { op: 'replace_paragraph', index: 0, text: '' },
    { op: 'replace_paragraph', index: 1, text: 'Zwei' },
    { op: 'replace_paragraph', find: 'Three', text: '' },
  )
  expect(part('word/document.xml')).toBe(document(point(run('Zwei')), third.replace('Three', '')))
  expect(diff).toContain('paragraph 0 "One" removed')
  const beside = { op: 'add_paragraph', text: 'Half', after: 'One' }
  expect(edit(file, 'docx', { op: 'replace_paragraph', find: 'Two', text: '' }, beside).diff).toContain(
    'between "One" and "Three"',
  )
})

test('a new line has a bold label where the one beside it has one, and a sentence there is not bold', () => {
  const line = (label: string, words: string) => `<w:p>${run(label, BOLD)}${run(words)}</w:p>`
  const flat = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body>${lines.join('')}</w:body></w:document>`
  const { part } = edit(
    zip({ 'word/document.xml': flat(line('Rent:', ' 900')) }),
    'docx',
    { op: 'add_paragraph', text: '**Deposit:** 1800' },
    { op: 'add_paragraph', text: 'Pets are welcome.' },
  )
  expect(part('word/document.xml')).toBe(
    flat(line('Rent:', ' 900'), line('Deposit:', ' 1800'), `<w:p>${run('Pets are welcome.')}</w:p>`),
  )
  // The name is the longest piece, and still not how the line looks.
  const greeting = `<w:p>${run('Dear ')}${run('Ms Schmidt', BOLD)}${run(', see ')}${run('us now.')}</w:p>`
  const letter = edit(zip({ 'word/document.xml': flat(greeting) }), 'docx', {
    op: 'add_paragraph',
    text: 'We are open.',
  })
  expect(letter.part('word/document.xml')).toBe(flat(greeting, `<w:p>${run('We are open.')}</w:p>`))
})

test('what a model marks as bold is bold in a Word file of somebody else, and the text below it is not', () => {
  const faq = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[run('Is it free?', BOLD), run('It is.'), ...more].map((runs) => `<w:p>${runs}</w:p>`).join('')}</w:body></w:document>`
  const answer = run('In ') + run('Bonn', BOLD) + run(', near the river.')
  for (const question of ['**Where is it?**', '## Where is it?']) {
    const ops = [question, 'In **Bonn**, near the river.'].map((text) => ({ op: 'add_paragraph', text }))
    const { part } = edit(zip({ 'word/document.xml': faq() }), 'docx', ...ops)
    const body = part('word/document.xml').replace(/<w:pPr>.*?<\/w:pPr>/g, '')
    expect(body).toBe(faq(run('Where is it?', BOLD), answer))
  }
})

test('what a model marks as italic is so in a Word file of somebody else, and other stars stay', () => {
  const body = (...texts: string[]) =>
    `<w:document xmlns:w="w"><w:body>${texts.map((runs) => `<w:p>${runs}</w:p>`).join('')}</w:body></w:document>`
  const change = (op: object, old = 'It is late.') =>
    edit(zip({ 'word/document.xml': body(run(old)) }), 'docx', op).part('word/document.xml')
  const really = run('That is ') + run('really', '<w:rPr><w:i/></w:rPr>') + run(' all.')
  expect(change({ op: 'add_paragraph', text: 'That is *really* all.' })).toBe(
    body(run('It is late.'), really),
  )
  for (const text of ['Open *.doc and *.txt.', '5 * 3 * 2', 'Milk* and eggs*', '* with VAT'])
    expect(change({ op: 'add_paragraph', text })).toBe(body(run('It is late.'), run(text)))
  expect(change({ op: 'replace_paragraph', find: 'late', text: '*very* late' })).toBe(
    body(run('It is very late.')),
  )
  const noted = { op: 'replace_paragraph', find: 'late', text: 'early' }
  expect(change(noted, '*A* is late.')).toBe(body(run('*A* is early.')))
})

test('a new line of a poster is as bold as the others', () => {
  const line = (words: string) => `<w:p>${run(words, BOLD)}</w:p>`
  const poster = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[line('Flea market'), ...lines, line('School yard')].join('')}</w:body></w:document>`
  const op = { op: 'add_paragraph', text: 'Cakes for all', after: 'market' }
  expect(edit(zip({ 'word/document.xml': poster() }), 'docx', op).part('word/document.xml')).toBe(
    poster(line('Cakes for all')),
  )
})

test('a new entry with a bold first line looks like the others, and not like a heading', () => {
  const job = (name: string, firm: string) =>
    `<w:p>${run(name, BOLD)}<w:r><w:t xml:space="preserve"></w:t><w:br/><w:t xml:space="preserve">${firm}</w:t></w:r></w:p>`
  const cv = (...jobs: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p>${run('Work', BOLD)}</w:p>${jobs.join('')}</w:body></w:document>`
  const [cook, baker] = [job('Cook', 'Soup and Tea Ltd.'), job('Baker', 'Sells bread.')]
  for (const [text, place] of [
    ['Baker\nSells bread.', { after: 'Work' }],
    ['**Baker**\nSells bread.', { after: 'Work' }],
    ['**Baker**\nSells bread.', { before: 'Cook' }],
  ] as const) {
    const entry = { op: 'add_paragraph', text, ...place }
    const { part } = edit(zip({ 'word/document.xml': cv(cook) }), 'docx', entry)
    expect(part('word/document.xml')).toBe(cv(baker, cook))
  }
})

test('where Word counts the clauses, a new one takes its place among them and no second number', () => {
  const clause = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading2"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const lease = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[clause('Rent'), body('It is 900.'), clause('Pets'), body('None.'), ...more, clause('Annex').replace('2', '1')].join('')}</w:body></w:document>`
  const file = zip({
    'word/document.xml': lease(),
    'word/styles.xml':
      '<w:styles xmlns:w="w"><w:style w:styleId="Heading2"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>',
    'word/numbering.xml':
      '<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="5"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="§ %1"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="5"/></w:num></w:numbering>',
  })
  const place = { after: 'None.' }
  for (const op of [
    { text: '§ 3 Keys\nTwo.', ...place },
    { text: '## § 3 Keys\nTwo.', ...place },
  ])
    expect(edit(file, 'docx', { op: 'add_paragraph', ...op }).part('word/document.xml')).toBe(
      lease(clause('Keys'), body('Two.')),
    )
  const { part } = edit(file, 'docx', { op: 'add_paragraph', text: '§ 3 Keys\n30 days are given.' })
  expect(part('word/document.xml')).toBe(lease(clause('Keys'), body('30 days are given.')))
  const day = { op: 'add_paragraph', text: '## § 1 of the house rules', ...place }
  expect(edit(file, 'docx', day).part('word/document.xml')).toBe(lease(clause('§ 1 of the house rules')))
})

test('a new chapter is counted by Word alone, also where its parts have numbers', () => {
  const heading = (level: number, words: string) =>
    `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr>${run(words)}</w:p>`
  const bees = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading(1, 'Life'), heading(1, 'Food'), heading(2, 'Honey'), `<w:p>${run('Sweet.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const levels = ['%1', '%1.%2'].map(
    (sign, i) =>
      `<w:lvl w:ilvl="${i}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:pStyle w:val="Heading${i + 1}"/><w:lvlText w:val="${sign}"/></w:lvl>`,
  )
  const styles = [0, 1].map(
    (i) =>
      `<w:style w:styleId="Heading${i + 1}"><w:pPr><w:numPr><w:ilvl w:val="${i}"/><w:numId w:val="1"/></w:numPr><w:outlineLvl w:val="${i}"/></w:pPr></w:style>`,
  )
  const file = zip({
    'word/document.xml': bees(),
    'word/styles.xml': `<w:styles xmlns:w="w">${styles.join('')}</w:styles>`,
    'word/numbering.xml': `<w:numbering xmlns:w="w"><w:abstractNum w:abstractNumId="5">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="5"/></w:num></w:numbering>`,
  })
  for (const text of ['3 Sources', '## 3 Sources', '[no. 3] Sources', '## Sources'])
    expect(edit(file, 'docx', { op: 'add_paragraph', text }).part('word/document.xml')).toBe(
      bees(heading(1, 'Sources')),
    )
})

const numbering = (id: number, format: string, sign: string) =>
  `<w:abstractNum w:abstractNumId="${id}"><w:lvl w:ilvl="0"><w:numFmt w:val="${format}"/><w:lvlText w:val="${sign}"/></w:lvl></w:abstractNum><w:num w:numId="${id}"><w:abstractNumId w:val="${id}"/></w:num>`
/** 1 has bullets, and 2 numbers. */
const LISTS = `<w:numbering xmlns:w="w">${numbering(1, 'bullet', '•')}${numbering(2, 'decimal', '%1.')}</w:numbering>`

test('a new list is not counted with another that stands elsewhere', () => {
  const step = `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run('Cut')}</w:p>`
  const soup = (above: string[], below: string[]) => {
    const [intro, end] = [above, below].map((all) => all.map((words) => `<w:p>${run(words)}</w:p>`).join(''))
    return `<w:document xmlns:w="w"><w:body>${intro}${step}${end}</w:body></w:document>`
  }
  const file = zip({
    'word/document.xml': soup(['Soup', 'For four.'], ['Enjoy!']),
    'word/numbering.xml': LISTS,
  })
  const add = { op: 'add_paragraph', text: '1. Call Ann\n2. Call Tom' }
  const calls = ['1. Call Ann', '2. Call Tom']
  expect(edit(file, 'docx', add).part('word/document.xml')).toBe(
    soup(['Soup', 'For four.'], ['Enjoy!', ...calls]),
  )
  expect(edit(file, 'docx', { ...add, after: 'Soup' }).part('word/document.xml')).toBe(
    soup(['Soup', ...calls, 'For four.'], ['Enjoy!']),
  )
  // What the same call has added is known like the others.
  const salt = '<w:p><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>'
  const list = soup(['Soup'], ['Bring:']).replace('</w:body>', `${salt}${run('Salt')}</w:p></w:body>`)
  const ops = ['- Oil\nThen:', '1. Call Ann', '2. Pay'].map((text) => ({ op: 'add_paragraph', text }))
  const { ir } = edit(zip({ 'word/document.xml': list, 'word/numbering.xml': LISTS }), 'docx', ...ops)
  expect(ir.doc.sections[0].paragraphs.slice(-5)).toEqual(['Salt', 'Oil', 'Then:', '1. Call Ann', '2. Pay'])
  // Right below a bullet, steps keep their numbers and have none.
  const steps = { op: 'add_paragraph', text: '- 2 eggs\n1. Cut.\n2. Stir.' }
  const below = edit(zip({ 'word/document.xml': list, 'word/numbering.xml': LISTS }), 'docx', steps)
  expect(below.part('word/document.xml')).toContain(
    `${salt}${run('2 eggs')}</w:p>${['1. Cut.', '2. Stir.'].map((words) => `<w:p>${run(words)}</w:p>`).join('')}</w:body>`,
  )
})

test('where Word draws the marks of a list, new words bring none, and "3. May" is a day', () => {
  const listed = (list: number, words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="${list}"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const heading = (words: string) => `<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr>${run(words)}</w:p>`
  const plan = (title: string, days: string[], steps: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[heading(title), ...days.map((words) => listed(1, words)), ...steps.map((words) => listed(2, words))].join('')}</w:body></w:document>`
  const file = zip({
    'word/document.xml': plan('Days', ['Start', 'Party'], ['Cut', 'Cook']),
    'word/numbering.xml': LISTS,
  })
  const { part } = edit(
    file,
    'docx',
    { op: 'replace_paragraph', find: 'Days', text: '## Plan' },
    { op: 'replace_paragraph', find: 'Start', text: '- 1. May: Start' },
    { op: 'replace_paragraph', find: 'Cut', text: '1. Peel' },
    { op: 'replace_paragraph', find: 'Cook', text: '5. May: Cook' },
    { op: 'add_paragraph', text: '3. May: Feast', after: 'Start' },
    { op: 'add_paragraph', text: '3. Eat', after: 'Cook' },
    { op: 'add_paragraph', text: '4. June: Rest', after: 'Eat' },
    // Models begin to count again.
    { op: 'add_paragraph', text: '1. Wash up', after: 'June: Rest' },
  )
  expect(part('word/document.xml')).toBe(
    plan(
      'Plan',
      ['1. May: Start', '3. May: Feast', 'Party'],
      ['Peel', '5. May: Cook', 'Eat', '4. June: Rest', 'Wash up'],
    ),
  )
})

test('an empty step of a list lends its number to no other text', () => {
  const step = (words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run(words)}</w:p>`
  const soup = (end: string) =>
    `<w:document xmlns:w="w"><w:body>${step('Cut')}${step(' ')}${step('Cook')}<w:p>${run(end)}</w:p></w:body></w:document>`
  const file = zip({ 'word/document.xml': soup('Enjoy!'), 'word/numbering.xml': LISTS })
  const { part } = edit(file, 'docx', { op: 'replace_paragraph', find: 'Enjoy!', text: '4. Eat' })
  expect(part('word/document.xml')).toBe(soup('4. Eat'))
})

test('a point at the end looks like the other points, also below a text', () => {
  const point = (words: string) => `<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr>${run(words)}</w:p>`
  const trip = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[point('Tent'), `<w:p>${run('See you.')}</w:p>`, ...more].join('')}</w:body></w:document>`
  const { part } = edit(zip({ 'word/document.xml': trip() }), 'docx', { op: 'add_paragraph', text: '- Rope' })
  expect(part('word/document.xml')).toBe(trip(point('Rope')))
  const list = `<w:document xmlns:w="w"><w:body><w:p>${run('We need:')}</w:p><w:p><w:pPr><w:ind w:left="720"/></w:pPr>${run('- Tent')}</w:p></w:body></w:document>`
  const end = edit(zip({ 'word/document.xml': list }), 'docx', {
    op: 'add_paragraph',
    text: 'See you there.',
  })
  expect(end.part('word/document.xml')).toContain(`</w:p><w:p>${run('See you there.')}</w:p>`)
  // A sentence is no point among words, also where Word draws the bullets.
  const bag = `<w:document xmlns:w="w"><w:body><w:p>${run('We need:')}</w:p>${point('Tent')}</w:body></w:document>`
  const all = edit(zip({ 'word/document.xml': bag }), 'docx', { op: 'add_paragraph', text: 'That is all.' })
  expect(all.part('word/document.xml')).toContain(`${point('Tent')}<w:p>${run('That is all.')}</w:p>`)
})

test('a title with its text is no step below short ones, and one more among steps like it', () => {
  const step = (words: string) =>
    `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr></w:pPr>${run(words).replace('|', '</w:t><w:br/><w:t xml:space="preserve">')}</w:p>`
  const soup = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body><w:p>${run('Soup')}</w:p>${lines.join('')}</w:body></w:document>`
  const add = (text: string, after: string, ...lines: string[]) =>
    edit(zip({ 'word/document.xml': soup(...lines), 'word/numbering.xml': LISTS }), 'docx', {
      op: 'add_paragraph',
      text,
      after,
    }).part('word/document.xml')
  const [cut, cook] = [step('Cut'), step('Cook')]
  const storage = 'Storage\nKeep it cool.'
  const own = step('Storage|Keep it cool.')
  expect(add(storage, 'Cook', cut, cook)).toBe(soup(cut, cook, own.replace(/<w:pPr>.*<\/w:pPr>/, '')))
  expect(add(storage, 'Cut', cut, cook)).toBe(soup(cut, own, cook))
  const long = step('Cook|For an hour.')
  expect(add(storage, 'Cook', cut, long)).toBe(soup(cut, long, own))
})

test('a text that comes with points or a table is no point, and each point has a line of its own', () => {
  const point = (words: string) => `<w:p><w:pPr><w:pStyle w:val="ListBullet"/></w:pPr>${run(words)}</w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const trip = (...more: string[]) =>
    `<w:document xmlns:w="w"><w:body>${[body('We go.'), point('Tent'), ...more].join('')}</w:body></w:document>`
  for (const gap of ['\n', '\n\n']) {
    const text = ['For the car:', '- Map\n- Water', 'See you.\nAnn'].join(gap)
    const { part } = edit(zip({ 'word/document.xml': trip() }), 'docx', {
      op: 'add_paragraph',
      text,
      after: 'Tent',
    })
    const [intro, end, name] = ['For the car:', 'See you.', 'Ann'].map(body)
    const signed = end.replace('</w:t></w:r></w:p>', '</w:t><w:br/>') + name.replace(/^<w:p><w:r>/, '')
    expect(part('word/document.xml')).toBe(trip(intro, point('Map'), point('Water'), signed))
  }
  const costs = {
    op: 'add_paragraph',
    text: 'Costs:\n\n| Item | Sum |\n|---|---|\n| Map | 5 |',
    after: 'Tent',
  }
  expect(edit(zip({ 'word/document.xml': trip() }), 'docx', costs).part('word/document.xml')).toContain(
    `${point('Tent')}${body('Costs:')}<w:tbl>`,
  )
})

test('points with a mark of their own stay a list, as in the files that are written here', () => {
  const point = (words: string, mark = '-') =>
    `<w:p><w:pPr><w:pStyle w:val="List"/></w:pPr><w:r><w:t xml:space="preserve">${mark}</w:t><w:tab/><w:t xml:space="preserve">${words}</w:t></w:r></w:p>`
  const body = (words: string) => `<w:p>${run(words)}</w:p>`
  const trip = (...lines: string[]) =>
    `<w:document xmlns:w="w"><w:body>${lines.join('')}</w:body></w:document>`
  const before = trip(body('We need:'), point('Tent'), point('Bag'), point('Pack', '1.'), body('Bye.'))
  const { part } = edit(
    zip({ 'word/document.xml': before }),
    'docx',
    { op: 'add_paragraph', text: 'Rope', after: 'Tent' },
    { op: 'replace_paragraph', find: 'Bag', text: 'Pan' },
    { op: 'add_paragraph', text: 'It all fits into the car.', after: 'Pan' },
    { op: 'add_paragraph', text: '2. Drive' },
  )
  expect(part('word/document.xml')).toBe(
    trip(
      ...[body('We need:'), point('Tent'), point('Rope'), point('Pan'), body('It all fits into the car.')],
      ...[point('Pack', '1.'), point('Drive', '2.'), body('Bye.')],
    ),
  )
})

test('new points look like the text above, and not like a heading that has a number, by hand or the list 0', () => {
  const listed = (id: number) => `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr>`
  for (const [title, more] of [
    ['Plan', listed(0)],
    ['Plan', listed(1)],
    ['1. Plan', ''],
  ]) {
    const heading = `<w:p><w:pPr><w:pStyle w:val="Heading1"/>${more}</w:pPr>${run(title)}</w:p>`
    const plan = (isBelow: boolean, ...points: string[]) => {
      const close = '<w:pPr><w:spacing w:after="80"/></w:pPr>'
      const texts = ['We meet.', ...points].map((words) => `<w:p>${close}${run(words)}</w:p>`).join('')
      return `<w:document xmlns:w="w"><w:body>${isBelow ? texts + heading : heading + texts}</w:body></w:document>`
    }
    for (const points of [
      ['- Tent', '- Rope'],
      ['1. Pack', '2. Drive'],
    ]) {
      const op = { op: 'add_paragraph', text: points.join('\n'), after: 'We meet.' }
      for (const isBelow of [false, true]) {
        const { part } = edit(zip({ 'word/document.xml': plan(isBelow) }), 'docx', op)
        expect(part('word/document.xml')).toBe(plan(isBelow, ...points))
      }
    }
  }
})

test('a changed paragraph exchanges its words, and keeps their look, notes, pictures and tables', () => {
  const note = '<w:r><w:footnoteReference w:id="2"/></w:r><w:r><w:drawing><pic/></w:drawing></w:r>'
  const body = [
    `<w:p w14:paraId="1">${run('Pay by ')}${run('1 May', BOLD)}${note}${run(' in Bob’s “office”.')}</w:p>`,
    `<w:tbl><w:tr><w:tc><w:p>${run('Lamp')}</w:p><w:p>${run('(old)')}</w:p></w:tc>${cell('')}${cell('19.90')}</w:tr></w:tbl>`,
    `<w:p><w:pPr><w:jc w:val="right"/></w:pPr>${run('The end', BOLD)}</w:p><w:p/><w:sectPr/>`,
  ]
  const file = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${body.join('')}</w:body></w:document>`,
  })
  const { part, diff, ir } = edit(
    file,
    'docx',
    {
      op: 'replace_paragraph',
      find: '1 May[footnote 1] in Bob\'s "office"',
      text: '1 June[footnote 1] in Bob’s “office”',
    },
    { op: 'replace_paragraph', index: 1, text: 'Lamp (new)\t2\t19.90' },
    { op: 'replace_paragraph', find: '19.90', text: '18.50' },
    { op: 'add_paragraph', text: '**P.S.**' },
  )
  expect(diff).toContain('paragraph 1 "Lamp (old)\t\t19.90"->"Lamp (new)\t2\t19.90"')
  expect(part('word/document.xml')).toBe(
    String(readZip(file).get('word/document.xml'))
      .replace('1 May', '1 June')
      .replace('old', 'new')
      .replace('19.90', '18.50')
      .replace('<w:tc><w:p></w:p></w:tc>', cell('2'))
      .replace('<w:p/>', `<w:p><w:pPr><w:jc w:val="right"/></w:pPr>${run('P.S.', BOLD)}</w:p><w:p/>`),
  )
  expect(ir.doc.sections[0].paragraphs).toEqual(['Lamp (new)\t2\t18.50', 'The end', 'P.S.'])
  const second = { op: 'replace_paragraph', find: 'n', index: 2, text: 'N' }
  expect(edit(file, 'docx', second).diff).toContain('paragraph 2 "n"->"N"')
  expect(() => edit(file, 'docx', { op: 'replace_paragraph', find: 'a', text: '' })).toThrow(
    '"a" stands more than once, in paragraph 0, 1. Give more of the words around it, or its index too: to change all, one edit for each.',
  )
})

test('a form is filled in', () => {
  const row = (...cells: string[]) => `<w:tr>${cells.map(cell).join('')}</w:tr>`
  const form = (name: string) =>
    `<w:document xmlns:w="w"><w:body><w:tbl>${row('Name:', name)}${row('Day:', '')}</w:tbl></w:body></w:document>`
  const { part, ir } = edit(zip({ 'word/document.xml': form('') }), 'docx', {
    op: 'replace_paragraph',
    find: 'Name:',
    text: 'Name:\tAnn',
  })
  expect(part('word/document.xml')).toBe(form('Ann'))
  expect(ir.doc.sections[0]).toEqual({ heading: 'Name:\tAnn', paragraphs: ['Day:\t'] })
  const total = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body><w:tbl>${row('', '5')}</w:tbl></w:body></w:document>`,
  })
  const changed = edit(total, 'docx', { op: 'replace_paragraph', index: 0, text: '\t7' })
  expect(changed.ir.doc.sections[0].heading).toBe('\t7')
})

test('a footer changes on every kind of page', () => {
  const footer = (words: string) => `<w:ftr xmlns:w="w"><w:p>${run(words)}${run('2026', BOLD)}</w:p></w:ftr>`
  const file = zip({
    'word/document.xml': `<w:document xmlns:w="w"><w:body><w:p>${run('Plan')}</w:p></w:body></w:document>`,
    'word/footer1.xml': footer('Draft '),
    'word/footer2.xml': footer('Draft '),
    'word/footer3.xml': footer('Cover '),
  })
  const replace = (find: string) => edit(file, 'docx', { op: 'replace_paragraph', find, text: 'Draft 2027' })
  const { changed, part } = replace('Footer: Draft 2026')
  expect(changed).toEqual(['word/footer1.xml', 'word/footer2.xml'])
  expect(part('word/footer2.xml')).toBe(footer('Draft ').replace('2026', '2027'))
  expect(() => replace('2026')).toThrow('"2026" stands more than once')
})

test('slides change their texts, come and go, and the presentation stays valid', async () => {
  const slides = ['Plan', 'Costs', 'End'].map((title) => ({
    title,
    bullets: [`About ${title}`, 'More'],
    notes: title,
  }))
  const file = buildPptx({ title: 'Talk', slides })
  const { bytes, ir, changed } = edit(
    file,
    'pptx',
    { op: 'set_slide_bullets', index: 1, bullets: ['About Costs', 'In between', 'More'] },
    { op: 'remove_slide', index: 0 },
    { op: 'add_slide', title: 'Thanks', bullets: ['Questions?'] },
    { op: 'add_slide', title: 'Taxes', bullets: ['19 %'], after: 'Costs' },
    { op: 'set_slide_title', index: 0, title: 'Prices' },
  )
  expect(ir.slides.map(({ title, bullets }) => [title, ...bullets])).toEqual([
    ['Prices', 'About Costs', 'In between', 'More'],
    ['Taxes', '19 %'],
    ['End', 'About End', 'More'],
    ['Thanks', 'Questions?'],
  ])
  // The first slide took its notes along; no other part of the design was touched.
  expect(changed.filter((name) => !/slides\/|^ppt\/presentation|_rels\/presentation/.test(name))).toEqual([
    '[Content_Types].xml',
    'ppt/notesSlides/notesSlide1.xml',
    'ppt/notesSlides/_rels/notesSlide1.xml.rels',
  ])
  expect(await faultsOf(bytes, 'pptx')).toEqual([])
  const table = ['| Item | Sum |\n|---|---|\n| Gas | 50 |']
  expect(() => edit(file, 'pptx', { op: 'add_slide', title: 'Costs', bullets: table })).toThrow(
    'cannot have a table',
  )
})
