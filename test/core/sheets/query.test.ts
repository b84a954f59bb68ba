import { expect, test } from 'vitest'
import { parseSheetBuffer } from '../../../core/sheets/parse.ts'
import { queryTable, type SheetQuery } from '../../../core/sheets/query.ts'

const SALES = `id,city,price,code,day
a,Paris,10,10,2024-01-15
b,paris,2.5,4,2024-01-31
c,Rome,,n/a,2024-02-01
d,Paris,5,item10,
e,,5,item2,2024-01-01`

const ask = (query: SheetQuery, text = SALES) =>
  queryTable(parseSheetBuffer(Buffer.from(text), 'a.csv'), query)
const ids = (query: SheetQuery) =>
  ask(query)
    .rows.map(({ id }) => id)
    .join('')

function grid(query: SheetQuery, text?: string) {
  const { columns, rows } = ask(query, text)
  return [columns, ...rows.map((row) => columns.map((name) => row[name]))]
}

test.each([
  ['city', undefined, 'Rome', 'c'],
  ['city', 'CONTAINS', 'PAR', 'abd'],
  ['city', 'eq', undefined, ''],
  ['city', 'isempty', undefined, 'e'],
  ['price', 'isnotempty', undefined, 'abde'],
  ['price', 'gte', '5', 'ade'],
  ['price', 'lt', 5, 'b'],
  ['price', 'ne', 5, 'abc'],
  ['price', 'eq', '', 'c'],
  ['price', 'ne', '', 'abde'],
  ['price', 'gt', '', 'abde'],
  ['code', 'gt', 5, 'a'],
  ['code', 'gt', '5', 'acde'],
  ['code', 'eq', 4, 'b'],
  ['code', 'ne', 4, 'acde'],
  ['day', 'eq', '2024-01-15', 'a'],
  ['day', 'lte', '2024-01-31', 'abe'],
])('%s %s %j keeps "%s"', (col, op, value, kept) => {
  const query = { where: [{ col, op, value }] }
  expect([ids(query), ask(query).notes]).toEqual([kept, []])
})

test.each([
  ['price', 'eq', 'abcde', 'needs a number'],
  ['day', 'gt', 'abcde', 'needs a day such as 2025-03-31'],
  ['cost', 'eq', 'abcde', 'names no column'],
  ['price', 'between', 'abcde', 'has an unknown operator'],
])('%s %s "cheap" is no finding', (col, op, kept, flaw) => {
  const query = { where: [{ col, op, value: 'cheap' }] }
  expect([ids(query), ask(query).notes]).toEqual([
    kept,
    [`The condition on ${col} ${flaw} and could not be applied.`],
  ])
})

test('a word among numbers or days is left out of their sum, and can be asked for', () => {
  const text = 'id,price,day\na,5,2026-05-01\nb,free,2026-05-09\nc,7,open\nd,9,2026-06-02'
  const among = (col: string, op: string, value: unknown) =>
    ask({ where: [{ col, op, value }] }, text)
      .rows.map(({ id }) => id)
      .join('')
  expect([among('price', 'gt', 6), among('price', 'eq', 'free'), among('price', 'ne', 'free')]).toEqual([
    ...['cd', 'b', 'acd'],
  ])
  expect([among('day', 'lt', '2026-06'), among('day', 'eq', 'open')]).toEqual(['ab', 'c'])
  expect(ask({ aggregations: [{ col: 'price', fn: 'sum' }] }, text)).toMatchObject({
    rows: [{ sum_price: 21 }],
    notes: ['Cells of price that do not read as numbers were left out: 1 in the file.'],
  })
  expect(ask({ where: [{ col: 'price', value: 'Free' }] }, text).notes).toContain(
    'price also has "free", which is not "Free": ask for that, too.',
  )
})

