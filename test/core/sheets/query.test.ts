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
  ['city', undefined, 'Paris', 'ad'],
  ['city', 'CONTAINS', 'PAR', 'abd'],
  ['city', 'eq', undefined, ''],
  ['city', 'isempty', undefined, 'e'],
  ['price', 'isnotempty', undefined, 'abde'],
  ['price', 'gte', '5', 'ade'],
  ['price', 'lt', 5, 'bc'],
  ['price', 'gt', '', 'abde'],
  ['code', 'gt', 5, 'a'],
  ['code', 'gt', '5', 'acde'],
  ['code', 'eq', 4, 'b'],
  ['code', 'ne', 4, 'acde'],
  ['day', 'eq', '2024-01-15', 'a'],
  ['day', 'lte', '2024-01-31', 'abde'],
])('%s %s %j keeps "%s"', (col, op, value, kept) => {
  const query = { where: [{ col, op, value }, 'nonsense'] }
  expect([ids(query), ask(query).notes]).toEqual([kept, []])
})

test.each([
  ['price', 'eq', 'abde', 'needs a number'],
  ['Price', 'eq', 'abcde', 'names no column'],
  ['price', 'between', 'abcde', 'has an unknown operator'],
])('%s %s "cheap" is no finding', (col, op, kept, flaw) => {
  const query = { where: [{ col, op, value: 'cheap' }] }
  expect([ids(query), ask(query).notes]).toEqual([
    kept,
    [`The condition on ${col} ${flaw} and could not be applied.`],
  ])
})

test.each([
  [{ q: 'ROM' }, 'c'],
  [{ sortBy: 'price' }, 'cbdea'],
  [{ sortBy: 'price', sortDir: 'desc' }, 'adebc'],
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
    ...['sum', 'avg', 'min', 'max', 'median', 'stddev', 'SUM'].map((fn) => ({ fn, col: 'n' })),
    { fn: 'sum', col: 'word' },
    { fn: 'count' },
  ]
  expect(grid({ aggregations }, 'n,word\n1,a\n1,b\n,c\n5,d\n5,e')).toEqual([
    ['sum_n', 'avg_n', 'min_n', 'max_n', 'median_n', 'stddev_n', 'sum_word', 'count'],
    [12, 3, 1, 5, 3, 2, null, 5],
  ])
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

test('a total that is not the one asked for says so', () => {
  const sumOf = (col: string) => ({ aggregations: [{ col, fn: 'sum' }, { fn: 'count' }] })
  const cases: [SheetQuery, string, string[]][] = [
    [{ ...sumOf('price'), groupBy: 'city' }, SALES, []],
    [
      { ...sumOf('price'), groupBy: 'City' },
      SALES,
      ['There is no column City; that part of the query was ignored.'],
    ],
    [sumOf('n'), 'id;n\na;1,50', ['n is a text column, so it has no numbers to calculate with.']],
    [
      sumOf('n'),
      `n\n${'1\n'.repeat(1000)}"1,200"`,
      ['Cells of n that do not read as numbers were left out: 1 in the file.'],
    ],
  ]
  for (const [query, text, notes] of cases) expect(ask(query, text).notes).toEqual(notes)
})
