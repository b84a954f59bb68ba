/*
 * Builds small xlsx workbooks in memory, applies edit operations to them and checks the resulting
 * XML as text. `budget` zips a workbook around the rows it is given, `edited` runs the operations
 * and picks out the first worksheet part, and `editSheet` joins the two for tests that vary only
 * the rows. `ROWS` is the usual content, and tests swap single rows or whole parts to set up their
 * case. Since the expectations compare literal XML, attribute order, style numbers and row heights
 * in the helpers matter to many tests at once.
 */
import { expect, test } from 'vitest'
import { readZip } from '../../../../core/documents/zip.ts'
import { workbookRows } from '../../../../core/sheets/workbook-rows.ts'
import { zip } from '../../../fakes/office-files.ts'
import { edit } from './edited-files.ts'

/**
 * Relationship types share this beginning; `list` adds the last segment, such as `/worksheet` or
 * `/table`.
 */
const REFERENCES = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
/**
 * Targets are relative to the folder of the part that owns the relationships, so a sheet reaches
 * its drawing through `../drawings/`, while the workbook names `worksheets/sheet1.xml` directly.
 */
const list = (...entries: [id: string, type: string, target: string][]) =>
  `<Relationships>${entries.map(([id, type, target]) => `<Relationship Id="${id}" Type="${REFERENCES}/${type}" Target="${target}"/>`).join('')}</Relationships>`

/**
 * Rows carry a height of 20, so an expected `ht="20"` on an added row shows that it took over the
 * look of a neighbour.
 */
const row = (number: number, cells: string) => `<row r="${number}" spans="1:2" ht="20">${cells}</row>`
/**
 * Texts are stored in style 1 and not in the default 0, which lets a test tell a copied text style
 * from none.
 */
const text = (reference: string, words: string) =>
  `<c r="${reference}" s="1" t="inlineStr"><is><t>${words}</t></is></c>`

