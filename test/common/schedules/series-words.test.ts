import { expect, test } from 'vitest'
import type { ScheduleRecord } from '../../../common/schedules/schedule.ts'
import { rhythmOf } from '../../../common/schedules/series-words.ts'

const at = Date.parse('2026-12-18T18:00Z')
const series = { start: at, every: 1, weekStart: 1 }

test.each([
  [{ kind: 'once', at }, ''],
  [{ kind: 'weekly', weekdays: [2, 4], time: '18:00' }, 'every Tuesday, Thursday at 18:00'],
  [{ kind: 'weekdays', time: '07:30' }, 'every Monday, Tuesday, Wednesday, Thursday, Friday at 07:30'],
  [{ kind: 'interval', intervalMinutes: 20_160, at }, 'every 2 weeks on Friday at 19:00'],
  [{ kind: 'interval', intervalMinutes: 90, at }, 'every 90 minutes'],
  [{ kind: 'monthly', monthDay: 31, time: '09:00' }, 'monthly on the last day at 09:00'],
  [{ kind: 'daily', time: '08:00', endAt: at }, 'every day at 08:00, until 2026-12-18'],
  [{ kind: 'weekly', weekdays: [1], time: '18:00' }, 'every 3 weeks on Monday at 18:00', { every: 3 }],
  [
    { kind: 'monthly', monthDay: 1, time: '18:00' },
    'monthly on the second Tuesday at 18:00',
    { days: { weekdays: [{ day: 2, nth: 2 }] } },
  ],
  [{ kind: 'daily', time: '08:00' }, 'every day at 08:00, from 2099-01-01', { start: Date.UTC(2099, 0, 1) }],
])('%j', (recurrence, words, more?: object) => {
  const schedule = { recurrence, timezone: 'Europe/Berlin', ...(more && { series: { ...series, ...more } }) }
  expect(rhythmOf(schedule as ScheduleRecord)).toBe(words)
})
