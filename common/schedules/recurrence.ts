/** When a schedule runs. */

import { WEEKDAYS } from '../dates.ts'
import { splitAt } from '../text.ts'
import { DAY, MINUTE } from '../time.ts'
import type { CalendarOccurrence, Recurrence, ScheduleRecord } from './schedule.ts'
import { datesOf, lengthOfMonth } from './series.ts'
import { clockTime, dateIn, defaultTimezone, instantOn, isInstant, tzParts } from './zones.ts'

export const DEFAULT_TIME = '08:00'
export const MONDAY_TO_FRIDAY = [1, 2, 3, 4, 5]
export const SHORTEST_INTERVAL = 15
/** The `monthDay` for the last day of each month: shorter months run on theirs. */
export const LAST_DAY = 31
const DEFAULT_INTERVAL = 60
const DATES_SEARCHED = 500
/** How many dates are searched for the next of a series: some birthdays come every eight years. */
const DATES_SEARCHED_IN_SERIES = 8 * 366

/** What of a record decides its times. */
type Timing = Pick<ScheduleRecord, 'recurrence'> &
  Partial<Pick<ScheduleRecord, 'timezone' | 'lastRunAt' | 'nextRunAt' | 'createdAt' | 'series'>>

/** The number of a weekday, for which people and models also write the name, or how it begins. */
function weekdayNumber(written: unknown): number {
  const name = String(written).trim().toLowerCase()
  const day = name.length > 1 ? WEEKDAYS.findIndex((weekday) => weekday.startsWith(name)) : -1
  return day < 0 ? Math.floor(Number(name || NaN)) : day
}

/** Distinct days from 0 to 6, in order; 7 is Sunday too. They may also stand in a text, as "Mon, Thu". */
export function normalizeWeekdays(value: unknown): number[] {
  // Asked for each date of each event
  const given = Array.isArray(value) ? value : splitAt(',', value)
  const days = given.map(weekdayNumber).map((day) => (day === 7 ? 0 : day))
  return [...new Set(days.filter((day) => day >= 0 && day <= 6))].sort()
}

/** The days on which a `weekdays` or `weekly` schedule runs. */
export function weekdaysOf({ kind, weekdays }: Recurrence): number[] {
  const days = normalizeWeekdays(weekdays)
  return kind === 'weekdays' && !days.length ? MONDAY_TO_FRIDAY : days
}

/** Whole minutes that an interval may have. */
export function intervalMinutesOf(value: unknown): number {
  const minutes = Number(value)
  return minutes && Number.isFinite(minutes)
    ? Math.max(SHORTEST_INTERVAL, Math.floor(minutes))
    : DEFAULT_INTERVAL
}

/** About how far a schedule's runs lie apart. */
export function intervalMsOf({ recurrence: { kind, intervalMinutes } }: Timing): number {
  if (kind === 'interval') return intervalMinutesOf(intervalMinutes) * MINUTE
  return kind === 'daily' || kind === 'once' ? DAY : 7 * DAY
}

/** The first run after `fromMs`; null when there is none. */
export function computeNextRun(schedule: Timing, fromMs = Date.now()): number | null {
  const at = isInstant(fromMs) ? candidate(schedule, fromMs) : null
  const end = schedule.recurrence.endAt || Infinity
  return at != null && isInstant(at) && at > fromMs && at <= end ? at : null
}

/** Every run after `fromMs`, as if each took place on time. */
export function* runsAfter(schedule: Timing, fromMs: number): Generator<number> {
  let at = computeNextRun(schedule, fromMs)
  while (at !== null) {
    yield at
    at = computeNextRun({ ...schedule, lastRunAt: at, nextRunAt: null }, at)
  }
}

export const nextRuns = (schedule: Timing, count = 3, fromMs = Date.now()): number[] =>
  runsAfter(schedule, fromMs).take(count).toArray()

function candidate(schedule: Timing, fromMs: number): number | null | undefined {
  const { kind, at } = schedule.recurrence
  if (kind === 'once') return at ?? schedule.nextRunAt
  return kind === 'interval' ? nextStep(schedule, fromMs) : nextDate(schedule, fromMs)
}

function nextStep(schedule: Timing, fromMs: number): number {
  const { lastRunAt, nextRunAt, createdAt, series, recurrence } = schedule
  const step = intervalMsOf(schedule)
  if (series) return series.start + step * Math.max(0, Math.floor((fromMs - series.start) / step) + 1)
  if (recurrence.at) return stepFrom(recurrence.at, step, schedule, fromMs)
  if (!lastRunAt && nextRunAt && nextRunAt > fromMs) return nextRunAt
  const start = lastRunAt || createdAt || fromMs
  return start + step * Math.max(1, Math.floor((fromMs - start) / step) + 1)
}

/** "Every other Tuesday at 19:00": whole days keep their hour when the clocks change. */
export const keepsHour = ({ kind, at, intervalMinutes }: Recurrence): boolean =>
  kind === 'interval' && !!at && (intervalMinutesOf(intervalMinutes) * MINUTE) % DAY === 0

function stepFrom(first: number, step: number, { recurrence, timezone }: Timing, fromMs: number): number {
  const zone = timezone || defaultTimezone()
  const { hour, minute } = tzParts(first, zone)
  const date = dateIn(zone, first)
  const run = (count: number) =>
    keepsHour(recurrence)
      ? instantOn(date, clockTime(hour, minute), zone, (count * step) / DAY)
      : first + count * step
  let count = Math.max(0, Math.floor((fromMs - first) / step))
  while (run(count) <= fromMs) count++
  return run(count)
}

function nextDate({ recurrence, timezone, series }: Timing, fromMs: number): number | null {
  const zone = timezone || defaultTimezone()
  const first = dateIn(zone, Math.max(fromMs, series?.start ?? fromMs)).getTime()
  const searched = series ? DATES_SEARCHED_IN_SERIES : DATES_SEARCHED
  if (!isInstant(first + 2 * searched * DAY)) return null
  const isInSeries = series && datesOf(series, recurrence.kind, zone)
  for (let offset = 0; offset < searched; offset++) {
    const date = new Date(first + offset * DAY)
    const isNamed = (recurrence.kind === 'monthly' && series?.days) || runsOn(date, recurrence)
    if (!isNamed || (isInSeries && !isInSeries(date))) continue
    const at = instantOn(date, recurrence.time ?? DEFAULT_TIME, zone)
    if (at > fromMs) return at
  }
  return null
}

function runsOn(date: Date, recurrence: Recurrence): boolean {
  if (recurrence.kind === 'daily') return true
  if (recurrence.kind !== 'monthly') return weekdaysOf(recurrence).includes(date.getUTCDay())
  return date.getUTCDate() === Math.min(recurrence.monthDay || 1, lengthOfMonth(date))
}

export const nearestMinute = (at: number) => Math.round(at / MINUTE) * MINUTE

/** The minutes in which several runs fall, each with its runs. */
export function overlaps(events: CalendarOccurrence[]): { at: number; events: CalendarOccurrence[] }[] {
  const minutes = Map.groupBy(events, ({ at }) => nearestMinute(at))
  return Array.from(minutes, ([at, events]) => ({ at, events })).filter(({ events }) => events.length > 1)
}
