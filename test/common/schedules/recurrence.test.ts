import { expect, test } from 'vitest'
import { computeNextRun, nextRuns, normalizeWeekdays } from '../../../common/schedules/recurrence.ts'
import type { Recurrence } from '../../../common/schedules/schedule.ts'

const NEW_YORK = 'America/New_York'
const BERLIN = 'Europe/Berlin'
const at = (time: string) => Date.parse(`${time}Z`)
const daily = (time: string): Recurrence => ({ kind: 'daily', time })

test.each<[string, Recurrence, string, string, string]>([
  [
    '08:00 stays 08:00 in spring',
    daily('08:00'),
    NEW_YORK,
    '03-07T00:00',
    '03-07T13:00 03-08T12:00 03-09T12:00',
  ],
  ['and in autumn', daily('08:00'), BERLIN, '10-24T00:00', '10-24T06:00 10-25T07:00 10-26T07:00'],
  ['a skipped hour, west', daily('02:30'), NEW_YORK, '03-07T00:00', '03-07T07:30 03-08T06:30 03-09T06:30'],
  ['a skipped hour, east', daily('02:30'), BERLIN, '03-28T00:00', '03-28T01:30 03-29T01:30 03-30T00:30'],
  [
    'a skipped half hour',
    daily('02:15'),
    'Australia/Lord_Howe',
    '10-02T00:00',
    '10-02T15:45 10-03T15:45 10-04T15:15',
  ],
  [
    'a skipped midnight',
    daily('00:00'),
    'America/Santiago',
    '09-05T05:00',
    '09-06T04:00 09-07T03:00 09-08T03:00',
  ],
  ['a doubled hour, west', daily('01:30'), NEW_YORK, '10-31T00:00', '10-31T05:30 11-01T05:30 11-02T06:30'],
  ['a doubled hour, east', daily('02:30'), BERLIN, '10-24T00:00', '10-24T00:30 10-25T01:30 10-26T01:30'],
  [
    'strictly after, up to the end',
    { ...daily('08:00'), endAt: at('2026-05-03T08:00') },
    'UTC',
    '05-01T08:00',
    '05-02T08:00 05-03T08:00',
  ],
  [
    '24:00 rolls over',
    { kind: 'weekly', time: '24:00', weekdays: [1] },
    'UTC',
    '06-01T12:00',
    '06-02T00:00 06-09T00:00 06-16T00:00',
  ],
  [
    'short months',
    { kind: 'monthly', time: '9:00', monthDay: 31 },
    'UTC',
    '02-01T00:00',
    '02-28T09:00 03-31T09:00 04-30T09:00',
  ],
  [
    'weekdays by the zone',
    { kind: 'weekdays', time: '07:00', weekdays: [] },
    'Asia/Tokyo',
    '06-04T00:00',
    '06-04T22:00 06-07T22:00 06-08T22:00',
  ],
  ['weekly without days', { kind: 'weekly', time: '07:00', weekdays: [] }, 'UTC', '06-04T00:00', ''],
  [
    'an interval ignores the clocks',
    { kind: 'interval', intervalMinutes: 1440 },
    NEW_YORK,
    '03-06T13:00',
    '03-07T13:00 03-08T13:00 03-09T13:00',
  ],
  ['once', { kind: 'once', at: at('2026-06-05T10:00') }, BERLIN, '06-04T00:00', '06-05T10:00'],
])('%s', (_, recurrence, timezone, from, runs) => {
  const found = nextRuns({ recurrence, timezone }, 3, at(`2026-${from}`))
  expect(found.map((run) => new Date(run).toISOString().slice(5, 16)).join(' ')).toBe(runs)
})

test('an interval counts from the last run, and keeps a first run that is still ahead', () => {
  const hourly = {
    recurrence: { kind: 'interval', intervalMinutes: 60 },
    createdAt: at('2026-01-01T00:05'),
  } as const
  const now = at('2026-06-01T10:20')
  expect(computeNextRun(hourly, now)).toBe(at('2026-06-01T11:05'))
  expect(computeNextRun({ ...hourly, lastRunAt: at('2026-06-01T08:20') }, now)).toBe(at('2026-06-01T11:20'))
  expect(computeNextRun({ ...hourly, nextRunAt: now + 1 }, now)).toBe(now + 1)
})

test('at the ends of time there is no run, and no failure', () => {
  for (const recurrence of [daily('99:99'), { kind: 'interval', intervalMinutes: 15 } as const]) {
    for (const from of [1e300, -1e300, 8.64e15 - 1, Number.NaN]) {
      expect(computeNextRun({ recurrence, timezone: BERLIN, createdAt: 1 }, from)).toBeNull()
    }
  }
})

test('days of the week are read leniently', () => {
  expect(normalizeWeekdays([7, 2.9, -1, 8, 'x', '3', 3, ' '])).toEqual([0, 2, 3])
  expect(normalizeWeekdays(['', ' ', null])).toEqual([])
})
