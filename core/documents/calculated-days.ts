/** Days that formulas give in a workbook made here: without a format they would be shown as numbers such as 46,384.00. */
import type { Cell } from '../../common/documents.ts'
import { parseRef } from './model.ts'

const GIVES_DAY = /^=(?:TODAY|DATE|EDATE|EOMONTH|WORKDAY)\([^()]*\)(?:[-+]\d+)?$/i
/** A day alone, one some days away, or the first or last of several. */
const TAKES_DAY = /^=(?:(?:MIN|MAX)\()?([A-Z]+\d+)(?:-([A-Z]+\d+)|[-+]\w+|:[A-Z]+\d+)?\)?$/i
/** How many days lie between two. */
const BETWEEN_DAYS = /^=(?:([A-Z]+\d+)|TODAY\(\))-(?:([A-Z]+\d+)|TODAY\(\))(?:[-+]\d+)?$/i

export function showDays(rows: Cell[][]): void {
  const cells = rows.flat()
  const usual = cells.find(({ fmt, numFmt }) => fmt && numFmt)?.numFmt
  const isDay = (reference: string) => {
    const { row, col } = parseRef(reference)
    return rows[row]?.[col]?.fmt === 'date'
  }
  const calculated = cells.filter(({ f, numFmt }) => f && !numFmt)
  for (const cell of calculated) {
    const formula = cell.f!.replaceAll(/[$\s]/g, '')
    const [, day, other] = TAKES_DAY.exec(formula) ?? []
    if (GIVES_DAY.test(formula) || (day && isDay(day) && !(other && isDay(other))))
      Object.assign(cell, { fmt: 'date', ...(usual && { numFmt: usual }) })
  }
  for (const cell of calculated) {
    const days = BETWEEN_DAYS.exec(cell.f!.replaceAll(/[$\s]/g, ''))?.slice(1)
    if (!cell.numFmt && days?.every((place) => !place || isDay(place))) cell.numFmt = '0'
  }
}
