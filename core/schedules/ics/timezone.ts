/** Describes a time zone to programs that know no names of zones: when its clocks change, and to what. */
import { lengthOfMonth } from '../../../common/schedules/series.ts'
import { clockTime, offsetIn } from '../../../common/schedules/zones.ts'
import { MINUTE } from '../../../common/time.ts'
import { DAY_CODES, icsLocal } from './values.ts'

const YEARS = 10

interface Change {
  /** What the clocks showed when it came, as if that were UTC. */
  wall: Date
  from: number
  to: number
}

/** From the year before `first` on. */
export function timezoneLines(zone: string, first: number): string[] {
  const year = new Date(first).getUTCFullYear() - 1
  const start = Date.UTC(year, 0, 1)
  const changes = changesOf(zone, start, Date.UTC(year + YEARS, 0, 1))
  const offset = offsetIn(zone, start)
  const steady = [{ wall: new Date(start), from: offset, to: offset }]
  const kinds = [steady, ...Map.groupBy(changes, ({ from, to }) => `${from} ${to}`).values()]
  return ['BEGIN:VTIMEZONE', `TZID:${zone}`, ...kinds.flatMap(partOf), 'END:VTIMEZONE']
}

function partOf(changes: Change[]): string[] {
  const [{ wall, from, to }, ...further] = changes
  const name = to > from ? 'DAYLIGHT' : 'STANDARD'
  const rule = further.length ? ruleOf(changes) : undefined
  return [
    `BEGIN:${name}`,
    `DTSTART:${icsLocal(wall)}`,
    `TZOFFSETFROM:${offsetText(from)}`,
    `TZOFFSETTO:${offsetText(to)}`,
    ...(rule ? [`RRULE:${rule}`] : further.map(({ wall }) => `RDATE:${icsLocal(wall)}`)),
    `END:${name}`,
  ]
}

/** Most clocks change on the same Sunday every year, counted from the beginning or the end of its month. */
function ruleOf(changes: Change[]): string | undefined {
  const rules = changes.map(({ wall }) => {
    const day = wall.getUTCDate()
    const month = `FREQ=YEARLY;BYMONTH=${wall.getUTCMonth() + 1};BYDAY=`
    const places = [-Math.ceil((lengthOfMonth(wall) - day + 1) / 7), Math.ceil(day / 7)]
    return places.map(
      (nth) => `${month}${nth}${DAY_CODES[wall.getUTCDay()]} ${wall.getUTCHours()}:${wall.getUTCMinutes()}`,
    )
  })
  const isYearly = changes.every(
    ({ wall }, index) => wall.getUTCFullYear() === changes[0].wall.getUTCFullYear() + index,
  )
  return isYearly
    ? rules[0].find((rule) => rules.every((year) => year.includes(rule)))?.split(' ')[0]
    : undefined
}

function changesOf(zone: string, start: number, end: number): Change[] {
  const changes: Change[] = []
  let now = Temporal.Instant.fromEpochMilliseconds(start).toZonedDateTimeISO(zone)
  for (;;) {
    const next = now.getTimeZoneTransition('next')
    if (!next || next.epochMilliseconds >= end) return changes
    const [from, to] = [now, next].map(({ offsetNanoseconds }) => offsetNanoseconds / 1e6)
    changes.push({ wall: new Date(next.epochMilliseconds + from), from, to })
    now = next
  }
}

function offsetText(ms: number): string {
  const minutes = Math.floor(Math.abs(ms) / MINUTE)
  return (ms < 0 ? '-' : '+') + clockTime(Math.floor(minutes / 60), minutes % 60).replace(':', '')
}
