/** Days are also grouped by their months and years: "Date by month". */
import { isRecord } from '../../common/records.ts'
import type { SheetCell, SheetColumn } from '../../common/sheets.ts'
import { isDay } from '../../common/written/days.ts'
import type { SheetQuery } from './query.ts'
import type { SheetTable } from './table.ts'

/** How much of "2025-03-31" is the same for all days of a period. */
const LENGTHS = { month: 7, year: 4 }

const daysIn = (columns: SheetColumn[]) => columns.filter(({ type }) => type === 'date')

/** The table with a further column for each period that a query groups by. */
export function withPeriods(table: SheetTable, { groupBy, pivot }: SheetQuery): SheetTable {
  const { rowCol, colCol } = isRecord(pivot) ? pivot : {}
  const asked = new Set([groupBy, rowCol, colCol].flat().filter((name) => typeof name === 'string'))
  const periods = [...asked].flatMap((name) => periodNamed(name, table.columns) ?? [])
  if (!periods.length) return table
  const { length } = table.columns
  return {
    ...table,
    columns: [
      ...table.columns,
      ...periods.map(({ name, days }) => ({ ...days, name, type: 'text' as const })),
    ],
    rows: table.rows.map((row) => {
      const wider = row.slice()
      for (const [i, { days, period }] of periods.entries())
        wider[length + i] = beginningOf(row[table.columns.indexOf(days)], LENGTHS[period])
      return wider
    }),
  }
}

const beginningOf = (cell: SheetCell | undefined, length: number): SheetCell =>
  typeof cell === 'string' && isDay(cell) ? cell.slice(0, length) : (cell ?? null)

/** "Month" alone says all where the table has a single column of days. */
function periodNamed(name: string, columns: SheetColumn[]) {
  if (columns.some((column) => column.name.toLowerCase() === name.toLowerCase())) return
  const [, column, period] = /^(?:(.+) by )?(month|year)$/i.exec(name) ?? []
  const all = daysIn(columns)
  const days = column ? all.find((own) => own.name.toLowerCase() === column.toLowerCase()) : all[0]
  if (period && days && (column || all.length === 1))
    return { name, days, period: period.toLowerCase() as keyof typeof LENGTHS }
}

/** What a model may have meant by a column that is none. */
export function periodsInstead(name: string, columns: SheetColumn[]): string {
  const [period] = /month|year/i.exec(name) ?? []
  const names = daysIn(columns).map((days) => `"${days.name} by ${period?.toLowerCase()}"`)
  return period && names.length ? ` Group by ${names.join(' or ')} instead.` : ''
}
