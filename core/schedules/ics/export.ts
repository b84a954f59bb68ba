import { addDays } from '../../../common/dates.ts'
import {
  computeNextRun,
  intervalMinutesOf,
  keepsHour,
  LAST_DAY,
  nextRuns,
  weekdaysOf,
} from '../../../common/schedules/recurrence.ts'
import type { MonthDays, Recurrence, ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { wholeDaysOf } from '../../../common/schedules/whole-days.ts'
import { dateIn, offsetIn } from '../../../common/schedules/zones.ts'
import { timezoneLines } from './timezone.ts'
import {
  DAY_CODES,
  escapeText,
  icsDate,
  icsDuration,
  icsLocal,
  MINUTES_A_DAY,
  OWN_UID,
  TODO_UID,
} from './values.ts'

const MONTHS_NAMED = 240
/** The days that February may lack; the 31st is the last day of every month. */
const CUT_SHORT = [29, 30]

/** The schedules as a calendar file: an event for each, and a to-do beside every reminder. */
export function toICS(schedules: ScheduleRecord[]): string {
  const stamp = `DTSTAMP:${icsDate(Date.now())}`
  const zones = Map.groupBy(schedules.filter(isZoned), ({ timezone }) => timezone)
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Brennic AI//Schedule//EN',
    ...Array.from(zones, ([zone, users]) => timezoneLines(zone, Math.min(...users.map(startOf)))).flat(),
    ...schedules.flatMap((schedule) => componentsOf(schedule, stamp)),
    'END:VCALENDAR',
  ]
  return `${lines.join('\r\n')}\r\n`
}

/** Only what repeats by days keeps its hour when the clocks change. */
const isZoned = ({ recurrence, timezone, event }: ScheduleRecord) =>
  (!/^(once|interval)$/.test(recurrence.kind) || keepsHour(recurrence)) &&
  timezone !== 'UTC' &&
  !event?.isAllDay

function componentsOf(schedule: ScheduleRecord, stamp: string): string[] {
  const { id, kind, title, prompt, event, status } = schedule
  const start = startOf(schedule)
  const summary = `SUMMARY:${escapeText(title)}`
  const description = `DESCRIPTION:${escapeText(prompt)}`
  const rule = rruleOf(schedule)
  const isPaused = status === 'paused'
  const isReminder = kind === 'reminder'
  const lines = [
    'BEGIN:VEVENT',
    `UID:${event?.uid ?? id + OWN_UID}`,
    stamp,
    `DTSTART${timeOf(schedule, start)}`,
    ...(event?.duration ? [`DTEND${endOf(schedule, start, event.duration)}`] : []),
    summary,
    ...(prompt ? [description] : []),
    ...(rule ? [`RRULE:${rule}`, ...exceptionsOf(schedule, start), ...februariesOf(schedule, start)] : []),
    ...(isPaused ? ['STATUS:TENTATIVE'] : []),
    ...(isPaused || !(isReminder || event?.alarm !== undefined)
      ? []
      : alarmLines(summary, event?.alarm ?? 0)),
    'END:VEVENT',
  ]
  if (!isReminder) return lines
  const todo = ['BEGIN:VTODO', `UID:${id}${TODO_UID}`, stamp, `DUE:${icsDate(start)}`]
  return [...lines, ...todo, summary, description, 'END:VTODO']
}

const alarmLines = (summary: string, before: number) => [
  'BEGIN:VALARM',
  'ACTION:DISPLAY',
  summary.replace('SUMMARY', 'DESCRIPTION'),
  `TRIGGER:${icsDuration(-before)}`,
  'END:VALARM',
]

/** What is over stands where it took place. */
function startOf(schedule: ScheduleRecord): number {
  const { startsAt, nextRunAt, recurrence, series, createdAt } = schedule
  const coming = startsAt ?? nextRunAt
  return coming ?? recurrence.at ?? computeNextRun(schedule, createdAt) ?? series?.start ?? createdAt
}

