/** Says on which days a schedule repeats, where the kind of its recurrence alone does not tell. */
import { WEEKDAYS } from '../dates.ts'
import { upperFirst } from '../text.ts'
import { DAY, MINUTE } from '../time.ts'
import { LAST_DAY, weekdaysOf } from './recurrence.ts'
import type { MonthDays, Recurrence, ScheduleRecord } from './schedule.ts'
import { isoDate } from './series.ts'
import { clockTime, dateIn, tzParts } from './zones.ts'

const ORDINALS: Record<number, string> = {
  1: 'first',
  2: 'second',
  3: 'third',
  4: 'fourth',
  5: 'fifth',
  [-1]: 'last',
  [-2]: 'second to last',
}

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

const nameOf = (weekday: number) => upperFirst(WEEKDAYS[weekday])
/** The first date that is put into words takes 7 MB: no start waits for it. */
const monthName = (month: number) =>
  new Date(Date.UTC(2026, month - 1)).toLocaleDateString('en-US', { month: 'long', timeZone: 'UTC' })

/** "every Tuesday, Thursday at 18:00, until 2027-06-30"; empty for what happens once. */
export function rhythmOf(schedule: ScheduleRecord): string {
  const { recurrence, series, timezone, event } = schedule
  const { kind, at, time = at && timeAt(at, timezone), endAt } = recurrence
  if (kind === 'once') return ''
  const hasTime = !!time && !event?.isAllDay && (kind !== 'interval' || daysBetween(recurrence) > 0)
  const dateOf = (instant: number) => isoDate(dateIn(timezone, instant))
  return [
    daysOf(schedule) + (hasTime ? ` at ${time}` : ''),
    series && series.start > Date.now() && `from ${dateOf(series.start)}`,
    endAt && `until ${dateOf(endAt)}`,
  ]
    .filter(Boolean)
    .join(', ')
}

function timeAt(at: number, zone: string): string {
  const { hour, minute } = tzParts(at, zone)
  return clockTime(hour, minute)
}

function daysOf(schedule: ScheduleRecord): string {
  const { recurrence, series, timezone } = schedule
  const { kind, at, intervalMinutes, monthDay } = recurrence
  const { every = 1, days } = series ?? {}
  if (kind === 'daily') return everyFewDays(every)
  if (kind === 'interval') {
    const step = daysBetween(recurrence)
    if (!step) return `every ${intervalMinutes} minutes`
    return (
      everyFewDays(step) + (at && step % 7 === 0 ? ` on ${nameOf(dateIn(timezone, at).getUTCDay())}` : '')
    )
  }
  if (kind === 'monthly') {
    const isOdd = every > 1 && !isYearly(schedule)
    const day = monthDay === LAST_DAY ? 'the last day' : `day ${monthDay}`
    return `${isOdd ? `every ${every} months` : repeats(schedule)} on ${days ? daysInWords(days) : day}`
  }
  const names = weekdaysOf(recurrence).map(nameOf).join(', ')
  return every > 1 ? `every ${every} weeks on ${names}` : `every ${names}`
}

/** "the second Tuesday", "day 1, day 15 in May". */
export function daysInWords({ months, monthDays, weekdays, positions }: MonthDays): string {
  const days = [
    ...(monthDays ?? []).map((day) => (day > 0 ? `day ${day}` : `the ${ordinal(day)} day`)),
    ...(weekdays ?? []).map(({ day, nth }) => (nth ? `the ${ordinal(nth)} ` : '') + nameOf(day)),
  ].join(', ')
  const which = positions ? `the ${positions.map(ordinal).join(', ')} ` : ''
  const named = months?.map(monthName).join(', ')
  return which + days + (named ? ` in ${named}` : '')
}
