import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { lastUserText } from '../../../fakes/model-server.ts'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { draftIn, gone, named, openWindow, press, pressText, replyOf, say, see } from '../../window.ts'

const QUESTION = 'Friday or Saturday?'

async function compareOn(page: Page): Promise<void> {
  // The first list of models is made of those that the window knows.
  await page.waitForSelector('[aria-label*="Crouton Alpha"]')
  await press(page, 'Compare answers')
  await see(page, 'Tools are off for a fair test')
}

test('a blind compare streams side by side, and shows who wrote what only after the vote', async () => {
  const bench = await start()
  const rest = Promise.withResolvers<void>()
  bench.model.answer = ({ body }) =>
    body.model === 'fake/small-free'
      ? { text: ['Saturday, ', rest.promise, 'with **friends**.'] }
      : { text: 'Friday, since', ends: 'stalled' }
  const page = await openWindow(bench)
  await compareOn(page)
  await press(page, 'Remove compare model 2')
  await page.locator('::-p-text(Blind vote)').click()
  await say(page, QUESTION)

  await see(page, 'Friday, since')
  await see(page, 'Saturday,')
  const labelOf = (words: string) =>
    page.$$eval(
      '.compare-column',
      (all, words) => all.find((one) => one.textContent.includes(words))!.ariaLabel,
      words,
    )
  await press(page, `Stop ${await labelOf('Friday')}`)
  await see(page, 'Stopped.')
  expect(await page.$(named('Record a tie'))).toBeNull()
  rest.resolve()
  await page.waitForSelector(named('Record a tie'))
  await page.waitForSelector('.compare [role=status] ::-p-text(All answers are here.)')
  expect(await page.$eval('.compare', (panel) => panel.outerHTML)).not.toMatch(/crouton|small.free/i)

  await press(page, 'Record a tie')
  await see(page, 'Tie recorded. Pick a single winner')
  await press(page, 'Pick fake/small-free as winner')
  await see(page, 'Winner: fake/small-free')
  expect(await obstacles(page)).toEqual([])
  await pressText(page, 'Use winner in chat')
  await page.waitForSelector('.chat-answer strong::-p-text(friends)')

  await press(page, 'Ask a follow-up on the winner')
  await see(page, 'Continue from here.')
  await gone(page, '.compare')
  await expect.poll(() => bench.model.calls).toHaveLength(3)
  expect(bench.model.calls[2].body.model).toBe('fake/small-free')
  expect(lastUserText(bench.model.calls[2])).toContain(
    `Original prompt:\n${QUESTION}\n\nWinning answer:\nSaturday, with **friends**.\n\nContinue from here.`,
  )
})

test('a refused compare gives the words back, and a closed one stays closed until it is wanted', async () => {
  const bench = await start()
  const rest = Promise.withResolvers<void>()
  bench.model.answer = () => ({ text: ['Well ', rest.promise, 'then.'] })
  const page = await openWindow(bench)
  await compareOn(page)
  await press(page, 'Add a compare model')
  await say(page, QUESTION)
  await see(page, 'Duplicate model stealth/crouton-alpha. Pick different models.')
  expect(await draftIn(page)).toBe(QUESTION)

  await press(page, 'Remove compare model 4')
  await page.focus('#composer')
  await page.keyboard.press('Enter')
  await press(page, 'Close compare')
  const replied = replyOf(page, '/api/compare')
  rest.resolve()
  await (await replied).json()
  await press(page, 'Compare answers')
  await gone(page, named('Compare models'))
  expect(await page.$('.compare')).toBeNull()

  await pressText(page, 'Compared answers')
  await page.waitForSelector('.compare-column ::-p-text(Well then.)')
  await bench.restart()
  const later = await openWindow(bench)
  await later.waitForSelector('.compare-column ::-p-text(Well then.)')
  await press(later, 'Close compare')
  await pressText(later, 'Compared answers')
  await later.waitForSelector('.compare-column ::-p-text(Well then.)')
})

test('a follow-up on a private compare is private', async () => {
  const bench = await start()
  const page = await openWindow(bench)
  await pressText(page, 'Private')
  await page.waitForSelector('.composer-private')
  await compareOn(page)
  await say(page, QUESTION)
  // The first list has one model twice: through the router and on the local server.
  await page.waitForSelector('.compare-column ::-p-text(On Fake server)')
  await press(page, 'Pick fake/small-free as winner')
  await press(page, 'Ask a follow-up on the winner')
  await page.waitForSelector('.chat-answer ::-p-text(Continue from here.)')
  expect(await page.$('.composer-private')).not.toBeNull()
  expect((await bench.get('/api/state')).chats).toEqual([])
})