test('a day is not compared with texts that are none', () => {
  const text = 'id,day,order\na,"Di, 12.05.2026",2026-01\nb,"Mi, 13.05.2026",2026-02'
  const among = (col: string, op: string, value: string) => {
    const { fromRows, notes } = ask({ where: [{ col, op, value }] }, text)
    return [fromRows, ...notes]
  }
  const note =
    'The condition on day needs "contains" and a part of a text such as "Di, 12.05.2026" and could not be applied.'
  expect(among('day', 'gt', '2026-05-12')).toEqual([2, note])
  expect(among('day', 'lt', '2026-05')).toEqual([2, note])
  expect(among('day', 'eq', '2026-05-12')).toEqual([2, note])
  expect(among('day', 'contains', '12.05')).toEqual([1])
  expect(among('order', 'eq', '2026-01')).toEqual([1])
  expect(among('order', 'gt', '2026-01')).toEqual([1])
})

test('days without a year come in the order of the calendar', () => {
  const sorted = (...days: string[]) =>
    ask({ sortBy: 'day' }, `day\n${days.join('\n')}`).rows.map(({ day }) => day)
  expect(sorted('3 May', '12 April', '20 March')).toEqual(['20 March', '12 April', '3 May'])
  expect(sorted('3.5.', '12.4.', '20.3.')).toEqual(['20.3.', '12.4.', '3.5.'])
  expect(sorted('1.10.', '2.1.', '1.2.')).toEqual(['1.2.', '1.10.', '2.1.'])
  const early = ask({ where: [{ col: 'day', op: 'lt', value: '5 May' }] }, 'day\n3 May\n12 April\n1 June')
  expect([early.rows, early.notes]).toEqual([[{ day: '3 May' }, { day: '12 April' }], []])
  const chapters = ask({ where: [{ col: 'no', op: 'gte', value: '2.1.' }] }, 'no\n1.2.\n2.1.\n10.1.')
  expect(chapters.rows).toEqual([{ no: '2.1.' }, { no: '10.1.' }])
})

test('amounts in several currencies are sorted and compared by how much they are', () => {
  const costs = (query: SheetQuery) => ask(query, 'cost\n120 €\n$45.5\n-900 €').rows.map(({ cost }) => cost)
  expect(costs({ sortBy: 'cost' })).toEqual(['-900 €', '$45.5', '120 €'])
  const than = (op: string, value: unknown) => costs({ where: [{ col: 'cost', op, value }] })
  expect(than('gt', 100)).toEqual(['120 €'])
  expect(than('lt', '50 €')).toEqual(['-900 €'])
  expect(than('eq', 45.5)).toEqual(['$45.5'])
})

test('a word that also stands there in other letters is told', () => {
  const among = (value: string, op = 'eq') => ask({ where: [{ col: 'city', op, value }] })
  for (const [op, fromRows] of [
    ['eq', 0],
    ['ne', 5],
  ] as const)
    expect(among('rome', op)).toMatchObject({
      fromRows,
      notes: ['city also has "Rome", which is not "rome": ask for that, too.'],
    })
  expect(among('Paris')).toMatchObject({
    fromRows: 2,
    notes: ['city also has "paris", which is not "Paris": ask for that, too.'],
  })
  expect(among('Oslo').notes).toEqual([])
  // Here "No" was understood.
  const paid = ask({ where: [{ col: 'paid', value: 'No' }] }, 'id,paid\n1,yes\n2,no\n3,no')
  expect(paid).toMatchObject({ fromRows: 2, notes: [] })
})

test('a condition takes a single value, as a list too', () => {
  const among = (value: unknown, op = 'eq') => ask({ where: [{ col: 'city', op, value }] })
  expect(among(['Rome'])).toMatchObject({ fromRows: 1, notes: [] })
  for (const op of ['eq', 'contains'])
    expect(among(['Paris', 'Rome'], op)).toMatchObject({
      fromRows: 5,
      notes: ['The condition on city needs a single value and could not be applied.'],
    })
  expect(among([], 'isempty')).toMatchObject({ fromRows: 1, notes: [] })
})

test.each([
  [{ q: 'ROM' }, 'c'],
  [{ sortBy: 'price' }, 'bdeac'],
  [{ sortBy: 'Price', sortDir: 'DESCENDING' }, 'adebc'],
  [{ sortBy: 'code' }, 'baedc'],
  [{ sortBy: 'nothing', offset: 1.9, limit: '2' }, 'bc'],
  [{ offset: -1, limit: null, groupBy: '', pivot: { rowCol: 'id' } }, 'abcde'],
])('%j gives "%s"', (query, kept) => expect(ids(query)).toBe(kept))

