/** Sums over a large sheet: how long they take, whether they are exact, and what the core feels of them. */
import { querySheet } from '../../core/sheets/sheets.ts'
import { Store } from '../../core/store/store.ts'
import { saveUpload } from '../../core/uploads/uploads.ts'
import { zip } from '../../test/fakes/office-files.ts'
import { print } from './print.ts'
import { timed } from './search.ts'
import { freshFolder } from './surroundings.ts'

const ROWS = 200_000
const REGIONS = ['North', 'South', 'East', 'West']
const SUMS = { groupBy: 'region', aggregations: [{ col: 'price', fn: 'sum' }] }

const centsOf = (row: number) => (row * 7919) % 100_000

function sales(): (string | number)[][] {
  const rows = Array.from({ length: ROWS }, (_, i) => [
    i + 1,
    REGIONS[i % REGIONS.length],
    `Customer ${(i * 31) % 5000}`,
    new Date(Date.UTC(2024, 0, 1 + (i % 700))).toISOString().slice(0, 10),
    centsOf(i) / 100,
  ])
  return [['id', 'region', 'customer', 'day', 'price'], ...rows]
}

/** A workbook as Excel writes one: each text stands once, and the cells name it by its number. */
function workbook(rows: (string | number)[][]): Buffer {
  const strings = new Map<string, number>()
  const cell = (value: string | number, at: string) => {
    if (typeof value === 'number') return `<c r="${at}"><v>${value}</v></c>`
    if (!strings.has(value)) strings.set(value, strings.size)
    return `<c r="${at}" t="s"><v>${strings.get(value)}</v></c>`
  }
  const lines = rows.map(
    (row, i) =>
      `<row r="${i + 1}">${row.map((value, j) => cell(value, 'ABCDE'[j] + (i + 1))).join('')}</row>`,
  )
  return zip({
    'xl/workbook.xml': '<workbook><sheets><sheet name="Sales" sheetId="1" r:id="rId1"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="rId1" Type="x/worksheet" Target="worksheets/sheet1.xml"/></Relationships>',
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${lines.join('')}</sheetData></worksheet>`,
    'xl/sharedStrings.xml': `<sst>${[...strings.keys()].map((text) => `<si><t>${text}</t></si>`).join('')}</sst>`,
  })
}

export async function benchSheets(): Promise<void> {
  await using folder = await freshFolder()
  const store = new Store(folder.path)
  const rows = sales()
  const files = { 'sales.csv': Buffer.from(rows.join('\n')), 'sales.xlsx': workbook(rows) }
  for (const [name, bytes] of Object.entries(files)) {
    const { id } = await saveUpload(store, name, undefined, bytes)
    await measure(`Sums over ${ROWS} rows of ${name}`, store, id)
    await measure('  the next question', store, id)
  }
}

async function measure(what: string, store: Store, id: string): Promise<void> {
  let rows: Record<string, unknown>[] = []
  const { text } = await timed(async () => {
    rows = (await querySheet(store, id, SUMS)).sheet.rows
  })
  const cents = REGIONS.map(() => 0)
  for (let row = 0; row < ROWS; row++) cents[row % REGIONS.length] += centsOf(row)
  const isExact = cents.every((sum, i) => rows[i]?.sum_price === sum / 100)
  print(what, `${isExact ? 'exact' : 'WRONG'}, ${text}`, 'exact, 3 s, 100 ms')
}
