/** Says on which days a schedule repeats, where the kind of its recurrence alone does not tell. */
import { WEEKDAYS } from '../../../common/dates.ts'
import type { MonthDays, Recurrence, ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { upperFirst } from '../../../common/text.ts'
import { DAY, MINUTE } from '../../../common/time.ts'

const ORDINALS: Record<number, string> = {
  1: 'first',
  2: 'second',
  3: 'third',
  4: 'fourth',
  5: 'fifth',
  [-1]: 'last',
  [-2]: 'second to last',
}
const MONTH = new Intl.DateTimeFormat('en-US', { month: 'long', timeZone: 'UTC' })

const ordinal = (number: number) => ORDINALS[number] ?? `${number}.`
const isYearly = ({ series }: ScheduleRecord) =>
  !!series && (series.every % 12 === 0 || series.days?.months?.length === 1)

/** The days from one run to the next of an interval; 0 where they are not whole. */
export function daysBetween({ kind, intervalMinutes = 0 }: Recurrence): number {
  const days = (intervalMinutes * MINUTE) / DAY
  return kind === 'interval' && Number.isInteger(days) ? days : 0
}

/** "every 2 weeks", "every 10 days" */
export function everyFewDays(days: number): string {
  const [count, unit] = days % 7 ? [days, 'day'] : [days / 7, 'week']
  return count === 1 ? `every ${unit}` : `every ${count} ${unit}s`
}

/** "weekly", "every 2 weeks"; a birthday is a monthly event that leaves out eleven months. */
export function repeats(schedule: ScheduleRecord): string {
  const { kind } = schedule.recurrence
  const days = daysBetween(schedule.recurrence)
  if (days) return everyFewDays(days)
  return kind === 'monthly' && isYearly(schedule) ? 'yearly' : kind
}

/** "the second Tuesday", "day 1, day 15 in May". */
export function daysInWords({ months, monthDays, weekdays, positions }: MonthDays): string {
  const days = [
    ...(monthDays ?? []).map((day) => (day > 0 ? `day ${day}` : `the ${ordinal(day)} day`)),
    ...(weekdays ?? []).map(
      ({ day, nth }) => (nth ? `the ${ordinal(nth)} ` : '') + upperFirst(WEEKDAYS[day]),
    ),
  ].join(', ')
  const which = positions ? `the ${positions.map(ordinal).join(', ')} ` : ''
  const named = months?.map((month) => MONTH.format(Date.UTC(2026, month - 1))).join(', ')
  return which + days + (named ? ` in ${named}` : '')
}
