/** The values of a calendar file (iCalendar, RFC 5545), both ways. */
import { dateIn, wallToUtc } from '../../common/schedules/zones.ts'
import { DAY } from '../../common/time.ts'

export const DAY_CODES = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']
export const MINUTES_A_DAY = 1440

export const icsDate = (ms: number) => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '')

/** Without `Z` it is a time on the clocks of the zone; a date alone is its midnight. */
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

/**
 * By how many days the date in UTC is ahead of the zone's: -1, 0 or 1. A rule names its days as its start is
 * written, so Monday evening in New York repeats on Tuesdays.
 */
export const daysAhead = (ms: number, zone: string) => Math.floor(ms / DAY) - dateIn(zone, ms).getTime() / DAY

export const shiftDays = (days: number[], by: number) => days.map((day) => (day + by + 7) % 7).sort()
