import { expect, test } from 'vitest'
import { exactSum } from '../../../common/exact-sum.ts'
import { parseSheetBuffer } from '../../../core/sheets/parse.ts'
import { aggregateValues } from '../../../core/sheets/statistics.ts'
import { oldOfficeFile, pdfFile, wordFile } from '../../fakes/office-files.ts'
import { row, workbookFile } from '../../fakes/workbooks.ts'

const parse = (text: string, name = 'file.csv') => parseSheetBuffer(Buffer.from(text), name)
const names = (text: string, name?: string) => parse(text, name).columns.map(({ name }) => name)

test.each([
  ['\ufeffa;b;c', ['a', 'b', 'c']],
  ['a,b;c', ['a', 'b;c']],
  ['"a,b,c"|d', ['a,b,c', 'd']],
  ['a\tb', ['a', 'b']],
  ['Kunde;Umsatz\nMeier, Anna;120,50\nSchulz, Bernd;80,00', ['Kunde', 'Umsatz']],
  [', ,x', ['Column 1', 'Column 2', 'x']],
  ['Name,name,NAME', ['Name', 'name (3)', 'NAME (4)']],
  ['Total,Total,Total (3)', ['Total', 'Total (4)', 'Total (3)']],
])('the header %j', (text, expected) => expect(names(text)).toEqual(expected))

test('a name that ends in .tsv settles the delimiter', () =>
  expect(names('a,b,c\td', 'x.TSV')).toEqual(['a,b,c', 'd']))

test.each([
  ['a,b\r\n"x,\n""y""",5" nail\r\n', [['x,\n"y"', '5" nail']]],
  ['a,b\r"ab"c,\r', [['abc', null]]],
  ['a,b\nx,', [['x', null]]],
  ['a\nx\n\n', [['x']]],
  ['a\n\nx\n , \n\n', [['x']]],
])('the rows of %j', (text, rows) => expect(parse(text)).toMatchObject({ rows, warnings: [] }))

test.each([
  ['yes No TRUE', 'boolean', ['yes', 'No', 'yes']],
  ['yes 1', 'text', ['yes', '1']],
  ['0 -12', 'integer', [0, -12]],
  ['1 .5 2e3', 'float', [1, 0.5, 2000]],
  ['1 +2', 'text', ['1', '+2']],
  ['12345678901234567891 1', 'text', ['12345678901234567891', '1']],
  ['01067 10115', 'text', ['01067', '10115']],
  ['5 n/a #DIV/0! 7', 'integer', [5, 'n/a', '#DIV/0!', 7]],
  ['8:30 37:30:15', 'time', ['8:30', '37:30:15']],
  ['"1,234.56" 7', 'float', [1234.56, 7]],
  ['"2,50,000.50" 7', 'float', [250000.5, 7]],
  ["-1'234'567 0", 'integer', [-1234567, 0]],
  ['$1.50 -$2 ($3)', 'float', [1.5, -2, -3]],
  ['$1.50 €2', 'text', ['$1.50', '€2']],
  ['"1,200.5" (800.00) 3.5- +2.25 -', 'float', [1200.5, -800, -3.5, 2.25, '-']],
  ['(1) (2)', 'text', ['(1)', '(2)']],
  ['R$1.5 R$-2', 'float', [1.5, -2]],
  ['−1.5 2', 'float', [-1.5, 2]],
  ['12% -7.5% 0', 'float', [12, -7.5, 0]],
  ['1200 6.17%', 'float', [1200, 0.0617]],
  ['2024-01-15 2024-01-15T10:30+0200', 'date', ['2024-01-15', '2024-01-15T10:30+0200']],
  ['31.12.2024 1.2.25 25.11.63', 'date', ['2024-12-31', '2025-02-01', '1963-11-25']],
  ['12/31/2024 1/2/2025', 'date', ['2024-12-31', '2025-01-02']],
  ['31/12/2024 1/2/2025', 'date', ['2024-12-31', '2025-02-01']],
  ['31/12/2024 12/31/2025', 'text', ['31/12/2024', '12/31/2025']],
  ['2025/3/1 2025/12/31', 'date', ['2025-03-01', '2025-12-31']],
  ['3-Mar-2025 12-APR-25', 'date', ['2025-03-03', '2025-04-12']],
])('a column of %s is %s', (cells, type, values) => {
  const { columns, rows } = parse(`a\n${cells.replaceAll(' ', '\n')}`)
  expect([columns[0].type, rows.flat()]).toEqual([type, values])
})

