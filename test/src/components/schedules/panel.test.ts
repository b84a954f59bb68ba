import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { localDate } from '../../../../common/dates.ts'
import type { CalendarOccurrence, ScheduleRecord } from '../../../../common/schedules/schedule.ts'
import { defaultTimezone, instantOn } from '../../../../common/schedules/zones.ts'
import { HOUR } from '../../../../common/time.ts'
import { fieldsOf, formOf, previewOf } from '../../../../src/components/schedules/form.ts'
import { byDateOf, datesShown, turned } from '../../../../src/components/schedules/grid.ts'
import { start } from '../../../start.ts'
import { savedFile } from '../../downloads.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, press, pressText, see } from '../../window.ts'

const field = (page: Page, label: string) =>
  page.locator(`::-p-xpath(//form//label[starts-with(., "${label}")]/*)`)
const openTab = (page: Page, word: string) => page.locator(`[role=tab]::-p-text(${word})`).click()

test('weeks begin on Monday, and a month has six of them', () => {
  const ends = (dates: string[]) => [dates[0], dates.at(-1)]
  expect(ends(datesShown('week', '2026-12-27'))).toEqual(['2026-12-21', '2026-12-27'])
  expect(ends(datesShown('month', '2026-12-23'))).toEqual(['2026-11-30', '2027-01-10'])
  expect(turned('month', '2027-01-31', true).slice(0, 7)).toBe('2027-02')
  expect(turned('month', '2027-03-31', false).slice(0, 7)).toBe('2027-02')
})

test('what lasts for several days stands on each, and a late evening on one', () => {
  const datesOf = (from: string, hours: number, isAllDay = false, timezone = defaultTimezone()) => {
    const at = instantOn(new Date(`${from}Z`), from.slice(11), timezone)
    const event = { at, duration: hours * HOUR, isAllDay, timezone } as CalendarOccurrence
    return [...byDateOf([event], '2027-01-01', '2027-01-31').keys()].map((date) => date.slice(-2))
  }
  expect(datesOf('2027-01-05T09:00', 56)).toEqual(['05', '06', '07'])
  expect(datesOf('2027-01-05T22:00', 4)).toEqual(['05'])
  expect(datesOf('2027-01-05T00:00', 48, true)).toEqual(['05', '06'])
  expect(datesOf('2026-12-20T00:00', 14 * 24, true)).toEqual(['01', '02'])
  // Whole days stay on their dates also for somebody who has travelled.
  for (const zone of ['Pacific/Auckland', 'Europe/Berlin', 'Pacific/Honolulu'])
    expect(datesOf('2027-01-05T00:00', 48, true, zone), zone).toEqual(['05', '06'])
})

test('"every other Friday" is shown and changed as such', () => {
  const at = (time: string) => new Date(time).getTime()
  const recurrence = { kind: 'interval', intervalMinutes: 20_160, at: at('2026-12-11T19:00') }
  const form = formOf({ recurrence, nextRunAt: at('2027-01-08T19:00') } as ScheduleRecord)
  expect(previewOf(form)).toContain('Every 2 weeks on Friday, from Jan 8, 7:00')
  expect(previewOf({ ...form, when: 'weekly' })).toBe('Weekly on 5 at 19:00')
  const changed = { ...form, stepDays: '21', dateTime: form.dateTime.replace('19:', '20:') }
  expect(fieldsOf(changed).recurrence).toEqual({
    kind: 'interval',
    intervalMinutes: 30_240,
    at: at('2027-01-08T20:00'),
  })
})

test('the calendar shows also what lies months ahead, by the clock of whoever looks', async () => {
  await using bench = await start()
  const inThreeMonths = [1, 2, 3].reduce((date) => turned('month', date, true), localDate())
  const at = new Date(`${inThreeMonths}T10:00`).getTime()
  const party = {
    title: 'Summer party',
    prompt: 'Call',
    recurrence: { kind: 'once', at },
    timezone: 'Pacific/Auckland',
  }
  for (const kind of ['event', 'reminder']) await bench.post('/api/schedules', { ...party, kind })
  const page = await openWindow(bench)
  await press(page, 'Open schedule')
  await page.locator(named('Calendar view')).fill('month')
  for (let month = 0; month < 3; month++) await press(page, 'Next')
  await page.waitForSelector('.schedules-chip::-p-text(Summer party)')
  const hour = await page.evaluate(
    (at) => new Date(at).toLocaleTimeString('en-US', { timeStyle: 'short' }),
    at,
  )
  const shown = await page.$$eval('.schedules-chip small', (times) => times.map((time) => time.textContent))
  expect(shown).toEqual([hour, hour])
})

