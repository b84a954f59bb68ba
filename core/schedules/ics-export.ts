import { computeNextRun, intervalMinutesOf, LAST_DAY, weekdaysOf } from '../../common/schedules/recurrence.ts'
import type { Recurrence, ScheduleRecord } from '../../common/schedules/schedule.ts'
import { DAY_CODES, daysAhead, escapeText, icsDate, MINUTES_A_DAY, shiftDays } from './ics.ts'

/** The schedules as a calendar file: an event for each, and a to-do beside every reminder. */
export function toICS(schedules: ScheduleRecord[]): string {
  const stamp = `DTSTAMP:${icsDate(Date.now())}`
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Brennic AI//Schedule//EN',
    ...schedules.flatMap((schedule) => componentsOf(schedule, stamp)),
    'END:VCALENDAR',
  ]
  return `${lines.join('\r\n')}\r\n`
}

function componentsOf(schedule: ScheduleRecord, stamp: string): string[] {
  const { id, kind, title, prompt } = schedule
  const start = icsDate(startOf(schedule))
  const summary = `SUMMARY:${escapeText(title)}`
  const description = `DESCRIPTION:${escapeText(prompt)}`
  const rule = rruleOf(schedule)
  const event = [
    'BEGIN:VEVENT',
    `UID:${id}@brennic-ai`,
    stamp,
    `DTSTART:${start}`,
    summary,
    ...(prompt ? [description] : []),
    ...(rule ? [`RRULE:${rule}`] : []),
    'END:VEVENT',
  ]
  if (kind !== 'reminder') return event
  return [
    ...event,
    'BEGIN:VTODO',
    `UID:${id}-todo@brennic-ai`,
    stamp,
    `DUE:${start}`,
    summary,
    description,
    'END:VTODO',
  ]
}

/** What is over stands where it took place. */
function startOf(schedule: ScheduleRecord): number {
  const { nextRunAt, recurrence, series, createdAt } = schedule
  return nextRunAt ?? recurrence.at ?? computeNextRun(schedule, createdAt) ?? series?.start ?? createdAt
}

/** Empty for what does not repeat. */
function rruleOf(schedule: ScheduleRecord): string {
  const { recurrence, timezone, series } = schedule
  const shift = daysAhead(startOf(schedule), timezone)
  let rule = frequencyOf(recurrence, shift)
  if (rule && series && series.every > 1)
    rule += `;INTERVAL=${series.every};WKST=${DAY_CODES[shiftDays([series.weekStart], shift)[0]]}`
  return rule && recurrence.endAt ? `${rule};UNTIL=${icsDate(recurrence.endAt)}` : rule
}

function frequencyOf(recurrence: Recurrence, shift: number): string {
  switch (recurrence.kind) {
    case 'daily':
      return 'FREQ=DAILY'
    case 'weekdays':
    case 'weekly': {
      const codes = shiftDays(weekdaysOf(recurrence), shift).map((day) => DAY_CODES[day])
      return codes.length ? `FREQ=WEEKLY;BYDAY=${codes.join(',')}` : ''
    }
    case 'monthly': {
      const monthDay = recurrence.monthDay || 1
      // The last day of every month is counted from the month's end.
      const day = (monthDay === LAST_DAY ? -1 : monthDay) + shift
      // There is no day 0: after the last comes the first, and before the first the last.
      return `FREQ=MONTHLY;BYMONTHDAY=${day || shift}`
    }
    case 'interval': {
      const minutes = intervalMinutesOf(recurrence.intervalMinutes)
      return minutes % MINUTES_A_DAY
        ? `FREQ=MINUTELY;INTERVAL=${minutes}`
        : `FREQ=DAILY;INTERVAL=${minutes / MINUTES_A_DAY}`
    }
    default:
      return ''
  }
}