test('a unit stands apart from its number, and what it counts is no day', () => {
  const columns = [
    '5 km\n7 km',
    '12a\n14a',
    '4th\n5th',
    '5 May\n7 May',
    '5 févr.\n7 févr.',
    '8:30 Uhr\n18:00 Uhr',
  ]
  expect(columns.map((cells) => parse(`a\n${cells}`).columns[0].type)).toEqual([
    'integer',
    ...Array(5).fill('text'),
  ])
})

test.each([
  ['Mar 3, 2025', '2025-03-03'],
  ['3 March 2025 9:05', '2025-03-03 09:05'],
  ['3/31/2025, 1:05:00 PM', '2025-03-31 13:05:00'],
  ['2025-03-03 09:05:00 -0400', '2025-03-03 09:05:00 -0400'],
  ['12:30 AM', '00:30'],
])('%s can be compared and sorted', (text, value) => expect(parse(`a\n"${text}"`).rows).toEqual([[value]]))

test.each([
  ['Ort;Umsatz\nKöln;12.500\nBonn;101.750', 114_250, '12.500 was read as 12500'],
  ['Ort;Umsatz;Rabatt\nKöln;12.500;1,5\nBonn;101.750;2', 114_250, undefined],
  ['Datum;Umsatz\n13.01.2025;12.500\n14.01.2025;101.750', 114_250, undefined],
  ['Ort;Umsatz\nKöln;12.500,00 €\nBonn;-1,5 €', 12_498.5, undefined],
  ['Ding;Preis\nLampe;12,-\nTisch;€ 1.045,-\nRabatt;7,50-', 1049.5, undefined],
  ["Article;Price\nLamp;12.–\nDesk;1'045.-", 1057, undefined],
  ['Ville;Ventes\nLyon;12 500 €\nNice;1 101,50 €', 13_601.5, undefined],
  ['Ville;Ventes\nLyon;12 500,00\nNice;1 101,50', 13_601.5, undefined],
  ['City,Weight\nRome,12.500\nBari,101.750', 114.25, '12.500 was read as 12.5'],
  ['City,Weight,Price\nRome,12.500,0.99\nBari,101.750,2', 114.25, undefined],
  ['City,Sales\nRome,"12,500"\nBari,"101,750"', 114_250, undefined],
])('the numbers of %j', (text, sum, doubt) => {
  expect(parse(text).columns[1]).toMatchObject({ stats: { sum }, ...(doubt && { doubt }) })
  expect(parse(text).columns[1].doubt).toBe(doubt)
})

