/** Days are also grouped by what they lie in: "Date by month". */
import { isRecord } from '../../common/records.ts'
import type { SheetCell, SheetColumn } from '../../common/sheets.ts'
import { isDay } from '../../common/written/days.ts'
import type { SheetQuery } from './query.ts'
import type { SheetTable } from './table.ts'

/** What all days of a period have in common, such as "2025-03" or "2025-Q1". */
const PERIODS = {
  year: (day: string) => day.slice(0, 4),
  quarter: (day: string) => `${day.slice(0, 4)}-Q${Math.ceil(Number(day.slice(5, 7)) / 3)}`,
  month: (day: string) => day.slice(0, 7),
  week: isoWeek,
}
const NAMED = new RegExp(`^(?:(.+) by )?(${Object.keys(PERIODS).join('|')})$`, 'i')

const DAY_MS = 86_400_000

/** "2025-W01" for 2024-12-30: a week belongs to the year of its Thursday. */
function isoWeek(day: string): string {
  const date = new Date(day.slice(0, 10))
  const thursday = new Date(date.getTime() + (4 - (date.getUTCDay() || 7)) * DAY_MS)
  const year = thursday.getUTCFullYear()
  const week = Math.floor((thursday.getTime() - Date.UTC(year, 0)) / DAY_MS / 7) + 1
  return `${year}-W${String(week).padStart(2, '0')}`
}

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
        wider[length + i] = periodOf(row[table.columns.indexOf(days)], PERIODS[period])
      return wider
    }),
  }
}

const periodOf = (cell: SheetCell | undefined, period: (day: string) => string): SheetCell =>
  typeof cell === 'string' && isDay(cell) ? period(cell) : (cell ?? null)

/** "Month" alone says all where the table has a single column of days. */
function periodNamed(name: string, columns: SheetColumn[]) {
  if (columns.some((column) => column.name.toLowerCase() === name.toLowerCase())) return
  const [, column, period] = NAMED.exec(name) ?? []
  const all = daysIn(columns)
  const days = column ? all.find((own) => own.name.toLowerCase() === column.toLowerCase()) : all[0]
  if (period && days && (column || all.length === 1))
    return { name, days, period: period.toLowerCase() as keyof typeof PERIODS }
}

/** What a model may have meant by a column that is none. */
export function periodsInstead(name: string, columns: SheetColumn[]): string {
  const period = Object.keys(PERIODS).find((period) => name.toLowerCase().includes(period))
  const names = daysIn(columns).map((days) => `"${days.name} by ${period}"`)
  return period && names.length ? ` Group by ${names.join(' or ')} instead.` : ''
}