test('a message becomes a schedule, which is run, edited, paused and deleted', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const title = 'Plan my week every monday at 7:30 pm'
  const stored = () => bench.app.schedules.list()[0]
  await page.keyboard.type(title)
  await press(page, 'Schedule this message')
  await see(page, 'Schedule created')
  expect(stored()).toMatchObject({
    title,
    kind: 'chat',
    toolsOn: true,
    chatId: expect.any(String),
    recurrence: { kind: 'weekly', weekdays: [1], time: '19:30' },
    timezone: await page.evaluate(() => Intl.DateTimeFormat().resolvedOptions().timeZone),
  })
  expect(await page.$eval('#composer', (box) => (box as HTMLTextAreaElement).value)).toBe(title)

  // The calendar has turned to the week of its first run.
  await page.locator('.schedules-grid > :first-child .schedules-chip::-p-text(7:30 PM)').click()
  await see(page, 'Weekly on 1 at 19:30')
  await page.locator(named('Weekdays')).fill('Mon, 3')
  await field(page, 'Title').fill('Plan')
  await field(page, 'Timezone').fill('Mars/Olympus')
  await pressText(page, 'Save schedule')
  await see(page, 'Unknown timezone: Mars/Olympus')
  expect(await obstacles(page)).toEqual([])
  await field(page, 'Timezone').fill('Asia/Tokyo')
  await pressText(page, 'Save schedule')
  await gone(page, '.schedules-editor')
  expect(stored()).toMatchObject({ timezone: 'Asia/Tokyo', recurrence: { weekdays: [1, 3], time: '19:30' } })

  await openTab(page, 'Upcoming')
  await press(page, 'Pause Plan')
  await page.waitForSelector(named('Resume Plan'))
  bench.model.reply('Your week is free.')
  await press(page, 'Run now Plan')
  await see(page, 'Your week is free.')
  await pressText(page, 'New chat')
  await gone(page, '::-p-text(Your week is free.)')
  await openTab(page, 'History')
  // It goes by the clocks of Tokyo, and whoever looks by their own.
  const began = await page.evaluate(
    (at) => new Date(at).toLocaleTimeString('en-US', { timeStyle: 'short' }),
    stored().runs[0].at,
  )
  await see(page, `, ${began} ·`)
  await press(page, 'Open run of Plan in chat')
  await see(page, 'Your week is free.')

  await openTab(page, 'Upcoming')
  await press(page, 'Delete Plan')
  await see(page, 'No schedules yet.')
  await pressText(page, 'Undo')
  await see(page, '1 runs')
})

test('a one-off is made in the editor, exported, and back after an import', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await press(page, 'Open schedule')
  await press(page, 'New schedule')
  await page.waitForSelector('.schedules-editor input:focus')
  await page.keyboard.type('Dentist\n')
  await see(page, 'Pick a date and time.')
  await field(page, 'Type').fill('event')
  await page.focus('input[type=datetime-local]')
  await page.keyboard.type('050520270930AM')
  const typed = await page.$eval('input[type=datetime-local]', ({ value }) => value)
  expect(typed).toBe('2027-05-05T09:30')
  const today = await page.$eval('.schedules-grid [aria-current] time', (time) => time.dateTime)
  // How a date is typed depends on the browser's language.
  await page.$eval(
    'input[type=datetime-local]',
    (input, value) => {
      Reflect.set(HTMLInputElement.prototype, 'value', value, input)
      input.dispatchEvent(new Event('input', { bubbles: true }))
    },
    `${today}T21:15`,
  )
  await pressText(page, 'Save schedule')
  await page.waitForSelector('[aria-current] .schedules-chip::-p-text(9:15 PM)')

  const { name, text } = await savedFile(page, () => press(page, 'Export calendar as .ics'))
  expect(name).toBe('brennic-schedule.ics')
  const other = text.replaceAll('Dentist', 'Ärztin').replace(/UID:.*/, 'UID:other')
  // As older Windows programs write it.
  await writeFile(join(bench.dir, name), other, 'latin1')
  await (await page.$('.schedules input[type=file]' as 'input'))!.uploadFile(join(bench.dir, name))
  await see(page, 'Imported 1 event')
  await page.waitForSelector('.schedules-overlap + .schedules-overlap')
  await see(page, 'Ärztin')
  await openTab(page, 'Upcoming')
  await see(page, 'Overlaps another run')
  // Only what this import has added goes.
  await pressText(page, 'Undo')
  await expect.poll(() => bench.app.schedules.list()).toMatchObject([{ title: 'Dentist' }])
})

test('reminders that were missed are shown as one as soon as the window opens, and only once', async () => {
  await using bench = await start()
  const at = Date.now() + 60_000
  for (const title of ['Water', 'Call Bob'])
    await bench.post('/api/schedules', { title, prompt: title, kind: 'reminder', recurrence: { at } })
  await bench.quit()
  const file = join(bench.dir, 'schedules.json')
  await writeFile(file, (await readFile(file, 'utf8')).replaceAll(String(at), String(at - 3_600_000)))
  await bench.launch()
  const page = await openWindow(bench)
  await page.waitForSelector('.frame-toast::-p-text(2 reminders: Water)')
  await expect.poll(() => bench.get('/api/reminders')).toEqual([])
})