test.each([
  ['Household 2027\n\nItem,Cost\nRent,5\nFood,2\nCar,1', ['Item', 'Cost'], 3, ['row 3', 'Household 2027']],
  ['Account:;DE12\nFrom:;2025\n\na;b;c;d\nx;1;2;3\nx;1;2;3\nx;1;2;3', ['a', 'b', 'c', 'd'], 3, ['row 4']],
  ['To,Ann\nDay,2027-01-02\n\na,b,c,d\nx,1,2,3\ny,4,5,6\n,,Sum,9', ['a', 'b', 'c', 'd'], 2, ['row 4']],
  ['Owner,Ann\nCity,Rome\n\nItem,Cost\nRent,5\nFood,2', ['Item', 'Cost'], 2, ['row 4']],
  [
    'Pay,Sum\nJob,5\nGift,3\n\nCosts,Sum\nRent,3\nGas,1',
    ['Pay', 'Sum'],
    2,
    ['Another table begins in row 5'],
  ],
  ['Bank\nOwner,Ann\n\na,b,c,d,e\nx,y,1,,\nz,y,,2,\nx,y,3,,', ['a', 'b', 'c', 'd', 'e'], 3, ['row 4']],
  ['Bank,B\nOwner,Ann\n\na,b,c\nx,y,1\nz,y,2', ['a', 'b', 'c'], 2, ['row 4']],
  ['Mine\na,b,c\nx,1,\ny,2,\nz,3,1', ['a', 'b', 'c'], 3, ['row 2']],
  ['Task,Days\nPaint,5\n\nClean,unknown\nCook,7', ['Task', 'Days'], 3, []],
  ['a,b\nx,1\ny,2\n\nPrinted today,', ['a', 'b'], 2, ['below the table: Printed today']],
  ['BILL,,,Day,May 5\nTo,Ann,,No,7\n\na,b,c,d\nx,1,2,3\ny,4,5,6', ['a', 'b', 'c', 'd'], 2, ['row 4']],
  ['Name,City\nAnn,Rome\nBen,Bari,moved\nCem,Oslo\nDi,Bonn,new', ['Name', 'City'], 4, ['Row 3 has 3 fields']],
  ['Name,,Road,Town\nAnn,Lee,,Rome\nBen,Ray,High,Oslo', ['Name', 'Column 2', 'Road', 'Town'], 2, []],
  [',Cost\nRent,5\nFood,2', ['Column 1', 'Cost'], 2, []],
  ['Item,Cost\nRent,5\nFood,2.1\nTotal,7.10', ['Item', 'Cost'], 2, ['Row 4 sums up']],
  ['Item,Cost\nRent,5\nFood,2\nGesamtkosten,7', ['Item', 'Cost'], 2, ['Row 4 sums up']],
  ['Item,Cost\nRent,5\nFood,2\nBoth,7', ['Item', 'Cost'], 3, ['The last row may sum up the others']],
  ['Item,Cost\nRent,5\nFood,2\nTotal,7\nAverage,3.5', ['Item', 'Cost'], 2, ['Row 4 sums up', 'Average 3.5']],
  [
    'Work,Cost\nPaint,50\nWood,20\nNet,70\nTax,14\nTo pay,84',
    ['Work', 'Cost'],
    5,
    ['Row 4 may sum', 'Net 70'],
  ],
  [
    'Item,Cost\nRent,5\nFood,2\nGym,3\nBus,4\n,7',
    ['Item', 'Cost'],
    5,
    ['The last row may sum up the others: 7'],
  ],
  ['Minute,Heat\n10,5\n20,6\n30,\n40,7\n50,8', ['Minute', 'Heat'], 5, ['Row 4 may sum up']],
  ['When,Km\nWeek 1,5\nWeek 2,10\nWeek 3,15', ['When', 'Km'], 3, []],
  ['Day,Km\n2027-01-04,5\n2027-01-05,10\n2027-01-07,15\n2027-01-09,30', ['Day', 'Km'], 4, []],
  ['Who,Mark\nAnn,1\nBen,3\nCem,5\nMean,3', ['Who', 'Mark'], 4, ['The last row may', 'Mean 3']],
  ['Item,Cost\nRent,5\nFood,2\nGym,\n,7', ['Item', 'Cost'], 3, ['Row 5 sums up the others']],
  ['No,Item,Cost\n1,Tea,2\n2,Nuts,3\n3,Total Wine,\n4,Milk,5', ['No', 'Item', 'Cost'], 4, []],
  ['Who,Paid,n\nAnn,no,4\nBen,,2\nCem,,3\nDi,no,8\n\nEve,no,9', ['Who', 'Paid', 'n'], 5, []],
  ['Item,Cost,Note\nRent,5,x\nFood,2,y\n,7,', ['Item', 'Cost', 'Note'], 2, ['Row 4 sums up']],
  [
    'Item,Cost,Day\nRent,5,1\nFood,2,3\n,7\n\nPaid by card',
    ['Item', 'Cost', 'Day'],
    2,
    ['Row 4', 'Paid by card'],
  ],
  ['Item,Cost\nRent,5\nTotal,5\nFood,2\nTotal,2', ['Item', 'Cost'], 2, ['2 rows sum up others']],
  [
    'Area,Cost\nN,5\nN,2\nN Total,7\nS,1\nS Total,1\nGrand Total,8',
    ['Area', 'Cost'],
    3,
    ['2 rows sum up others and are not counted: N Total 7 / S Total 1', 'Grand Total 8'],
  ],
  ['Film,Seen\nTenet,2\nTotal Recall,3', ['Film', 'Seen'], 2, []],
  [`Word,Said\nwe,5\ntax,2\ntotal,4${'\nday,3'.repeat(20)}`, ['Word', 'Said'], 23, ['called totals: 1 row']],
  ['Area,Cost\nRome,5\nBari,2\nTotal,#N/A', ['Area', 'Cost'], 2, ['Row 4 sums up']],
  ['What,Odds\nnut_total_g,0.00002\nrye,0.00004\npea_total_g,0.00007', ['What', 'Odds'], 3, []],
  ['n\n1\n1\n2', ['n'], 3, []],
  ['No,Name\n1,a\n2,b\n3,', ['No', 'Name'], 3, []],
  ['Rent,5\nFood,2\nCar,1', ['Rent', '5'], 2, ['The first row was taken for the names']],
  ['Item,2024,2025\nFood,2,3\nCar,1,3', ['Item', '2024', '2025'], 2, []],
  [
    'Item,2024,,2025,,Note\n,Plan,Real,Plan,Real,\nFood,2,3,4,6,x\nCar,1,3,2,2,',
    ['Item', '2024 Plan', '2024 Real', '2025 Plan', '2025 Real', 'Note'],
    2,
    [],
  ],
  [
    'Meters\n\nMonth,Water,,Power,\nMonth,Reading,Use,Reading,Use\nMay,9,3,70,8\nJune,12,3,81,11',
    ['Month', 'Water Reading', 'Water Use', 'Power Reading', 'Power Use'],
    2,
    ['above it stands: Meters'],
  ],
  ['Who,Place,Points\n,Rome,absent\nAnn,Bari,3', ['Who', 'Place', 'Points'], 2, []],
  [
    'Task,Hours,Who,State\nHotel,7,,\nRent,3,,done\n\nPhone,,,done\nRice,,Jon,',
    ['Task', 'Hours', 'Who', 'State'],
    4,
    [],
  ],
])('what stands around the table of %j', (text, columns, rows, told) => {
  const table = parse(text)
  expect([table.columns.map(({ name }) => name), table.rows.length]).toEqual([columns, rows])
  for (const words of told) expect(table.warnings.join()).toContain(words)
  if (!told.length) expect(table.warnings).toEqual([])
})

