import { afterEach, describe, expect, test, vi } from 'vitest'
import { parseSchedulePhrase, parseTimeOfDay, timingOfMessage } from '../../../common/schedules/phrases.ts'

afterEach(() => vi.unstubAllEnvs())

describe.each([
  ['America/New_York', '-05:00'],
  ['Asia/Tokyo', '+09:00'],
])('on a PC in %s', (timezone, offset) => {
  const at = (time: string) => Date.parse(`2026-12-${time}${offset}`)
  const once = (time: string) => ({ kind: 'once', at: at(time) })
  const weekly = (day: number, time: string) => ({ kind: 'weekly', time, weekdays: [day] })
  const now = at('21T20:00')

  test('phrases', () => {
    vi.stubEnv('TZ', timezone)
    const cases: [string, string?, object?][] = [
      ['Every  010 minutes', 'Every 10 minutes', { kind: 'interval', intervalMinutes: 15 }],
      ['every 1 day', 'Every 1 day', { kind: 'interval', intervalMinutes: 1440 }],
      [
        'on weekdays 7am',
        'Weekdays at 07:00',
        { kind: 'weekdays', time: '07:00', weekdays: [1, 2, 3, 4, 5] },
      ],
      ['every thu', 'Weekly on thu at 08:00', weekly(4, '08:00')],
      ['daily standup at 9:30', 'Daily at 09:30', { kind: 'daily', time: '09:30' }],
      ['every month on the 15th', 'Monthly at 15:00', { kind: 'monthly', time: '15:00', monthDay: 15 }],
      ['remind me tomorrow at 9am to call', 'Tomorrow at 09:00', once('22T09:00')],
      ['in 05 minutes', 'In 05 minutes', once('21T20:05')],
      ['remind me at 7pm', 'At 19:00', once('22T19:00')],
      ['remind me monday at 9pm', 'At 21:00', once('21T21:00')],
      ['at 9am on sunday', 'Weekly on sunday at 09:00', weekly(0, '09:00')],
      ...['every tues', 'tomorrow', 'in 2 days', 'call at 9', 'since 9am', ' '].map((text): [string] => [
        text,
      ]),
    ]
    for (const [text, title, recurrence] of cases) {
      expect(parseSchedulePhrase(text, now), text).toEqual(title ? { title, recurrence, timezone } : null)
    }
  })

  test('in a message only what is written as a time is one', () => {
    vi.stubEnv('TZ', timezone)
    const cases: [string, object][] = [
      ['every monday at 7:30 pm', weekly(1, '19:30')],
      ['every monday at 7.30pm', weekly(1, '19:30')],
      ['every monday at 7:30 P.M.', weekly(1, '19:30')],
      ['Send the 5 amazing links every Friday', weekly(5, '09:00')],
      ['Top 3 stories every day at 12 am', { kind: 'daily', time: '00:00' }],
      ['monthly at 19:30 on the 3rd', { kind: 'monthly', time: '19:30', monthDay: 3 }],
      ['every 2 hours until tomorrow', { kind: 'interval', intervalMinutes: 120 }],
      ['check the oven in 20 minutes', once('21T20:20')],
      ['at 11pm tomorrow', once('22T23:00')],
      ['Tomorrow 3 things are due', once('22T09:00')],
    ]
    for (const [text, recurrence] of cases)
      expect(timingOfMessage(text, now), text).toEqual({ recurrence, timezone })
  })
})

test('times of day', () => {
  const texts = ['12am', '12pm', '7:05 PM', '25', 'no time']
  expect(texts.map(parseTimeOfDay)).toEqual(['00:00', '12:00', '19:05', '01:00', null])
})
