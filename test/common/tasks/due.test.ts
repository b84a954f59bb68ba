import { afterEach, expect, test, vi } from 'vitest'
import { dueLabel, parseDueHint, parseSnoozeHint } from '../../../common/tasks/due.ts'

afterEach(() => vi.unstubAllEnvs())

const local = (time: string) => new Date(time).getTime()

// A Friday night; in both zones the clocks change within the next ten days.
const FRIDAY = '2026-10-23T23:30'

test.each(['Europe/Berlin', 'America/New_York'])('a hint gives local noon of its day in %s', (zone) => {
  vi.stubEnv('TZ', zone)
  const days = {
    ' Tonight ': '2026-10-23',
    'tomorrow or 2026-11-07': '2026-10-24',
    'by 2026-11-07': '2026-11-07',
    '2026-02-30': '2026-03-02',
    'in 3 days': '2026-10-26',
    'in 10 days': '2026-11-02',
    'in 0 days': '2026-10-23',
    'on Friday': '2026-10-23',
    'next friday': '2026-10-30',
    'next thursday': '2026-10-29',
    'saturday or monday': '2026-10-26',
    fri: '2026-10-23',
    'the day after tomorrow': '2026-10-25',
    'in 2 weeks': '2026-11-06',
    'January 5': '2027-01-05',
    'Dec 31': '2026-12-31',
    'by the 3rd of March 2028': '2028-03-03',
    'bis 5.1.': '2027-01-05',
    '24.12.2026': '2026-12-24',
    'next week': '2026-10-30',
    'Friday next week': '2026-10-30',
    'next week on Sunday': '2026-11-01',
    'this week': '2026-10-23',
  }
  for (const [hint, day] of Object.entries(days))
    expect(parseDueHint(hint, local(FRIDAY)), hint).toBe(local(`${day}T12:00`))
  for (const hint of ['', 'in 100 days', 'friend', 'todays', 'morgen', 'market 5'])
    expect(parseDueHint(hint), hint).toBeNull()
})

test('what is put off waits at least until tomorrow, unless "today" is said', () => {
  for (const [hint, day] of [
    ['on Friday', '2026-10-30'],
    ['Saturday', '2026-10-24'],
    ['today', '2026-10-23'],
    ['the day after tomorrow', '2026-10-25'],
  ])
    expect(parseSnoozeHint(hint, local(FRIDAY)), hint).toBe(local(`${day}T12:00`))
})

test('a label goes by calendar days', () => {
  const label = (time: string) => dueLabel(local(time), local(FRIDAY))
  expect(label('2026-10-23T08:00')).toBe('Today')
  expect(label('2026-10-22T23:59')).toMatch(/^Overdue · .*22/)
  expect(label('2026-10-24T00:01')).toMatch(/^Tomorrow · .*24/)
  expect(label('2026-10-25T12:00')).toMatch(/^[^·]*25[^·]*$/)
  expect(dueLabel(null)).toBe('')
})
