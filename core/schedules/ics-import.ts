import {
  intervalMinutesOf,
  intervalMsOf,
  LAST_DAY,
  nextRuns,
  type Timing,
} from '../../common/schedules/recurrence.ts'
import { type Recurrence, type Series, TITLE_LENGTH } from '../../common/schedules/schedule.ts'
import { clockTime, dateIn, isTimezone, tzParts } from '../../common/schedules/zones.ts'
import { MINUTE } from '../../common/time.ts'
import { DAY_CODES, daysAhead, MINUTES_A_DAY, parseIcsDate, shiftDays, unescapeText } from './ics.ts'

/** A rule that repeats more often than this is taken to have no end. */
const MOST_COUNTED = 1000
const MONDAY = 1

export interface ImportedEvent {
  title: string
  kind: 'event'
  prompt: string
  recurrence: Recurrence
  timezone: string
  /** Its first time. */
  start: number
  series?: Series
}

/** The first property of each name. */
type Component = Map<string, { parameters: string; value: string }>

interface Start {
  at: number
  /** On whose clocks it repeats. */
  zone: string
  isUtc: boolean
}

/** The events and to-dos of a calendar file that have a start. */
export function importICS(text: string, { timezone }: { timezone: string }): ImportedEvent[] {
  return componentsOf(text)
    .flatMap((component) => eventsOf(component, timezone))
    .toArray()
}

/** An interval is counted from the event's start, and so keeps its hour. */
export const timingOf = ({ recurrence, timezone, start, series }: ImportedEvent): Timing => ({
  recurrence,
  timezone,
  series,
  createdAt: start - intervalMsOf({ recurrence }),
})

const PROPERTY = /^([\w-]+)((?:;(?:"[^"]*"|[^":]){0,1000})?):(.*)$/s

function* componentsOf(text: string): Generator<Component> {
  const unfolded = text.replace(/\r?\n[ \t]/g, '')
  for (const [, body] of unfolded.matchAll(
    /^BEGIN:(?:VEVENT|VTODO)\b(.*?)(?=^(?:BEGIN|END):(?:VEVENT|VTODO)\b|(?!.))/gims,
  )) {
    const component: Component = new Map()
    // An alarm inside it has a summary and a description of its own.
    let depth = 0
    for (const line of body.split('\n')) {
      const [, written = '', parameters, value] = PROPERTY.exec(line) ?? []
      const name = written.toUpperCase()
      if (name === 'BEGIN') depth++
      else if (name === 'END') depth--
      else if (name && !depth && !component.has(name))
        component.set(name, { parameters, value: value.trim() })
    }
    yield component
  }
}

function eventsOf(component: Component, ownZone: string): ImportedEvent[] {
  const start = startOf(component, ownZone)
  if (!start) return []
  const text = (name: string) => unescapeText(component.get(name)?.value ?? '')
  const rule = new URLSearchParams(component.get('RRULE')?.value.toUpperCase().replaceAll(';', '&'))
  const repeating = repetitionOf(rule, start)
  const event: ImportedEvent = {
    title: (text('SUMMARY').trim() || 'Imported event').slice(0, TITLE_LENGTH),
    kind: 'event',
    prompt: text('DESCRIPTION'),
    recurrence: repeating ?? { kind: 'once', at: start.at },
    // A single time is shown on the person's own clocks.
    timezone: repeating ? start.zone : ownZone,
    start: start.at,
    ...(repeating?.time && { series: seriesOf(rule, start) }),
  }
  const endAt = repeating && endOf(rule, event)
  if (endAt) repeating.endAt = endAt
  return [event]
}

function startOf(component: Component, ownZone: string): Start | undefined {
  const property = [component.get('DTSTART'), component.get('DUE')].find((one) => one?.value)
  if (!property) return
  const named = /;TZID="?([^";]+)/i.exec(property.parameters)?.[1]
  const isUtc = property.value.endsWith('Z')
  const zone = !isUtc && named && isTimezone(named) ? named : ownZone
  const at = parseIcsDate(property.value, zone)
  return at ? { at, zone, isUtc } : undefined
}

/** A rule names its days as its start is written: in UTC they may be others than on the person's clocks. */
const ownDays = (days: number[], { at, zone, isUtc }: Start) =>
  shiftDays(days, isUtc ? -daysAhead(at, zone) : 0)

function seriesOf(rule: URLSearchParams, start: Start): Series {
  const every = Number(rule.get('INTERVAL'))
  const named = DAY_CODES.indexOf(rule.get('WKST') ?? '')
  const [weekStart] = ownDays([named < 0 ? MONDAY : named], start)
  return { start: start.at, every: Number.isInteger(every) && every > 1 ? every : 1, weekStart }
}

function repetitionOf(rule: URLSearchParams, start: Start): Recurrence | undefined {
  const { at, zone, isUtc } = start
  const { day, hour, minute } = tzParts(at, zone)
  const time = clockTime(hour, minute)
  const interval = Number(rule.get('INTERVAL'))
  switch (rule.get('FREQ')) {
    case 'DAILY':
      // Many programs spell out the interval of 1; only in UTC does that mean 24 hours.
      if (!interval || (interval === 1 && !isUtc)) return { kind: 'daily', time }
      return { kind: 'interval', intervalMinutes: intervalMinutesOf(interval * MINUTES_A_DAY) }
    case 'WEEKLY': {
      const codes = rule.get('BYDAY')?.split(',')
      if (!codes) return { kind: 'weekly', time, weekdays: [dateIn(zone, at).getUTCDay()] }
      const days = codes.map((code) => DAY_CODES.indexOf(code)).filter((day) => day >= 0)
      return { kind: 'weekly', time, weekdays: ownDays(days, start) }
    }
    case 'MONTHLY':
      return { kind: 'monthly', time, monthDay: isLastDay(rule, start) ? LAST_DAY : day }
    case 'MINUTELY':
      return { kind: 'interval', intervalMinutes: intervalMinutesOf(interval) }
  }
}

function isLastDay(rule: URLSearchParams, { at, zone, isUtc }: Start): boolean {
  const ahead = isUtc ? daysAhead(at, zone) : 0
  return Number(rule.get('BYMONTHDAY')) === (ahead - 1 || 1)
}

function endOf(rule: URLSearchParams, event: ImportedEvent): number | null | undefined {
  const until = rule.get('UNTIL')
  if (until) return parseIcsDate(until.includes('T') ? until : `${until}T235900`, event.timezone)
  const count = Number(rule.get('COUNT'))
  if (count >= 1 && count <= MOST_COUNTED)
    return nextRuns(timingOf(event), count, event.start - MINUTE).at(-1)
}
