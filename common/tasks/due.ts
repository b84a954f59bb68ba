import { WEEKDAYS } from '../dates.ts'
import { tzParts } from '../schedules/zones.ts'
import { DAY } from '../time.ts'

const WEEK = WEEKDAYS.length

/** Due times stand at noon, where no change of the clocks moves them to another day. */
const noonOf = (year: number, month: number, day: number) => new Date(year, month, day, 12).getTime()

function noonAfter(time: number, days: number): number {
  const date = new Date(time)
  return noonOf(date.getFullYear(), date.getMonth(), date.getDate() + days)
}

const MONTHS = 'january february march april may june july august september october november december'.split(
  ' ',
)
const MONTH = `\\b(${MONTHS.map((name) => `${name.slice(0, 3)}(?:${name.slice(3)})?`).join('|')}|sept)\\b\\.?`
const DAY_OF_MONTH = '(\\d{1,2})(?:st|nd|rd|th)?'

const monthOf = (name: string) => MONTHS.findIndex((month) => month.startsWith(name))

/** The date that a text names; without a year, the next such day. */
function dateNamed(from: number, month: number, day: string, year?: string): number {
  const dueIn = (year: number) => noonOf(year, month, Number(day))
  if (year) return dueIn(Number(year))
  const thisYear = new Date(from).getFullYear()
  return dueIn(thisYear) >= noonAfter(from, 0) ? dueIn(thisYear) : dueIn(thisYear + 1)
}

const sinceMonday = (weekday: number) => (weekday + 6) % WEEK

type Reading = [words: RegExp, due: (from: number, found: string[]) => number]

/** What words mean for the due day; the first reading that fits decides. */
const READINGS: Reading[] = [
  [/\b(today|tonight)\b/, (from) => noonAfter(from, 0)],
  [/\bday after tomorrow\b/, (from) => noonAfter(from, 2)],
  [/\btomorrow\b/, (from) => noonAfter(from, 1)],
  [/(\d{4})-(\d\d)-(\d\d)/, (_, [year, month, day]) => noonOf(Number(year), Number(month) - 1, Number(day))],
  [/\bin\s+(\d{1,2})\s+days?\b/, (from, [days]) => noonAfter(from, Number(days))],
  [/\bin\s+(\d{1,2}|an?)\s+weeks?\b/, (from, [weeks]) => noonAfter(from, (Number(weeks) || 1) * WEEK)],
  [
    new RegExp(`${MONTH} ${DAY_OF_MONTH}\\b(?:,? (\\d{4}))?`),
    (from, [month, day, year]) => dateNamed(from, monthOf(month), day, year),
  ],
  [
    new RegExp(`\\b${DAY_OF_MONTH}\\.? (?:of )?${MONTH}(?: (\\d{4}))?`),
    (from, [day, month, year]) => dateNamed(from, monthOf(month), day, year),
  ],
  [
    /\b(\d{1,2})\.(0?[1-9]|1[0-2])\.(\d{4})?/,
    (from, [day, month, year]) => dateNamed(from, Number(month) - 1, day, year),
  ],
  ...WEEKDAYS.map(
    (name, weekday): Reading => [
      new RegExp(`(next week.*)?\\b(next )?${name.slice(0, 3)}(?:${name.slice(3)})?\\b(.*next week)?`),
      (from, [before, next, after]) => {
        const today = new Date(from).getDay()
        if (before || after) return noonAfter(from, WEEK - sinceMonday(today) + sinceMonday(weekday))
        // On a Monday, "next Monday" is not today.
        return noonAfter(from, (weekday - today + WEEK) % WEEK || (next ? WEEK : 0))
      },
    ],
  ),
  [/\bnext week\b/, (from) => noonAfter(from, WEEK)],
  [/\bthis week\b/, (from) => noonAfter(from, 0)],
]

/** Local noon of the day that a few English words name: "tomorrow", "on Friday", "2026-11-07". */
export function parseDueHint(hint: string, from = Date.now()): number | null {
  const text = hint.toLowerCase()
  for (const [words, due] of READINGS) {
    const match = words.exec(text)
    if (match) return due(from, match.slice(1))
  }
  return null
}

/** What is put off to "Monday" on a Monday waits for the next one. */
export const parseSnoozeHint = (hint: string, from?: number): number | null =>
  parseDueHint(hint.replace(/(?=\b\w+day\b)/i, 'next '), from)

/** The day that it is in another zone, by this PC's clock: from there on "tomorrow" counts for whoever is there. */
export function todayIn(zone?: string): number {
  if (!zone) return Date.now()
  const { year, month, day } = tzParts(Date.now(), zone)
  return noonOf(year, month - 1, day)
}

/** Calendar days until a to-do is due: 0 is today, whatever the hour, and less is overdue. */
export const daysUntil = (dueAt: number, from = Date.now()): number =>
  Math.round((noonAfter(dueAt, 0) - noonAfter(from, 0)) / DAY)

export function dueLabel(dueAt: number | null, from = Date.now()): string {
  if (!dueAt) return ''
  const days = daysUntil(dueAt, from)
  if (days === 0) return 'Today'
  const date = new Date(dueAt).toLocaleDateString([], { weekday: 'short', month: 'short', day: 'numeric' })
  if (days < 0) return `Overdue · ${date}`
  return days === 1 ? `Tomorrow · ${date}` : date
}