/** A sheet of a person's own: an empty row, a merged title, formats, a chart, a picture and a table. */
function budget(rows: string, parts: Record<string, string> = {}) {
  // `parts` is spread last, so a test can replace a default part by giving the same path. The
  // hidden sheet Lists comes first although its file is sheet2.xml: position in the workbook and
  // file name differ on purpose of the lookup through `r:id`. Cells refer to `cellXfs` by position
  // from 0: 2 is the euro format, 3 a time, 4 a percentage and 5 a date.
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

/**
 * Rows 2 and 7 are left out, so an index here is not a row number: index 2 is row 4 and index 3 is
 * row 5. The name Costs covers B4:B6, hence the stored total of 1200 + 450 + 300 = 1950.
 */
const ROWS = [
  row(1, text('A1', 'Household 2027')),
  row(3, text('A3', 'Item') + text('B3', 'Amount')),
  row(4, `${text('A4', 'Rent')}<c r="B4" s="2"><v>1200</v></c>`),
  row(5, `${text('A5', 'Food')}<c r="B5" s="2"><v>450</v></c>`),
  row(6, `${text('A6', 'Car')}<c r="B6" s="2"><v>300</v></c><c r="C6" s="0"/>`),
  row(8, `${text('A8', 'Total')}<c r="B8" s="2"><f>SUM(Costs)</f><v>1950</v></c>`),
]

/**
 * Operations are applied in one call to `edit`, so a later one can build on an earlier one.
 */
const edited = (file: Uint8Array, ...ops: object[]) => {
  const result = edit(file, 'xlsx', ...ops)
  // `sheet` is the XML of sheet1.xml, which is Budget; other parts are read through `part`.
  return { ...result, sheet: result.part('xl/worksheets/sheet1.xml') }
}
const editSheet = (rows: string, ...ops: object[]) => edited(budget(rows), ...ops)

test('new results look like what they are calculated from, and a long amount gets room', () => {
  const rows = ROWS.join('')
  // F3 is set before F4 so that the formula in F4 already stands under a heading naming another
  // currency. B6 is given in the continental way of writing, where the point groups thousands and
  // the comma starts the decimals: 12450.5.
  const { sheet } = editSheet(
    rows,
    { op: 'set_cell', cell: 'D4', value: '=B4*0.2' },
    { op: 'set_cell', cell: 'E4', value: '=B4/B5' },
    { op: 'set_cell', cell: 'F3', value: 'USD' },
    { op: 'set_cell', cell: 'F4', value: '=B4*1.5' },
    { op: 'set_cell', cell: 'B6', value: '12.450,50 €' },
  )
  // A share of an amount is still an amount, so D4 takes the euro style of B4: 1200 * 0.2 = 240.
  // An amount divided by an amount is a plain ratio, so E4 gets no style.
  expect(sheet).toContain('<c r="D4" s="2"><f>B4*0.2</f><v>240</v></c><c r="E4"><f>B4/B5</f>')
  // Under the heading USD the euro format of B4 would be wrong, so F4 stays without a style.
  expect(sheet).toContain('<c r="F4"><f>B4*1.5</f>')
  // The column is widened for an amount such as 12,450.50 €. `<cols>` has to stand before
  // `<sheetData>`, as the format fixes the order of a worksheet's children.
  expect(sheet).toContain('<cols><col min="2" max="2" width="13" customWidth="1"/></cols><sheetData>')
  // A short amount fits the usual width, so no column settings are added.
  expect(editSheet(rows, { op: 'set_cell', cell: 'B6', value: 450.5 }).sheet).not.toContain('<cols>')
})

test('a result of 0 is stored like any other', () => {
  // Index 3 is row 5. C5 starts at 500 - 450 = 50, and setting B5 to 500 brings it to 0, a value
  // that a plain truth check would take for no result.
  const rows = ROWS.with(
    3,
    row(5, `${text('A5', 'Food')}<c r="B5" s="2"><v>450</v></c><c r="C5"><f>500-B5</f><v>50</v></c>`),
  )
  const { sheet } = editSheet(rows.join(''), { op: 'set_cell', cell: 'B5', value: 500 })
  expect(sheet).toContain('<f>500-B5</f><v>0</v>')
})

test('a changed cell keeps its look, and all else in the workbook stays as it was', () => {
  const { changed, diff, sheet, part, ir } = editSheet(ROWS.join(''), {
    op: 'set_cell',
    cell: 'B5',
    value: '500',
  })
  expect(diff).toBe('1 change: B5 450->500')
  // What depends on the cell is calculated anew, also for programs that only show what is stored.
  expect(changed).toEqual(['xl/workbook.xml', 'xl/worksheets/sheet1.xml', 'xl/worksheets/sheet2.xml'])
  // The untouched sheet serves as the measure. Two values are swapped in its text, and the edited
  // sheet must equal it exactly, including the XML comment, the merged cells and the drawing. The
  // total becomes 1200 + 500 + 300 = 2000.
  const old = String(readZip(budget(ROWS.join(''))).get('xl/worksheets/sheet1.xml'))
  expect(sheet).toBe(old.replace('<v>450</v>', '<v>500</v>').replace('<v>1950</v>', '<v>2000</v>'))
  // On the other sheet the formula that reads B5 loses its stored 900, which no longer holds,
  // while `1+1` keeps its result because it does not depend on the edit.
  expect(part('xl/worksheets/sheet2.xml')).toContain('<c><f>Budget!B5*2</f></c><c><f>1+1</f><v>2</v></c>')
  // This makes a spreadsheet program calculate everything on opening, which fills in the results
  // that were dropped.
  expect(part('xl/workbook.xml')).toContain('</definedNames><calcPr fullCalcOnLoad="1"/></workbook>')
  // Lists is sheet 0, so Budget is sheet 1. Left-out rows count in `rows`, which puts row 5 at
  // index 4.
  expect(ir.sheets[1].rows[4]).toEqual([{ v: 'Food' }, { v: 500 }])
})

// Each case gives a title, one operation and a piece of the XML it must lead to. The added row
// lands in row 7, directly below the last entry, and pushes the total from 8 to 9, so the gap
// before it remains. The text '80' is stored as a number there. Style 0 of C6 must be kept as a
// style and not be mistaken for a missing one.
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
  [
    'a formula',
    { op: 'set_cell', cell: 'Budget!B6', value: '=B5*2' },
    '<c r="B6" s="2"><f>B5*2</f><v>900</v></c>',
  ],
  ['a cell in the first style', { op: 'set_cell', cell: 'C6', value: 5 }, '<c r="C6" s="0"><v>5</v></c>'],
])('%s', (_, op, expected) => {
  expect(editSheet(ROWS.join(''), op).sheet).toContain(expected)
})

