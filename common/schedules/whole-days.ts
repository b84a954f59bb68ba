import { DAY } from '../time.ts'
import type { CalendarOccurrence } from './schedule.ts'
import { isoDate } from './series.ts'
import { dateIn } from './zones.ts'

/**
 * The first and the last date (`YYYY-MM-DD`) of an event that lasts whole days. They are the same wherever one is, and
 * whatever the clocks do in between.
 */
export function wholeDaysOf({
  at,
  duration = DAY,
  timezone,
}: Pick<CalendarOccurrence, 'at' | 'duration' | 'timezone'>): { first: string; last: string } {
  const first = dateIn(timezone, at)
  const days = Math.max(1, Math.round(duration / DAY))
  return { first: isoDate(first), last: isoDate(new Date(first.getTime() + (days - 1) * DAY)) }
}