test.each([
  [
    'of a bank that writes the balance above',
    'Umsatzanzeige;28.12.2026\nIBAN;DE12\nKunde;Ann\nSaldo;66.331,90;EUR\n\nGebuchte Umsätze, auch vorgemerkte\n\n' +
      'Buchung;Zweck;Saldo;Währung;Betrag;Währung\n30.11.2026;Einkauf;66.331,90;EUR;-45,10;EUR\n28.11.2026;Lohn;66.377,00;EUR;2.345,00;EUR',
    ['Buchung', 'Zweck', 'Saldo', 'Währung', 'Betrag', 'Währung (3)'],
    { column: 4, sum: 2299.9 },
  ],
  [
    'of a bank that puts all in quotes, and the old balance below',
    ';\n"Neuer Kontostand";"1.234,56 EUR";\n\n"Tag";"Vorgang";"Text";"Umsatz";\n"03.03.2027";"Lastschrift";"Abo";"-10,99";\n' +
      '"02.03.2027";"Gutschrift";"Oma";"50,00";\n\n"Alter Kontostand";"1.195,55 EUR";',
    ['Tag', 'Vorgang', 'Text', 'Umsatz', 'Column 5'],
    { column: 3, sum: 39.01 },
  ],
  [
    'of a bank that names no columns',
    '30.11.2026;REWE;-45,10;\n28.11.2026;Lohn;2.345,00;DE12\n27.11.2026;Strom;-89,00;DE99',
    ['Column 1', 'Column 2', 'Column 3', 'Column 4'],
    { column: 2, sum: 2210.9 },
  ],
  [
    'of a bookkeeping program, which tells of itself first',
    '"EXTF";700;21;"Buchungsstapel";13;20260105;;"RE"\nUmsatz;Konto;Buchungstext\n1190,00;8400;"Miller"\n59,50;4930;"Papier"',
    ['Umsatz', 'Konto', 'Buchungstext'],
    { column: 0, sum: 1249.5 },
  ],
  [
    'with a remark among its amounts',
    `Tag;Betrag\n${'01.02.2026;1,50\n'.repeat(10)}02.02.2026;storniert\n`,
    ['Tag', 'Betrag'],
    { column: 1, sum: 15 },
  ],
])('a German file %s', (_, text, names, { column, sum }) => {
  const { columns } = parse(text)
  expect(columns.map(({ name }) => name)).toEqual(names)
  expect(columns[column].stats).toMatchObject({ sum })
})