test('a new row moves all that lies below it, and lists and names grow with it', () => {
  // Drawings count rows from 0, so 2 means row 3, above the new row, and 7 means row 8, below it.
  // The chart holds a range reaching the last possible row, one that ends with the list, and one
  // on another sheet. Sheet2 has "B8" both as a reference and inside a quoted text.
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
  // In a shared formula only the first cell holds the text; the second points to it by `si`.
  // Inserting a row between the two forces them to be written out separately.
  const shared = ['<f t="shared" ref="C4:C5" si="0">B4*2</f>', '<f t="shared" si="0"/>']
  const rows = ROWS.with(
    2,
    row(4, `${text('A4', 'Rent')}<c r="B4" s="2"><v>1200</v></c><c r="C4">${shared[0]}</c>`),
  ).with(3, row(5, `${text('A5', 'Food')}<c r="B5" s="2"><v>450</v></c><c r="C5">${shared[1]}</c>`))
  // The row to follow is named by its text, and 'rent' finds "Rent" despite the capital.
  const { diff, sheet, part } = edited(budget(rows.join(''), parts), {
    op: 'add_row',
    row: ['Dog', 80],
    after: 'rent',
  })
  expect(diff).toBe('1 change: row 5 added to Budget, between "Rent" and "Food"; B9 counts it')
  expect(sheet).toContain('<row r="5" ht="20"><c r="A5" s="1" t="inlineStr">')
  // The new row gets its own formula, moved to its row: 80 * 2 = 160. Food moves to row 6 with
  // B6*2 = 900.
  expect(sheet).toContain('<c r="B5" s="2"><v>80</v></c><c r="C5"><f>B5*2</f><v>160</v></c></row><row r="6"')
  expect(sheet).toContain('<c r="C6"><f>B6*2</f><v>900</v></c></row><row r="7"')
  // The formula text stays, as the name Costs itself grows to B4:B7: 1200 + 80 + 450 + 300 = 2030.
  expect(sheet).toContain('<c r="B9" s="2"><f>SUM(Costs)</f><v>2030</v></c>')
  expect(part('xl/workbook.xml')).toContain('>Budget!$B$4:$B$7<')
  // Only the anchor below the new row moves, from 7 to 8.
  expect(part('xl/drawings/drawing1.xml')).toBe(parts['xl/drawings/drawing1.xml'].replace('7', '8'))
  expect(part('xl/tables/table1.xml')).toContain('ref="A3:B7"><autoFilter ref="A3:B7"/>')
  // The range to the last row cannot grow, the list's range gains a row, and the reference to
  // Lists stays since nothing moved on that sheet.
  expect(part('xl/charts/chart1.xml')).toContain(
    '$B$1048576</c:f><c:f>Budget!$B$4:$B$7</c:f><c:f>Lists!$B$8<',
  )
  // The reference follows to B9, but the quoted "B8" is text and stays. The old result is dropped.
  expect(part('xl/worksheets/sheet2.xml')).toContain('<f>Budget!B9&amp;&quot;B8&quot;</f></c>')
})

test('a new row neither parts the table beside its own nor repeats what stands there', () => {
  const table = (name: string, range: string, ...columns: string[]) =>
    `<table displayName="${name}" ref="${range}"><tableColumns>${columns.map((column) => `<tableColumn name="${column}"/>`).join('')}</tableColumns></table>`
  // Two tables stand side by side with shifted rows: Plan fills rows 3 to 6 and Top rows 5 to 7. A
  // whole-row insert for one can therefore cut through the other.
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
  // Below Car the new row would fall between rows 6 and 7, the entries of Top. Below Rent it comes
  // before row 5, where Top begins, so that table moves down in one piece.
  expect(() => add('Car')).toThrow('a row there would part the table beside it, in rows 6 to 7.')
  const { sheet, diff } = add('Rent')
  // The row ends after column B, so none of the LARGE formulas of Top is copied into it.
  expect(sheet).toContain('<c r="B5" s="2"><v>80</v></c></row><row r="6"')
  expect(diff).toContain('between "Rent" and "Food"')
})

