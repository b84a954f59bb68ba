/** Reads when something is to run out of plain words: "every weekday at 8am", "in 20 minutes". */

import { WEEKDAYS } from '../dates.ts'
import { comparable } from '../text.ts'
import { MINUTE } from '../time.ts'
import { DEFAULT_TIME, MONDAY_TO_FRIDAY, normalizeWeekdays, SHORTEST_INTERVAL } from './recurrence.ts'
import type { Recurrence } from './schedule.ts'
import { clockTime, dateIn, defaultTimezone, instantOn } from './zones.ts'

interface SchedulePhrase {
  recurrence: Recurrence
  /** Describes the recurrence, not the task. */
  title: string
  timezone: string
}

const FULL_DAY = WEEKDAYS.join('|')
const SHORT_DAY = WEEKDAYS.map((name) => name.slice(0, 3)).join('|')
const MINUTES_IN: Record<string, number> = { minute: 1, hour: 60, day: 1440 }

/** The first number of a text as `HH:MM`, whether or not it was meant as a time. */
export function parseTimeOfDay(text: string): string | null {
  const [, hours, minutes = 0, half] = /(\d{1,2})(?::(\d{2}))?\s*(am|pm)?/.exec(text.toLowerCase()) ?? []
  if (!hours) return null
  const hour = half ? (Number(hours) % 12) + (half === 'pm' ? 12 : 0) : Number(hours) % 24
  return clockTime(hour, Number(minutes))
}

interface Reading {
  phrase: string
  /** The first number of the phrase as a time. */
  time: string
  fromMs: number
  timezone: string
}

type Found = [title: string, recurrence: Recurrence]

/** The first that matches decides. */
const PATTERNS: [RegExp, (match: string[], reading: Reading) => Found | undefined][] = [
  [
    /every (\d+) ?((minute|hour|day)s?)/,
    ([, count, units, unit]) => [
      `Every ${Number(count)} ${units}`,
      { kind: 'interval', intervalMinutes: Math.max(SHORTEST_INTERVAL, Number(count) * MINUTES_IN[unit]) },
    ],
  ],
  [
    /^(on )?weekdays|every weekday/,
    (_, { time }) => [`Weekdays at ${time}`, { kind: 'weekdays', time, weekdays: MONDAY_TO_FRIDAY }],
  ],
  [new RegExp(`every (${FULL_DAY}|${SHORT_DAY})\\b`), ([, day], { time }) => weekly(day, time)],
  [/every (day|morning|daily)|^daily/, (_, { time }) => [`Daily at ${time}`, { kind: 'daily', time }]],
  [
    /every month|monthly/,
    (_, { phrase, time }) => [
      `Monthly at ${time}`,
      { kind: 'monthly', time, monthDay: Math.min(31, Number(/\d{1,2}/.exec(phrase)?.[0]) || 1) },
    ],
  ],
  [
    /tomorrow(?: at)? ?(\d{1,2}(?::\d{2})? ?(?:am|pm)?)/,
    ([, written], { fromMs, timezone }) => {
      const time = parseTimeOfDay(written)!
      return [`Tomorrow at ${time}`, tomorrowAt(time, fromMs, timezone)]
    },
  ],
  [
    /in (\d+) ?((minute|hour)s?)/,
    ([, count, units, unit], { fromMs }) => [
      `In ${count} ${units}`,
      { kind: 'once', at: fromMs + Number(count) * MINUTES_IN[unit] * MINUTE },
    ],
  ],
  [
    new RegExp(`(\\d{1,2}(?::\\d{2})? ?(?:am|pm))(?: (?:on )?(${FULL_DAY}))?`),
    ([, written, day], { phrase, fromMs, timezone }) => {
      if (!/\b(remind|schedule|at)\b/.test(phrase)) return
      const time = parseTimeOfDay(written)!
      if (day) return weekly(day, time)
      const today = instantOn(dateIn(timezone, fromMs), time, timezone)
      return [`At ${time}`, today > fromMs ? { kind: 'once', at: today } : tomorrowAt(time, fromMs, timezone)]
    },
  ],
]

const weekly = (day: string, time: string): Found => [
  `Weekly on ${day} at ${time}`,
  { kind: 'weekly', time, weekdays: normalizeWeekdays([day]) },
]

const tomorrowAt = (time: string, fromMs: number, zone: string): Recurrence => ({
  kind: 'once',
  at: instantOn(dateIn(zone, fromMs), time, zone, 1),
})

export function parseSchedulePhrase(text: string, fromMs = Date.now()): SchedulePhrase | null {
  const phrase = comparable(text)
  const timezone = defaultTimezone()
  const reading = { phrase, time: parseTimeOfDay(phrase) ?? DEFAULT_TIME, fromMs, timezone }
  for (const [pattern, read] of PATTERNS) {
    const match = pattern.exec(phrase)
    const found = match && read(match, reading)
    if (found) return { title: found[0], recurrence: found[1], timezone }
  }
  return null
}

const WRITTEN_TIME = /\b\d{1,2}([:.]\d{2})?\s*[ap]\.?m\b|\b\d{1,2}:\d{2}\b/i
const MESSAGE_TIME = '09:00'

/** For a whole message, whose other numbers are no times: "every monday send me the 5 best links". */
export function timingOfMessage(text: string, fromMs = Date.now()): Omit<SchedulePhrase, 'title'> {
  const timezone = defaultTimezone()
  // Also as "7.30pm" and "7:30 p.m.".
  const written = WRITTEN_TIME.exec(text)?.[0].replace(/\.m/i, 'm').replace('.', ':')
  const time = parseTimeOfDay(written ?? '') ?? MESSAGE_TIME
  // Without its time, which would pass for the day of the month.
  const found = parseSchedulePhrase(text.replace(WRITTEN_TIME, ' '), fromMs)?.recurrence
  if (found?.time) return { recurrence: { ...found, time }, timezone }
  const isTomorrow = found?.kind !== 'interval' && /tomorrow/i.test(text)
  return {
    recurrence: isTomorrow ? tomorrowAt(time, fromMs, timezone) : (found ?? { kind: 'daily', time }),
    timezone,
  }
}