test('a page says how many rows there are, and the chart shows only the page', () => {
  expect(ask({ limit: 0 })).toMatchObject({ rows: [], totalRows: 5, truncated: true, chart: null })
  expect(ask({ offset: 9 })).toMatchObject({ rows: [], truncated: false })
  expect(ask({ limit: 999 }, `n\n${'1\n'.repeat(300)}`).rows).toHaveLength(200)
  expect(ask({ offset: 1, limit: 2, chartType: 'line' }).chart).toEqual({
    type: 'line',
    xLabel: 'id',
    yLabel: 'price',
    points: [
      { label: 'b', value: 2.5 },
      { label: 'c', value: 0 },
    ],
  })
})

test('groups come as they are first seen, with their aggregates', () => {
  expect(grid({ groupBy: ['city', 'nothing'] })).toEqual([
    ['city', 'count'],
    ['Paris', 2],
    ['paris', 1],
    ['Rome', 1],
    [null, 0],
  ])
  const aggregations = [
    ...['sum', 'avg', 'min', 'max', 'median', 'stddev', 'mode'].map((fn) => ({ fn, col: 'n' })),
    { fn: 'sum', col: 'word' },
    { fn: 'count' },
  ]
  expect(grid({ aggregations }, 'n,word\n1,a\n1,b\n,c\n5,d\n5,e')).toEqual([
    ['sum_n', 'avg_n', 'min_n', 'max_n', 'median_n', 'stddev_n', 'sum_word', 'count'],
    [12, 3, 1, 5, 3, 2, null, 5],
  ])
})

test.each(['Revenue', 'revenue', 'SUM(Revenue)', 'sum_Revenue'])(
  'the largest by %s are the largest',
  (sortBy) => {
    const query = {
      groupBy: 'Product',
      aggregations: [{ col: 'Revenue', fn: 'sum' }],
      sortBy,
      sortDir: 'desc',
    }
    const text = 'Product,Revenue\nLamp,80\nPen,22\nGift,\nSofa,700\nDesk,900\nSofa,800\nBed,1200'
    expect(grid({ ...query, limit: 3 }, text).slice(1)).toEqual([
      ['Sofa', 1500],
      ['Bed', 1200],
      ['Desk', 900],
    ])
    expect(grid({ ...query, sortDir: 'asc', limit: 1 }, text)[1]).toEqual(['Pen', 22])
  },
)

test.each([
  ['paid', 'eq', 'yes', 'abc'],
  ['paid', 'eq', true, 'abc'],
  ['paid', 'ne', 'Yes', 'd'],
  ['paid', 'contains', 'yes', 'abc'],
  ['at', 'eq', '2025-03-01', 'abc'],
  ['at', 'lte', '2025-03-01', 'abc'],
  ['at', 'gt', '2025-03-01T09:00', 'bcd'],
  ['at', 'eq', '2025-03', 'abcd'],
  ['zip', 'eq', '01067', 'a'],
])('%s %s %j keeps "%s", in every time zone', (col, op, value, kept) => {
  const text =
    'id,paid,zip,at\na,yes,01067,2025-03-01 09:00\nb,Yes,10115,2025-03-01 20:00\nc,yes,10115,2025-03-01T22:30:00Z\nd,no,20095,2025-03-02'
  const { rows, notes } = ask({ where: [{ col, op, value }] }, text)
  expect([rows.map(({ id }) => id).join(''), notes]).toEqual([kept, []])
})

