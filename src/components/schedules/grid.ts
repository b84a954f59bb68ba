/** Which dates the calendar shows. They are local dates, as `YYYY-MM-DD`. */
import { addDays, localDate, monthOf } from '../../../common/dates.ts'
import type { CalendarOccurrence, ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { wholeDaysOf } from '../../../common/schedules/whole-days.ts'
import { HOUR } from '../../../common/time.ts'

export type CalendarView = 'week' | 'month'

/** How many dates a view shows. */
const DATES = { week: 7, month: 42 }

const SMALL_HOURS = 6 * HOUR

const noonOf = (date: string) => new Date(`${date}T12:00`)

/** The dates that a view shows: whole weeks, from a Monday. */
export function datesShown(view: CalendarView, shown: string): string[] {
  const first = view === 'week' ? shown : `${monthOf(shown)}-01`
  const sinceMonday = (noonOf(first).getDay() + 6) % 7
  return Array.from({ length: DATES[view] }, (_, index) => addDays(first, index - sinceMonday))
}

/** A date in the week or month before or after. */
export function turned(view: CalendarView, shown: string, isNext: boolean): string {
  if (view === 'week') return addDays(shown, isNext ? 7 : -7)
  return addDays(`${monthOf(shown)}-01`, isNext ? 31 : -1)
}

const WEEKDAY = new Intl.DateTimeFormat('en-US', { weekday: 'short' })
const MONTH = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric' })
const DATE = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium' })

export const weekdayOf = (date: string) => WEEKDAY.format(noonOf(date))

/** "December 2026", or "Dec 21 – 27, 2026". */
export function headingOf(view: CalendarView, shown: string): string {
  if (view === 'month') return MONTH.format(noonOf(shown))
  const dates = datesShown(view, shown)
  return DATE.formatRange(noonOf(dates[0]), noonOf(dates.at(-1)!))
}

/** The events of each date from `first` to `last`. What lasts for several days stands on each. */
export function byDateOf(events: CalendarOccurrence[], first: string, last: string) {
  const dates = new Map<string, CalendarOccurrence[]>()
  for (const event of events) {
    const { first: begins, last: ends } = event.isAllDay ? wholeDaysOf(event) : datesOf(event)
    for (let date = begins < first ? first : begins; date <= ends && date <= last; date = addDays(date, 1)) {
      const known = dates.get(date)
      if (known) known.push(event)
      else dates.set(date, [event])
    }
  }
  return dates
}

/** What ends in the small hours belongs to the evening before. */
const datesOf = ({ at, duration = 0 }: CalendarOccurrence) => ({
  first: localDate(at),
  last: localDate(Math.max(at, at + duration - SMALL_HOURS)),
})

/** A schedule that repeats has no runs from before it was made; an imported event has. */
export function withoutPast(events: CalendarOccurrence[], schedules: ScheduleRecord[]): CalendarOccurrence[] {
  const madeAt = new Map(
    schedules
      .filter(({ recurrence, event }) => recurrence.kind !== 'once' && !event)
      .map(({ id, createdAt }) => [id, createdAt]),
  )
  return events.filter(({ scheduleId, at }) => at >= (madeAt.get(scheduleId) ?? 0))
}
