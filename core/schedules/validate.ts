import { AGENT_TOOL_CATEGORIES, HOST_ONLY_GROUPS } from '../../common/agents/agent.ts'
import { WEEKDAYS } from '../../common/dates.ts'
import { MODEL_REF } from '../../common/models/shapes.ts'
import { clamp } from '../../common/numbers.ts'
import { LINK_TOOL_NAMES } from '../../common/pc-tools.ts'
import {
  computeNextRun,
  DEFAULT_TIME,
  intervalMinutesOf,
  LAST_DAY,
  normalizeWeekdays,
  SHORTEST_INTERVAL,
} from '../../common/schedules/recurrence.ts'
import {
  KINDS,
  RECURRENCE_KINDS,
  type Recurrence,
  type RecurrenceKind,
  type ScheduleFields,
  type Series,
  TITLE_LENGTH,
} from '../../common/schedules/schedule.ts'
import { writtenTime } from '../../common/schedules/time-of-day.ts'
import { clockTime, dateIn, instantOf, instantOn, timezoneOf, tzParts } from '../../common/schedules/zones.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import { oneLine, splitAt, textOf } from '../../common/text.ts'
import { DAY, MINUTE } from '../../common/time.ts'

const PROMPT_LENGTH = 20_000
/** Nobody watches a scheduled agent, so in an organisation it gets no hands on anybody's PC. */
const LINKED_PC_TOOLS = [...LINK_TOOL_NAMES, 'list_pcs']

export const RECURRENCE_INPUT = {
  kind: is.plain,
  at: is.plain,
  intervalMinutes: is.plain,
  interval: is.plain,
  time: is.either(is.list(is.plain), is.plain),
  weekdays: is.either(is.list(is.plain), is.plain),
  monthDay: is.plain,
  endAt: is.plain,
}
const RECURRENCE = is.orNull(is.record(RECURRENCE_INPUT))

export const SCHEDULE_INPUT = {
  title: is.plain,
  kind: is.plain,
  prompt: is.plain,
  chatId: is.orNull(is.text),
  toolsOn: is.plain,
  model: is.orNull(is.either(MODEL_REF, is.text)),
  tools: is.orNull(is.list(is.anything)),
  allow: is.orNull(is.list(is.text)),
  recurrence: RECURRENCE,
  when: RECURRENCE,
  at: is.plain,
  timezone: is.plain,
  catchUp: is.plain,
  notify: is.plain,
  maxRuns: is.plain,
}

export type ScheduleInput = RecordOf<typeof SCHEDULE_INPUT>
export type RecurrenceInput = NonNullable<ScheduleInput['recurrence']>

/** The fields as they are stored, or a failure that says what is missing. */
export function validateSchedule(data: ScheduleInput, { tenant = false } = {}): ScheduleFields {
  const title = oneLine(String(data.title ?? '')).slice(0, TITLE_LENGTH)
  if (!title) throw new Error('Give the schedule a title.')
  const kind = oneOf(KINDS, data.kind || 'chat', 'kind')
  const prompt = String(data.prompt ?? '')
    .trim()
    .slice(0, PROMPT_LENGTH)
  if (!prompt && kind !== 'event') throw new Error('Give the schedule a prompt.')
  const timezone = timezoneOf(data.timezone)
  const recurrence = recurrenceOf(data, timezone)
  const named = data.tools?.filter((group) => typeof group === 'string') ?? []
  const tools = tenant && kind === 'agent' ? withoutPc(named, data.allow) : named
  const maxRuns = Number(data.maxRuns)
  return {
    title,
    kind,
    prompt,
    chatId: data.chatId || null,
    toolsOn: data.toolsOn !== false,
    model: data.model || null,
    tools: tools.length ? tools : null,
    allow: data.allow ?? null,
    recurrence,
    timezone,
    catchUp: data.catchUp === 'skip' ? 'skip' : 'run',
    notify: data.notify !== false,
    maxRuns: maxRuns && Number.isFinite(maxRuns) ? Math.max(1, Math.floor(maxRuns)) : null,
  }
}

function oneOf<Kind extends string>(kinds: readonly Kind[], given: unknown, name: string, advice = ''): Kind {
  const kind = kinds.find((kind) => kind === given)
  if (!kind) throw new Error(`${name} must be one of ${kinds.join(', ')}. ${advice}`.trim())
  return kind
}

const WRITTEN = /^\d{4}-\d\d-\d\d[T ]\d\d:\d\d(?::[\d.]+)?(Z|[+-]\d\d:\d\d)?$/