test('a file that is saved holds all rows, each value as it stood there', () => {
  const saved = (text: string) =>
    queryTable(parseSheetBuffer(Buffer.from(text), 'a.csv'), {}, { asCsv: true }).csv!.text
  const text = 'zip,name,paid,day,sum\n01067,Anna,yes,2025-01-02,-1250.5\n10115,"=1+1, x",no,2025-01-03,7\n'
  expect(saved(text)).toBe(text.replace('=1', "'=1"))
  const german = 'Ort;Tag;Betrag;Anteil\nKöln, Süd;2025-01-02;-1250,5;-7,5%\nUlm;2025-01-03;7;50%\n'
  expect(saved(german)).toBe(german)
  const cold = 'Ort;Grad\nUlm;7,5 °C\nKöln;3 °C\n'
  expect(saved(cold)).toBe(cold)
  expect(saved(`n\n${'1\n'.repeat(300)}`)).toHaveLength(602)
})

test('what stands behind all numbers of a column is their unit, and texts are not more than a number', () => {
  const text = 'room;temp;size\nBath;21,5 °C;12 m\nHall;18 °C;90 cm\nCellar;9,5 °C;3 m'
  for (const value of [15, '15', '15 °C']) {
    const { rows, notes } = ask({ where: [{ col: 'temp', op: 'gt', value }] }, text)
    expect([rows.map(({ temp }) => temp), notes]).toEqual([[21.5, 18], []])
  }
  const { rows, units } = ask({ q: '18 °c' }, text)
  expect([rows.map(({ room }) => room), units]).toEqual([['Hall'], ['', ' °C', '']])
  expect(ask({ where: [{ col: 'size', op: 'gt', value: 5 }] }, text).notes).toEqual([
    'The condition on size compares a number with texts such as "12 m" and could not be applied.',
  ])
})

test.each([
  ['home', 'contains', 'köln', 'ab'],
  ['home', 'contains', '50667 k', 'a'],
  ['home', 'eq', '50667 köln', 'a'],
  ['due', 'contains', '€', 'ab'],
  ['due', 'contains', '€12', 'a'],
  ['due', 'eq', '€12', 'a'],
])('%s %s "%s" keeps "%s", with a word or a sign beside all numbers', (col, op, value, found) => {
  const text = 'id,home,due\na,50667 Köln,€12\nb,50733 Köln,€40\nc,,free'
  const { rows, notes } = ask({ where: [{ col, op, value }] }, text)
  expect([rows.map(({ id }) => id).join(''), notes]).toEqual([found, []])
})

test('times are summed as times, and days have a first and a last one', () => {
  const text = 'who,day,hours\nAnn,2025-03-02,08:30\nBen,2025-03-01,7:45\nAnn,2025-02-28,09:00'
  const aggregations = [
    { col: 'hours', fn: 'sum' },
    { col: 'day', fn: 'max' },
  ]
  expect(grid({ groupBy: 'who', aggregations }, text).slice(1)).toEqual([
    ['Ann', '17:30', '2025-03-02'],
    ['Ben', '07:45', '2025-03-01'],
  ])
  const late = ask({ aggregations, where: [{ col: 'hours', op: 'gt', value: '8:00' }] }, text)
  expect([late.fromRows, late.notes]).toEqual([2, []])
})

test('a pivot wins over grouping, and is sorted by any of its columns', () => {
  const text = 'shop,year,n\n007,2025,1\n7,2024,5\n007,2024,2\n007,2025,3'
  const pivot = { rowCol: 'shop', colCol: 'year', valueCol: 'n' }
  expect(grid({ pivot, groupBy: 'n', sortBy: '2024', sortDir: 'desc' }, `${text}\nweb,2025,1`)).toEqual([
    ['shop', '2025', '2024'],
    [7, null, 5],
    ['007', 4, 2],
    ['web', 1, null],
  ])
})

test('a pivot of ids keeps the first columns, and says so', () => {
  const text = `a,b\n${Array.from({ length: 20_000 }, (_, i) => `${i},${i}`).join('\n')}`
  const result = ask(
    { pivot: { rowCol: 'a', colCol: 'b', valueCol: 'b', agg: 'count' }, sortBy: '7', sortDir: 'desc' },
    text,
  )
  expect(result.columns).toHaveLength(501)
  expect(result.rows[0]).toMatchObject({ a: 7, 7: 1, 8: 0 })
  expect(result).toMatchObject({
    totalRows: 20_000,
    notes: ['Only the first 500 of 20000 columns are shown.'],
  })
})