test('a cell may hold a long story', () => {
  const story = 'It rained again. '.repeat(6000).trim()
  expect(parse(`day,story\n1,"${story}"`).rows).toEqual([[1, story]])
})

test('types come from the first rows, and figures from all, also beyond the cap', () => {
  const table = parse(`n\n${'1\n'.repeat(1500)}lots\n \n${'3\n'.repeat(200_000)}`)
  expect(table.rows).toHaveLength(200_000)
  expect(table.rows[1500]).toEqual(['lots'])
  expect(table).toMatchObject({
    truncated: true,
    warnings: ['Row cap reached: only the first 200000 rows were kept.'],
    columns: [
      {
        type: 'integer',
        count: 201_501,
        missing: 0,
        stats: { count: 201_500, sum: 601_500, min: 1, median: 3 },
      },
    ],
  })
})

test('what is wrong with a file is told, and briefly', () => {
  for (const text of ['', '\n'])
    expect(parse(text)).toMatchObject({ columns: [], warnings: ['The file has no rows.'] })
  expect(parse('Area,Cost\nNorth,5\n,2\n,7').warnings).toEqual([
    'The last row may sum up the others: 7. It is counted like them.',
  ])
  const { warnings, columns } = parse(`a,b\n1,2,3\n${'1\n'.repeat(29)}1,"open\n2,3`)
  expect(warnings).toHaveLength(21)
  expect([...warnings.slice(0, 3), warnings[20]]).toEqual([
    'A quoted field was not closed; the rest of the file was read as one field.',
    'Row 2 has 3 fields, expected 2; extra fields ignored.',
    'Row 3 has 1 fields, expected 2; missing fields treated as empty.',
    '... and 10 more ragged rows.',
  ])
  expect(columns[1].missing).toBe(29)
})

test.each([
  ['old.xls', oldOfficeFile('Workbook'), 'An old Excel file (.xls)'],
  ['letter.csv', wordFile(['Plan']), 'it is a Word document'],
  ['letter.rtf', Buffer.from('{\\rtf1 A;B\n1;2}'), 'it holds no rows and columns'],
  ['report.xls', Buffer.from('<html><table><tr><td>1'), 'it is a web page'],
  ['paper.pdf', pdfFile(['1,2']), 'it holds no rows and columns'],
  ['data.csv', Buffer.alloc(99), 'it holds no rows and columns'],
])('nothing is counted in %s, which is no sheet', (name, bytes, reason) =>
  expect(() => parseSheetBuffer(bytes, name)).toThrow(reason),
)

test('a text is read in the encoding in which it was written', () => {
  const rows = (bytes: Buffer) => parseSheetBuffer(bytes, 'file.csv').rows
  expect(rows(Buffer.from('Ort;n\nK\xf6ln;1', 'latin1'))).toEqual([['Köln', 1]])
  expect(rows(Buffer.from('\ufeffOrt\tn\nŁódź\t1', 'utf16le'))).toEqual([['Łódź', 1]])
})

test.each([
  [[0.1, 0.2], 0.3],
  [Array(200_000).fill(19.99), 3_998_000],
  [[1e100, 1, -1e100], 1],
  [Array(30_000).fill(1 / 3), 10_000],
])('sum %# is exact', (numbers, sum) => expect(exactSum(numbers)).toBe(sum))

test('amounts in two currencies are added up, also with tenths of a cent', () => {
  const trips = [row('Trip', 'Tax'), row('Rome', '8.645#5'), row('Boston', '45.5#6')]
  const { rows } = parseSheetBuffer(workbookFile({ Trips: trips.join('') }), 'a.xlsx')
  expect(
    aggregateValues(
      rows.map(([, tax]) => tax),
      'sum',
    ),
  ).toBe('8.645 € and 45.5 $')
})