const wallOf = (at: number, zone: string) => icsLocal(new Date(at + offsetIn(zone, at)))

/** The end of a property, from its parameters on. */
function timeOf(schedule: ScheduleRecord, at: number): string {
  const { timezone, event } = schedule
  if (event?.isAllDay) return `;VALUE=DATE:${wallOf(at, timezone).slice(0, 8)}`
  return isZoned(schedule) ? `;TZID=${timezone}:${wallOf(at, timezone)}` : `:${icsDate(at)}`
}

function endOf(schedule: ScheduleRecord, at: number, duration: number): string {
  const { timezone, event } = schedule
  if (!event?.isAllDay) return timeOf(schedule, at + duration)
  // The day after the last one.
  return `;VALUE=DATE:${addDays(wholeDaysOf({ at, duration, timezone }).last, 1).replaceAll('-', '')}`
}

function exceptionsOf(schedule: ScheduleRecord, start: number): string[] {
  const time = wallOf(start, schedule.timezone).slice(8)
  const [parameters] = timeOf(schedule, start).split(/:(?=\d{8})/)
  const isDate = schedule.event?.isAllDay
  return (schedule.series?.without ?? []).map(
    (date) => `EXDATE${parameters}:${date.replaceAll('-', '')}${isDate ? '' : time}`,
  )
}

/** Empty for what does not repeat. */
function rruleOf({ recurrence, timezone, series, event }: ScheduleRecord): string {
  const rule = frequencyOf(recurrence, series?.days)
  if (!rule || recurrence.kind === 'interval') return withEnd(rule)
  const every =
    series && series.every > 1 ? `;INTERVAL=${series.every};WKST=${DAY_CODES[series.weekStart]}` : ''
  return withEnd(rule + every + (series?.days ? partsOf(series.days, recurrence) : ''))

  function withEnd(rule: string): string {
    const { endAt } = recurrence
    if (!rule || !endAt) return rule
    return `${rule};UNTIL=${event?.isAllDay ? wallOf(endAt, timezone).slice(0, 8) : icsDate(endAt)}`
  }
}

function frequencyOf(recurrence: Recurrence, days?: MonthDays): string {
  switch (recurrence.kind) {
    case 'daily':
      return 'FREQ=DAILY'
    case 'weekdays':
    case 'weekly': {
      const codes = weekdaysOf(recurrence).map((day) => DAY_CODES[day])
      return codes.length ? `FREQ=WEEKLY;BYDAY=${codes}` : ''
    }
    case 'monthly':
      return `FREQ=MONTHLY${days ? '' : `;BYMONTHDAY=${recurrence.monthDay === LAST_DAY ? -1 : recurrence.monthDay || 1}`}`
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

/** In a short month we run on its last day, other programs not at all. No rule for that is read everywhere. */
function februariesOf(schedule: ScheduleRecord, start: number): string[] {
  const { kind, monthDay = 1 } = schedule.recurrence
  if (kind !== 'monthly' || schedule.series?.days || !CUT_SHORT.includes(monthDay)) return []
  return nextRuns(schedule, MONTHS_NAMED, start).flatMap((at) => {
    const date = dateIn(schedule.timezone, at)
    return date.getUTCMonth() === 1 && date.getUTCDate() < monthDay ? `RDATE${timeOf(schedule, at)}` : []
  })
}

function partsOf({ months, monthDays, weekdays, positions }: MonthDays, { kind }: Recurrence): string {
  const codes = kind !== 'weekly' && weekdays?.map(({ day, nth = '' }) => `${nth}${DAY_CODES[day]}`)
  const parts = { BYMONTH: months, BYMONTHDAY: monthDays, BYDAY: codes, BYSETPOS: positions }
  return Object.entries(parts)
    .map(([name, list]) => (list ? `;${name}=${list}` : ''))
    .join('')
}