/** Some models give seconds, which would lie in the seventies as milliseconds. */
const SECONDS = { from: 1e9, to: 1e11 }

/** Milliseconds; or a date and time, as many models write it. Without an offset it stands on the zone's clocks. */
function momentOf(value: unknown, zone: string): number | null {
  const [text, offset] = WRITTEN.exec(String(value).replace(/(?<=^\S{10}[T ])(?=\d:)/, '0')) ?? []
  if (!text) {
    const at = instantOf(value)
    return at && at >= SECONDS.from && at < SECONDS.to ? at * 1000 : at
  }
  const at = instantOf(Date.parse(offset ? text : `${text}Z`))
  return at && !offset ? instantOn(new Date(at), text.slice(11, 16), zone) : at
}

const SECOND = 1000
const MAKE_SINGLE_ONES = 'Make one for each time, with the recurrence {kind: "once", at}.'
const IS_TOO_RARE = `No schedule runs less often than each month. ${MAKE_SINGLE_ONES}`
const IS_NO_MONTH_DAY = `A monthly schedule falls on a day of the month (recurrence.monthDay, without weekdays), not on its second Monday. ${MAKE_SINGLE_ONES}`
const NEEDS_MINUTES = 'Every two hours is {kind: "interval", intervalMinutes: 120}.'

const IS_DATE = /^\d{4}-\d\d-\d\d$/

/** A date and the time beside it are one moment. */
function givenRecurrence({ recurrence, when }: ScheduleInput): RecurrenceInput {
  const given = recurrence ?? when ?? {}
  const isDate = IS_DATE.test(textOf(given.at))
  return isDate && given.time ? { ...given, at: `${given.at}T${timeOf(given.time)}` } : given
}

function recurrenceOf(data: ScheduleInput, zone: string): Recurrence {
  const given = givenRecurrence(data)
  const advice = /hour|minute/i.test(String(given.kind)) ? NEEDS_MINUTES : IS_TOO_RARE
  const named = oneOf(RECURRENCE_KINDS, given.kind || 'once', 'recurrence', advice)
  const step = stepOf(named, given)
  const kind = step ? 'interval' : named
  const end = given.endAt ? { endAt: endOf(given.endAt, zone) } : {}
  if (kind === 'once') return { kind, at: onlyTime(given.at ?? data.at, zone), ...end }
  if (kind === 'interval') return { kind, ...stepsFrom(given, step, zone), ...end }
  const time = timeOf(given.time || timeIn(given.at, zone))
  return { kind, time, ...daysOf(kind, given, zone), ...end }
}

/** The last day is still one of them. */
const endOf = (given: unknown, zone: string) =>
  momentOf(IS_DATE.test(textOf(given)) ? `${given}T23:59` : given, zone)

function onlyTime(given: unknown, zone: string): number {
  const at = momentOf(given, zone)
  if (!at) throw new Error('A one-off schedule needs a time (recurrence.at), such as "2027-01-15T18:30".')
  return at
}

function stepsFrom(given: RecurrenceInput, step: number | undefined, zone: string) {
  const minutes = given.intervalMinutes ?? given.interval
  // "Two hours" would become the usual one.
  if (minutes && Number.isNaN(Number(minutes))) throw new Error(NEEDS_MINUTES)
  const intervalMinutes = step ?? intervalMinutesOf(minutes)
  const at = momentOf(given.at, zone) ?? firstOf(given, intervalMinutes, zone)
  return { intervalMinutes, ...(at && { at }) }
}

/** On which days it runs. Small models give the date of the first run alone. */
function daysOf(kind: RecurrenceKind, given: RecurrenceInput, zone: string) {
  if (kind === 'daily') return {}
  const first = momentIn(given.at, zone)
  const date = first ? dateIn(zone, first) : undefined
  if (kind === 'monthly') {
    if (namesWeekday(given)) throw new Error(IS_NO_MONTH_DAY)
    return { monthDay: monthDayOf(given.monthDay || date?.getUTCDate()) }
  }
  const weekdays = normalizeWeekdays(given.weekdays)
  if (kind === 'weekdays' || weekdays.length) return { weekdays }
  if (date) return { weekdays: [date.getUTCDay()] }
  throw new Error('Name the days of a weekly schedule (recurrence.weekdays), such as [1, 4]; 0 is Sunday.')
}

