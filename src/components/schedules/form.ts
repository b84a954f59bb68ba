/** Between a schedule and the editor's fields. */
import { localDate, WEEKDAYS } from '../../../common/dates.ts'
import {
  intervalMinutesOf,
  MONDAY_TO_FRIDAY,
  normalizeWeekdays,
  weekdaysOf,
} from '../../../common/schedules/recurrence.ts'
import {
  comingRun,
  type Recurrence,
  type RecurrenceKind,
  type ScheduleFields,
  type ScheduleKind,
  type ScheduleRecord,
} from '../../../common/schedules/schedule.ts'
import { daysBetween, daysInWords, everyFewDays } from '../../../common/schedules/series-words.ts'
import { clockTime, dateIn, defaultTimezone, isTimezone, tzParts } from '../../../common/schedules/zones.ts'
import { upperFirst } from '../../../common/text.ts'
import { DAY, MINUTE } from '../../../common/time.ts'
import { formatScheduleTime } from './times.ts'

/** "Every other Friday" is stored as an interval of 20,160 minutes, which nobody would recognise. */
export type When = RecurrenceKind | 'days'

/** The texts as they are typed. */
export interface ScheduleForm {
  title: string
  prompt: string
  kind: ScheduleKind
  when: When
  dateTime: string
  time: string
  days: string
  monthDay: string
  minutes: string
  stepDays: string
  timezone: string
  chatId: string
  toolsOn: boolean
  notify: boolean
}

const WORKDAYS = MONDAY_TO_FRIDAY.join()

export function formOf(schedule?: ScheduleRecord): ScheduleForm {
  const recurrence = schedule?.recurrence ?? { kind: 'once' }
  const timezone = schedule?.timezone ?? defaultTimezone()
  const step = daysBetween(recurrence)
  // "Every other Friday" may become "every Friday", and the other way round: the day stays.
  const at = recurrence.kind === 'once' ? recurrence.at : schedule && comingRun(schedule)
  const shown = step && at ? { ...recurrence, ...weekdayAndTime(at, timezone) } : recurrence
  const { kind, time = '09:00', monthDay = 1, intervalMinutes = 60 } = shown
  const days = weekdaysOf(shown).join() || WORKDAYS
  return {
    title: schedule?.title ?? '',
    prompt: schedule?.prompt ?? '',
    kind: schedule?.kind ?? 'reminder',
    // "Weekdays" is always Monday to Friday here; other days would be lost by saving.
    when: step ? 'days' : kind === 'weekdays' && days !== WORKDAYS ? 'weekly' : kind,
    dateTime: at ? `${localDate(at)}T${clockTime(new Date(at).getHours(), new Date(at).getMinutes())}` : '',
    // The field shows nothing for "7:05".
    time: time.padStart(5, '0'),
    days,
    monthDay: String(monthDay),
    minutes: String(intervalMinutes),
    stepDays: String(step || 14),
    timezone,
    chatId: schedule?.chatId ?? '',
    toolsOn: schedule?.toolsOn !== false,
    notify: schedule?.notify !== false,
  }
}

function weekdayAndTime(at: number, zone: string) {
  const { hour, minute } = tzParts(at, zone)
  return { weekdays: [dateIn(zone, at).getUTCDay()], time: clockTime(hour, minute) }
}

/** Undefined while a one-off lacks its date, or a weekly schedule its days. */
function recurrenceOf({
  when: kind,
  dateTime,
  time,
  days,
  monthDay,
  minutes,
  stepDays,
}: ScheduleForm): Recurrence | undefined {
  switch (kind) {
    case 'once': {
      const at = new Date(dateTime).getTime()
      return at ? { kind, at } : undefined
    }
    case 'interval':
      return { kind, intervalMinutes: intervalMinutesOf(minutes) }
    case 'days': {
      const at = new Date(dateTime).getTime()
      const step = Math.max(1, Math.floor(Number(stepDays)) || 1)
      return at ? { kind: 'interval', intervalMinutes: (step * DAY) / MINUTE, at } : undefined
    }
    case 'monthly':
      return { kind, time, monthDay: Number(monthDay) || 1 }
    case 'weekly': {
      const weekdays = normalizeWeekdays(days)
      return weekdays.length ? { kind, time, weekdays } : undefined
    }
    case 'weekdays':
      return { kind, time, weekdays: MONDAY_TO_FRIDAY }
    case 'daily':
      return { kind, time }
  }
}

const PREVIEWS: Record<RecurrenceKind, (recurrence: Recurrence, zone: string) => string> = {
  once: ({ at }, zone) => `Once: ${formatScheduleTime(at, zone)}`,
  interval: everySoOften,
  monthly: ({ monthDay, time }) => `Monthly on day ${monthDay} at ${time}`,
  weekly: ({ weekdays, time }) => `Weekly on ${weekdays!.join(', ')} at ${time}`,
  weekdays: ({ time }) => `Weekdays at ${time}`,
  daily: ({ time }) => `Daily at ${time}`,
}

/** "Every 2 weeks on Friday, from Dec 25, 7:00 PM" */
function everySoOften(recurrence: Recurrence, zone: string): string {
  const { intervalMinutes, at } = recurrence
  if (!at) return `Every ${intervalMinutes} minutes`
  const days = daysBetween(recurrence)
  const { weekdays } = weekdayAndTime(at, isTimezone(zone) ? zone : defaultTimezone())
  const day = days % 7 ? '' : ` on ${upperFirst(WEEKDAYS[weekdays[0]])}`
  return `${upperFirst(everyFewDays(days))}${day}, from ${formatScheduleTime(at, zone)}`
}

export function previewOf(form: ScheduleForm, schedule?: ScheduleRecord): string {
  const recurrence = recurrenceOf(form)
  if (!recurrence) return ''
  const preview = PREVIEWS[recurrence.kind](recurrence, form.timezone.trim())
  const { kind, monthDay } = schedule?.recurrence ?? {}
  const isAsBefore = kind === recurrence.kind && monthDay === recurrence.monthDay && !recurrence.at
  return isAsBefore ? withSeries(preview, schedule!) : preview
}

const STEPS: Partial<Record<RecurrenceKind, string>> = { daily: 'days', monthly: 'months' }

/** What holds for an imported event, though no field shows it. */
function withSeries(preview: string, { series, recurrence, timezone }: ScheduleRecord): string {
  if (!series) return preview
  const { days, every, start } = series
  const named = days ? preview.replace(/^Monthly on day \d+/, `Monthly on ${daysInWords(days)}`) : preview
  const steps = every > 1 ? `, every ${every} ${STEPS[recurrence.kind] ?? 'weeks'}` : ''
  return named + steps + (start > Date.now() ? `, from ${formatScheduleTime(start, timezone)}` : '')
}

/** What is sent. An empty zone means that of the PC with this page, which need not be the host's. */
export function fieldsOf(form: ScheduleForm): Partial<ScheduleFields> {
  const recurrence = recurrenceOf(form)
  const { kind, when, toolsOn, notify } = form
  if (!recurrence)
    throw new Error(when === 'weekly' ? 'Name the days, such as 1,3 or Mon,Wed.' : 'Pick a date and time.')
  return {
    title: form.title.trim(),
    prompt: form.prompt.trim(),
    kind,
    recurrence,
    timezone: form.timezone.trim() || defaultTimezone(),
    chatId: form.chatId.trim() || null,
    toolsOn,
    notify,
  }
}
