/** The values of a calendar file (iCalendar, RFC 5545), both ways. */
import { wallToUtc } from '../../../common/schedules/zones.ts'
import { MINUTE } from '../../../common/time.ts'

export const DAY_CODES = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']
export const MINUTES_A_DAY = 1440
/** How the names end under which other calendars know our schedules, and the to-dos beside our reminders. */
export const OWN_UID = '@brennic-ai'
export const TODO_UID = '-todo@brennic-ai'

export const icsDate = (ms: number) => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '')

/** On the clocks of a zone, whose date and time stand there as if they were UTC. */
export const icsLocal = (wall: Date) => icsDate(wall.getTime()).slice(0, -1)

/** A value without `Z` is a time on the clocks of the zone; a date alone is its midnight. */
export function parseIcsDate(value: string, zone: string): number | null {
  const match = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d))?(Z)?$/.exec(value.trim())
  if (!match) return null
  const [year, month, day, hour, minute, second] = match.slice(1, 7).map((digits) => Number(digits ?? 0))
  const isRealDate = icsDate(Date.UTC(year, month - 1, day)).startsWith(match[0].slice(0, 8))
  if (!isRealDate) return null
  return match[7]
    ? Date.UTC(year, month - 1, day, hour, minute, second)
    : wallToUtc(year, month, day, hour, minute, zone)
}

export const escapeText = (text: string) => text.replace(/[\\;,]/g, '\\$&').replace(/\r?\n/g, '\\n')

export const unescapeText = (text: string) =>
  text.replace(/\\([\\;,n])/gi, (_, sign: string) => (sign.toLowerCase() === 'n' ? '\n' : sign))

/** "-PT30M", in milliseconds. Some calendars leave out the T. */
export function parseDuration(value: string): number | undefined {
  const text = value.replace(/^([+-]?P(?:\d+[WD])*)(?=\d+[HMS])/i, '$1T')
  try {
    return Temporal.Duration.from(text).total({ unit: 'millisecond', relativeTo: '1970-01-01' })
  } catch {}
}

export const icsDuration = (ms: number): string =>
  Temporal.Duration.from({ minutes: Math.round(ms / MINUTE) })
    .round({ largestUnit: 'day' })
    .toString()
