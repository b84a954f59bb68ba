/** A query fails on nothing. Where its numbers are then not the ones that were asked for, the model is told. */
import { isRecord } from '../../common/records.ts'
import { isNumberType, type SheetColumn } from '../../common/sheets.ts'
import { asText } from '../../common/text.ts'
import type { SheetQuery } from './query.ts'
import { AGG_FNS } from './statistics.ts'

export function doubtsAbout(columns: SheetColumn[], query: SheetQuery): string[] {
  const named = (name: unknown) => columns.find((column) => column.name === name)
  const pivot = isRecord(query.pivot) ? query.pivot : {}
  const aggregates = [query.aggregations, { col: pivot.valueCol, fn: pivot.agg }].flat().filter(isRecord)
  const measured = [...aggregates.filter(({ fn }) => fn !== 'count').map(({ col }) => col), query.outliersCol]
  const ends = aggregates.filter(({ fn }) => fn === 'min' || fn === 'max').map(({ col }) => col)
  const others = [query.groupBy, pivot.rowCol, pivot.colCol].flat()
  const unknown = [...others, ...measured].filter((name) => typeof name === 'string' && name && !named(name))
  const compared = [query.where].flat().filter(isRecord)
  const used = [...measured, ...others, ...compared.map(({ col }) => col), query.sortBy]
  return [
    ...new Set([
      ...notCalculated(query.aggregations, pivot.agg),
      ...unknown.map((name) => `There is no column ${name}; that part of the query was ignored.`),
      ...measured
        .flatMap((name) => named(name) ?? [])
        .filter(({ type, name }) => type !== 'time' && !(type === 'date' && ends.includes(name)))
        .flatMap((column) => unmeasured(column) ?? []),
      ...used.flatMap((name) => named(name) ?? []).flatMap((column) => doubtText(column) ?? []),
    ]),
  ]
}

const CALCULATIONS = `give "col" and "fn", one of ${AGG_FNS.join(', ')}.`

function notCalculated(aggregations: unknown, pivoted: unknown): string[] {
  const isKnown = (fn: unknown) => AGG_FNS.some((known) => known === fn)
  const others = [aggregations].flat().filter((wish) => wish && !(isRecord(wish) && isKnown(wish.fn)))
  return [
    ...others.map((wish) => `${asText(wish)} was not calculated: ${CALCULATIONS}`),
    ...(pivoted && !isKnown(pivoted) ? [`The pivot table holds sums, not ${asText(pivoted)}.`] : []),
  ]
}

export const doubtText = ({ name, doubt }: SheetColumn): string | undefined =>
  doubt && `In ${name}, ${doubt}; the file leaves open how it is meant, so tell the person.`

/** How many cells of a column of numbers hold something else, such as "free" or "n/a". */
export const unreadIn = ({ count, missing, stats }: SheetColumn): number =>
  stats ? count - missing - stats.count : 0

function unmeasured(column: SheetColumn): string | undefined {
  const { name, type, unit } = column
  if (!isNumberType(type) && !unit)
    return `${name} is a ${type} column, so it has no numbers to calculate with.`
  const unread = unreadIn(column)
  if (unread) return `Cells of ${name} that do not read as numbers were left out: ${unread} in the file.`
}
