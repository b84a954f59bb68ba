/** Which time zone a calendar file means: each program has names of its own. */
import { nextRuns } from '../../../common/schedules/recurrence.ts'
import { isTimezone, offsetIn } from '../../../common/schedules/zones.ts'
import { MINUTE } from '../../../common/time.ts'
import { type Component, firstValue, partsNamed } from './parse.ts'
import { repetitionOf, ruleOf } from './rule.ts'
import { parseIcsDate, unescapeText } from './values.ts'
import { WINDOWS_ZONES } from './windows-zones.ts'

/** Gives the platform's name for one in the file; nothing when nobody can tell. */
export function zoneFinder(calendar: Component, ownZone: string): (name: string) => string | undefined {
  // Only there are the commas of "(UTC+01:00) Amsterdam, Berlin, Bern" escaped.
  const nameOf = (zone: Component) => unescapeText(firstValue(zone, 'TZID'))
  const described = new Map(partsNamed(calendar, 'VTIMEZONE').map((zone) => [nameOf(zone), zone]))
  const found = new Map<string, string | undefined>()
  const find = (name: string) => {
    const zone = described.get(name)
    return (
      knownZone(name) ??
      WINDOWS_ZONES[name.replace(/ Standard Time\b/, '')] ??
      (zone && (knownZone(firstValue(zone, 'X-LIC-LOCATION')) ?? zoneLike(zone, ownZone)))
    )
  }
  return (name) => {
    if (!found.has(name)) found.set(name, find(name))
    return found.get(name)
  }
}

/** Some files put a path before a zone's name: "/mozilla.org/20050126_1/America/New_York". */
function knownZone(name: string): string | undefined {
  const words = name.split('/')
  const ends = [words.length, 3, 2, 1].map((count) => words.slice(-count).join('/'))
  return ends.find((end) => end && isTimezone(end))
}

/** The zone whose clocks change this year as the file describes it; the person's own if that is one. */
function zoneLike(described: Component, ownZone: string): string | undefined {
  const now = Date.now()
  const year = Date.UTC(new Date(now).getUTCFullYear(), 0, 1)
  const changes = described.parts.flatMap((part) => {
    const at = parseIcsDate(firstValue(part, 'DTSTART'), 'UTC')
    const [from, to] = ['TZOFFSETFROM', 'TZOFFSETTO'].map((name) => offsetOf(firstValue(part, name)))
    if (at === null || from === undefined || to === undefined) return []
    const rule = ruleOf(firstValue(part, 'RRULE'))
    const until = parseIcsDate(rule.get('UNTIL') ?? '', 'UTC') ?? Infinity
    const repeats = until > now ? repetitionOf(rule, { at, zone: 'UTC', isUtc: false }) : undefined
    const [wall] = repeats ? nextRuns({ ...repeats, timezone: 'UTC' }, 1, Math.max(year, at) - 1) : []
    return { at, from, to, wall }
  })
  const yearly = changes.filter(({ wall }) => wall !== undefined)
  const last = changes.toSorted((a, b) => b.at - a.at)[0]
  if (!last) return
  const offsets = yearly.length
    ? yearly.flatMap(({ wall, from, to }) => [
        { at: wall - from - MINUTE, offset: from },
        { at: wall - from + MINUTE, offset: to },
      ])
    : [0, 6].map((month) => ({ at: Date.UTC(new Date(now).getUTCFullYear(), month, 1), offset: last.to }))
  const zones = [ownZone, ...Intl.supportedValuesOf('timeZone')]
  return zones.find((zone) => offsets.every(({ at, offset }) => offsetIn(zone, at) === offset))
}

/** "-0430", in milliseconds. */
function offsetOf(written: string): number | undefined {
  const [, sign, hours, minutes] = /^([+-])(\d\d)(\d\d)/.exec(written) ?? []
  if (!sign) return
  return (Number(hours) * 60 + Number(minutes)) * MINUTE * (sign === '-' ? -1 : 1)
}