test('outliers are listed, and stay among the rows', () => {
  expect(ask({ outliersCol: 'n' }, 'n\n5\n5\n9\n5\n5')).toMatchObject({
    totalRows: 5,
    outliers: { col: 'n', iqr: 0, count: 1, rows: [{ n: 9 }] },
  })
  expect(ask({ outliersCol: 'n' }, 'n\n1\n2\n3\n4').outliers).toMatchObject({
    q1: 1.75,
    q3: 3.25,
    low: -0.5,
    count: 0,
  })
  expect(ask({ outliersCol: 'city' }).outliers).toBeNull()
})

test('percentages are compared as they are shown', () => {
  const shares = (value: unknown) => {
    const { fromRows, notes } = ask({ where: [{ col: 'n', op: 'gt', value }] }, 'n\n40%\n60%\n')
    return [fromRows, ...notes]
  }
  expect(['50%', 50, '50'].map(shares)).toEqual([[1], [1], [1]])
  expect(shares(0.5)).toEqual([2, 'n holds percentages, so 0.5 was taken as 0.5%.'])
})

test('a column whose name stands on two lines is found by its words', () => {
  const query = { aggregations: [{ col: 'Amount paid', fn: 'sum' }], sortBy: 'amount paid' }
  const text = 'Name,"Amount\npaid"\nAnn,40\nBen,20'
  expect(ask(query, text)).toMatchObject({ rows: [{ 'sum_Amount\npaid': 60 }], notes: [] })
})

test('a query is understood as small models write it', () => {
  const query = {
    where: [{ column: 'Price', operator: '>=', value: 5 }],
    groupBy: 'CITY',
    aggregations: { column: 'Price', function: 'Average' },
  }
  expect(ask(query)).toMatchObject({
    rows: [
      { city: 'Paris', avg_price: 7.5 },
      { city: null, avg_price: 5 },
    ],
    notes: [],
  })
})

test('what cannot be filtered or calculated is told', () => {
  expect(ask({ where: ['price > 5'] }).notes).toEqual([
    'The condition price > 5 could not be applied: give "col", "op" and "value".',
  ])
  const pivot = { rowCol: 'city', colCol: 'day', valueCol: 'price', agg: 'mode' }
  expect(ask({ pivot }).notes).toEqual(['The pivot table holds sums, not mode.'])
  expect(ask({ aggregations: [{ col: 'price', fn: 'mode' }] }).notes).toEqual([
    '{"col":"price","fn":"mode"} was not calculated: give "col" and "fn", one of sum, count, avg, min, max, median, stddev.',
  ])
})

test('a total that is not the one asked for says so', () => {
  const sumOf = (col: string) => ({ aggregations: [{ col, fn: 'sum' }, { fn: 'count' }] })
  const cases: [SheetQuery, string, string[]][] = [
    [
      { ...sumOf('price'), groupBy: 'city' },
      SALES,
      ['Counted apart, since their capitals differ: Paris and paris.'],
    ],
    [
      { ...sumOf('price'), groupBy: 'town' },
      SALES,
      ['There is no column town; that part of the query was ignored.'],
    ],
    [sumOf('n'), 'id;n\na;1,50 each', ['n is a text column, so it has no numbers to calculate with.']],
    [
      sumOf('n'),
      `n\n${'1\n'.repeat(1020)}lots\n1`,
      ['Cells of n that do not read as numbers were left out: 1 in the file.'],
    ],
  ]
  cases.push(
    [{ sortBy: 'profit' }, SALES, ['The rows are not sorted: no result column is called profit.']],
    [
      sumOf('n'),
      'n\n12.500',
      ['In n, 12.500 was read as 12.5; the file leaves open how it is meant, so tell the person.'],
    ],
    [
      { ...sumOf('watts'), groupBy: 'room' },
      'room,thing,watts\nKitchen,oven,20\n,kettle,18\nBath,heater,12\n,dryer,9',
      [
        'In room, an empty cell may mean what stands above it; the file leaves open how it is meant, so tell the person.',
      ],
    ],
  )
  for (const [query, text, notes] of cases) expect(ask(query, text).notes).toEqual(notes)
})