/** "Every day from 1 February" is a series, as in a calendar. Where no date is given, `known` holds. */
export function seriesOf(data: ScheduleInput, fields: ScheduleFields, known?: Series): Series | undefined {
  const { recurrence, timezone } = fields
  const first = momentIn(givenRecurrence(data).at, timezone)
  if (!first || recurrence.kind === 'once' || recurrence.kind === 'interval') return known
  const next = computeNextRun(fields)
  return next && next < first ? { start: first, every: 1, weekStart: 1 } : undefined
}

/** The minutes from one time to the next of what is "weekly" with an interval of 2, or of 20160 minutes. */
function stepOf(kind: RecurrenceKind, given: RecurrenceInput): number | undefined {
  const count = Number(given.interval ?? given.intervalMinutes)
  if (kind === 'monthly' && count > 1 && count <= 12) throw new Error(IS_TOO_RARE)
  const usual = (kind === 'daily' ? DAY : kind === 'weekly' ? 7 * DAY : Number.NaN) / MINUTE
  // Every 7 days is weekly, and 86,400 seconds are a day.
  const isUsual = [DAY, SECOND].some((unit) => count * unit === usual * MINUTE)
  const step = count < SHORTEST_INTERVAL ? count * usual : count
  return step > usual && step % usual === 0 && !isUsual ? step : undefined
}

/** "Every other Tuesday at 19:00", where the day and the time of day are given instead of a first time. */
function firstOf({ time, at, weekdays }: RecurrenceInput, intervalMinutes: number, zone: string) {
  const said = time || at
  const days = normalizeWeekdays(weekdays)
  if ((!said && !days.length) || (intervalMinutes * MINUTE) % DAY) return null
  if (days.length > 1 && (intervalMinutes * MINUTE) % (7 * DAY) === 0)
    throw new Error('An interval falls on one day of the week. Make a schedule for each of the days.')
  const kind = days.length ? 'weekly' : 'daily'
  return computeNextRun({ recurrence: { kind, time: timeOf(said), weekdays: days }, timezone: zone })
}

/** No month has a sixth Monday: the 15th is a date, whatever weekday stands beside it. */
const MOST_OF_A_WEEKDAY = 5

/** For "every first Monday" models give the weekday and a `monthDay` of 1, or write it all into one of them. */
function namesWeekday({ weekdays, monthDay }: RecurrenceInput): boolean {
  const days = splitAt(',', weekdays).length
  const isDate = Number.parseFloat(String(monthDay)) > MOST_OF_A_WEEKDAY || days === WEEKDAYS.length
  return (days > 0 && !isDate) || WEEKDAYS.some((day) => textOf(monthDay).toLowerCase().includes(day))
}

/** Models also count from the end, or write "last" and "15th". */
function monthDayOf(given: unknown): number {
  if (Number(given) === -1 || /^last\b/i.test(String(given))) return LAST_DAY
  return clamp(Number.parseFloat(String(given)) || 1, 1, LAST_DAY)
}

const momentIn = (at: unknown, zone: string) =>
  typeof at === 'number' || WRITTEN.test(textOf(at)) ? momentOf(at, zone) : null

/** Some models give the time of day as "at", alone or with the date of the first run. */
export function timeIn(at: unknown, zone: string): string {
  const moment = momentIn(at, zone)
  if (!moment) return textOf(at)
  const { hour, minute } = tzParts(moment, zone)
  return clockTime(hour, minute)
}

const SEVERAL_TIMES = /\d.*(?:[,;/&]| and | und ).*\d/

/** People and models also write "9:30 AM", "7.30pm" and "09:00:00". */
export function timeOf(given: unknown): string {
  const text = String(given || DEFAULT_TIME).trim()
  if (SEVERAL_TIMES.test(text))
    throw new Error(`A schedule runs at one time of day. Make one for each of these: ${text}.`)
  if (/^(?:[01]?\d|2[0-4]):[0-5]\d$/.test(text)) return text
  const time = writtenTime(`at ${text.toLowerCase().replace(/^(\d+)\.(?=\d)/, '$1:')}`)
  if (!time) throw new Error(`"${text}" is no time of day. Write it as 09:30.`)
  return time
}

/** No list would mean every group, and `allow` takes the place of the groups. */
function withoutPc(groups: string[], allow?: string[] | null): string[] {
  if (
    groups.some((group) => HOST_ONLY_GROUPS.includes(group)) ||
    allow?.some((name) => LINKED_PC_TOOLS.includes(name))
  ) {
    throw new Error(
      'Agent schedules in web mode cannot use PC or browser tools. Use a chat schedule so the work runs on your linked PC, or choose web tools.',
    )
  }
  return groups.length ? groups : AGENT_TOOL_CATEGORIES.filter((group) => !HOST_ONLY_GROUPS.includes(group))
}