test('the only row of a table is filled in first, and the next one calculates like it', () => {
  const columns = ['Item', 'Net', 'Tax', 'Gross'].map((name) => `<tableColumn name="${name}"/>`).join('')
  // With one totals row, A1:D3 leaves only row 2 for entries, and that row holds nothing but its
  // formula.
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': list(['rId1', 'table', '../tables/table1.xml']),
    'xl/tables/table1.xml': `<table displayName="Bill" ref="A1:D3" totalsRowCount="1"><tableColumns>${columns}</tableColumns></table>`,
  }
  const gross = (formula: string) => `<f>${formula}</f>`
  const whole = 'SUM(Bill[[#This Row],[Net]:[Tax]])'
  // A column named without its table is written back with the table's name in lower case, while a
  // reference that already names Bill stays as it is.
  for (const [formula, written] of [
    [whole, whole],
    ['[Net]+[Tax]', 'bill[Net]+bill[Tax]'],
  ]) {
    const rows = [
      row(1, ['Item', 'Net', 'Tax', 'Gross'].map((name, i) => text(`${'ABCD'[i]}1`, name)).join('')),
      row(2, `<c r="D2">${gross(formula)}<v>0</v></c>`),
      row(
        3,
        `${text('A3', 'Total')}<c r="C3"><f>SUBTOTAL(109,[Tax])</f></c><c r="D3"><f>SUBTOTAL(109,Bill[Gross])</f></c>`,
      ),
    ]
    // Nothing of the total is taken for it, where a cell stays empty.
    const add = (item: string) => ({ op: 'add_row', row: [item, 100] })
    const { sheet } = edited(budget(rows.join(''), parts), add('Lamp'), add('Desk'))
    // Splitting at the formula gives one piece more than its occurrences, so 3 pieces mean that
    // both entries have it.
    expect(sheet.split(gross(written))).toHaveLength(3)
    // Lamp fills the waiting row 2, so only Desk needs a new row 3, and the totals move just once,
    // to row 4.
    expect(sheet).toMatch(/<row r="3".*Desk.*<row r="4".*SUBTOTAL/)
  }
})

test('a new row goes on with the colours of those above it', () => {
  const line = (number: number, style: number) =>
    row(
      number,
      `<c r="A${number}" s="${style}" t="inlineStr"><is><t>Ann</t></is></c><c r="B${number}" s="${style}"><v>5</v></c>`,
    )
  // This `list` hides the relationship helper of the same name inside this test.
  const list = [text('A1', 'Who') + text('B1', 'Cakes')].map((names) => row(1, names))
  const add = { op: 'add_row', row: ['Bo', 3] }
  // Rows 2 to 5 alternate between styles 3 and 2. The first added row continues with 3, and the
  // second must count that one too to arrive at 2.
  const { sheet } = edited(
    budget([...list, line(2, 3), line(3, 2), line(4, 3), line(5, 2)].join('')),
    add,
    add,
  )
  expect(sheet).toMatch(/<c r="B6" s="3">.*<c r="B7" s="2">/)
})

test('the heading of a new column looks like the others, and what is filled in behind a label does not', () => {
  const { sheet } = edited(
    budget([...ROWS, row(9, text('A9', 'Name:'))].join('')),
    { op: 'set_cell', cell: 'C3', value: 'Paid' },
    { op: 'set_cell', cell: 'B9', value: 'Ann' },
  )
  // C3 continues the row of headings A3 and B3, so it takes their style 1.
  expect(sheet).toMatch(/<c r="C3" s="1" t="inlineStr">.*Paid/)
  // A9 ends in a colon and is a label for one value, so its style 1 is not passed on to B9.
  expect(sheet).toMatch(/<c r="B9" t="inlineStr">.*Ann/)
})

test('an amount is a number where a total counts it, also below empty cells', () => {
  const names = ['Item', 'Rent', 'Food'].map((name, i) => row(i + 1, text(`A${i + 1}`, name)))
  // B2 stays empty, so no number above B3 shows what the column holds. Only the range of this sum
  // tells that '39,90 €' is to be stored as 39.9.
  const total = row(4, '<c r="B4"><f>SUM(B2:B3)</f></c>')
  const { sheet } = editSheet([...names, total].join(''), { op: 'set_cell', cell: 'B3', value: '39,90 €' })
  expect(sheet).toMatch(/<c r="B3"[^>]*><v>39.9<\/v>/)
})

test('the first entry of a list does not look like the names of its columns', () => {
  const names = row(1, text('A1', 'Name') + text('B1', 'Phone'))
  // The arguments are whole style attributes with a leading space, or empty where no style is
  // expected.
  const cells = (first: string, second: string) =>
    `<c r="A2"${first} t="inlineStr"><is><t xml:space="preserve">Ann</t></is></c><c r="B2"${second}><v>171</v></c>`
  const add = { op: 'add_row', row: ['Ann', 171] }
  // The only row above is the heading, so neither its style 1 nor its height is taken over.
  expect(editSheet(names, add).sheet).toContain(`<row r="2">${cells('', '')}</row>`)
  // Empty cells that already have a style are a prepared entry: they are filled in place and keep
  // 3 and 4.
  const prepared = row(2, '<c r="A2" s="3"/><c r="B2" s="4"/>')
  expect(editSheet(names + prepared, add).sheet).toContain(cells(' s="3"', ' s="4"'))
  // Day 46000 is 2025-12-09, so the new entry for 2025-12-10 must be stored as 46001 in the date
  // style.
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

test('an entry whose day is calculated is named by that day', () => {
  // Only the first day is typed in; the others add 1 to the cell above. The last stored result,
  // 46384, is 2026-12-28, and the message must show that day and not the number or the formula.
  const first = text('A3', 'Day') + text('B3', 'Steps')
  const days = [46382, 46383, 46384].map((day, i) =>
    row(
      i + 4,
      `<c r="A${i + 4}" s="5">${i ? `<f>A${i + 3}+1</f>` : ''}<v>${day}</v></c><c r="B${i + 4}"><v>8500</v></c>`,
    ),
  )
  const { diff } = editSheet(row(3, first) + days.join(''), { op: 'add_row', row: ['', 9100] })
  expect(diff).toBe('1 change: row 7 added to Budget, below "2026-12-28"')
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
  // Tea is added inside the merged range. The unnamed entry goes just below its last row, where an
  // empty group cell means that it continues the group. Both stretch A1:A2 to A1:A3.
  for (const [group, after] of [
    ['Tea', 'Green'],
    ['', 'Black'],
  ])
    expect(add(group, after)).toContain('<mergeCell ref="A1:A3"/>')
  // An entry with a group of its own at the same place must leave the merged cell at its old size.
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
  // The new entry becomes row 2. If `topLeftCell` moved along to A3, the sheet would open with
  // that entry scrolled out of sight.
  expect(sheet).toContain(view)
})

test('a total that names its column alone is that of its table, and is calculated anew', () => {
  // This total replaces the one in `ROWS`, whose last row is cut off by the slice, and stands in
  // the table's own totals row.
  const total = row(7, `${text('A7', 'Total')}<c r="B7" s="2"><f>SUBTOTAL(109,[Amount])</f><v>1950</v></c>`)
  const file = budget([...ROWS.slice(0, 5), total].join(''), {
    'xl/worksheets/_rels/sheet1.xml.rels': list(['rId2', 'table', '../tables/table1.xml']),
    'xl/tables/table1.xml':
      '<table displayName="Plan" ref="A3:B7" totalsRowCount="1"><tableColumns><tableColumn name="Item"/><tableColumn name="Amount"/></tableColumns></table>',
  })
  const { sheet, bytes } = edited(file, { op: 'set_cell', cell: 'B5', value: 500 })
  // The formula gains the table's name and the sum is 1200 + 500 + 300 = 2000. Reading the saved
  // bytes again shows that the result is also found by the row reader.
  expect(sheet).toContain('<f>SUBTOTAL(109,plan[Amount])</f><v>2000</v></c>')
  expect(workbookRows(bytes).rows.at(-1)?.fields).toEqual(['Total', '2000'])
})

test('an entry in a prepared row looks like those above it, and what was empty until then is counted', () => {
  // An entry without hours yields an empty text, stored as an empty `<v>` in a cell of type `str`.
  const sum = (n: number, result: string) =>
    `<f>IF(B${n}="","",B${n}*2)</f>${result ? `<v>${result}</v>` : '<v></v>'}</c>`
  // Rows 3 and 4 are prepared with a formula but no entry. Their A cells have style 1, so the date
  // style can come only from the entry in row 2.
  const rows = [
    row(1, ['Day', 'Hours', 'Pay'].map((name, i) => text(`${'ABC'[i]}1`, name)).join('')),
    row(2, `<c r="A2" s="5"><v>46000</v></c><c r="B2"><v>3</v></c><c r="C2">${sum(2, '6')}`),
    ...[3, 4].map((n) => row(n, `<c r="A${n}" s="1"/><c r="C${n}" t="str">${sum(n, '')}`)),
    row(5, `${text('A5', 'Total')}<c r="C5"><f>SUM(C2:C4)</f><v>6</v></c>`),
  ].join('')
  // Adding a row and setting its two cells one by one must lead to the same sheet.
  for (const ops of [
    [{ op: 'add_row', row: ['2025-12-10', 4] }],
    [
      { op: 'set_cell', cell: 'A3', value: '2025-12-10' },
      { op: 'set_cell', cell: 'B3', value: 4 },
    ],
  ]) {
    const { sheet } = editSheet(rows, ...ops)
    expect(sheet).toContain('<c r="A3" s="5"><v>46001</v></c>')
    // Row 3 now gives 4 * 2 = 8, row 4 stays an empty text, and the sum becomes 6 + 8 = 14.
    expect(sheet).toContain(sum(3, '8'))
    expect(sheet).toContain(`<c r="C4" t="str">${sum(4, '')}`)
    expect(sheet).toContain('<f>SUM(C2:C4)</f><v>14</v></c>')
  }
  // A template shows a day there before it has one.
  const fresh = [2, 3, 4].map((n) => row(n, `<c r="A${n}" s="5"/><c r="B${n}"/>`)).join('')
  const names = row(1, text('A1', 'Day') + text('B1', 'Hours'))
  expect(editSheet(names + fresh, { op: 'add_row', row: ['2025-12-10', 4] }).sheet).toContain(
    '<c r="A2" s="5"><v>46001</v></c>',
  )
})

test('where no formula has a result yet, an edit leaves none that says 0', () => {
  const sheet = (cells: string) => `<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`
  // The workbook already asks for calculation on opening, and its only formula has a stored 0.
  const file = budget('', {
    'xl/workbook.xml':
      '<workbook xmlns:r="r"><sheets><sheet name="Budget" r:id="rId1"/></sheets><calcPr fullCalcOnLoad="1"/></workbook>',
    'xl/worksheets/sheet1.xml': sheet('<c r="A1"><v>2</v></c><c r="B1"><f>5*C1</f><v>0</v></c>'),
  })
  const { part } = edit(file, 'xlsx', { op: 'set_cell', cell: 'A1', value: 3 })
  // B1 does not read A1, yet its 0 goes too, so that nobody takes it for a calculated result. All
  // else in the sheet must be equal.
  expect(part('xl/worksheets/sheet1.xml')).toBe(sheet('<c r="A1"><v>3</v></c><c r="B1"><f>5*C1</f></c>'))
})

test('an edit tells which sums it changed by emptying a cell, and which results are open', () => {
  const file = budget(ROWS.join(''))
  const cell = (cell: string, value: string) => ({ op: 'set_cell', cell, value })
  // Without Food the total is 1200 + 300 = 1500. The message names the formula with its old and
  // new result, since emptying a cell can change a sum unnoticed.
  expect(edit(file, 'xlsx', cell('B5', '')).diff).toContain(
    '; what was emptied is read by Budget!B8 1950->1500: see that',
  )
  // Both formulas are set in one edit: the payment on 1200 can be calculated and is stored, about
  // 102.73 a month, while the one with the current time is reported as open.
  const { diff, part } = edit(file, 'xlsx', cell('C4', '=PMT(0.05/12,12,-B4)'), cell('C5', '=NOW()'))
  expect(diff).toContain('=NOW(); Budget!C5 cannot be calculated here')
  expect(part('xl/worksheets/sheet1.xml')).toMatch(/<f>PMT\([^<]+<\/f><v>102\.72/)
})

test('a formula that others share lives on in them when its own cell is written over', () => {
  // B4 holds the text for the whole group, and B5 has only the group's number. Overwriting B4
  // alone would leave B5 without a formula.
  const shared = '<f t="shared" ref="B4:B6" si="0">A4*$A$1</f>'
  const { sheet } = editSheet(
    `<row r="4"><c r="B4">${shared}<v>1</v></c></row><row r="5"><c r="B5"><f t="shared" si="0"/><v>2</v></c></row>`,
    { op: 'set_cell', cell: 'B4', value: 7 },
  )
  // Written out for B5, the relative A4 becomes A5 and the fixed $A$1 stays. Its stored 2 remains
  // because nothing it reads has changed.
  expect(sheet).toContain('<c r="B4"><v>7</v></c></row><row r="5"><c r="B5"><f>A5*$A$1</f><v>2</v></c>')
})

// Each case pairs the place and value of one `set_cell` with the full message. '1.300' could be
// 1.3 or 1300, and '3/4/2027' leaves day and month open, so neither is guessed. The name Costs
// includes B5, which makes the last formula circular.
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
  // Row 9 adds what `ROWS` lacks: an array formula over A9:A10 and a date in B9, against which the
  // day cases are checked.
  const array =
    '<row r="9"><c r="A9"><f t="array" ref="A9:A10">B4:B5</f><v>1</v></c><c r="B9" s="5"><v>46000</v></c></row><row r="10"><c r="A10"><v>1</v></c></row>'
  expect(() => editSheet(ROWS.join('') + array, { op: 'set_cell', ...place })).toThrow(
    expect.objectContaining({ status: 400, message }),
  )
})
