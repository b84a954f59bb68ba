import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { draftIn, gone, named, openWindow, press, pressText, see } from '../../window.ts'

test('a template is found, filled in, and lands in the message box unsent', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const cards = () =>
    page.$$eval('.starters-card > strong', (titles) => titles.map((title) => title.textContent))
  await expect.poll(cards).toHaveLength(20)
  await press(page, 'More templates')
  await page.waitForSelector(`${named('Previous templates')}:enabled`)

  await page.type(named('Search starter templates'), 'bracket')
  await expect.poll(cards).toEqual(['Run a tournament'])
  await press(page, 'Insert template: Run a tournament')
  await page.keyboard.press('Escape')
  await gone(page, named('Fill in Run a tournament'))
  await page.waitForSelector('#composer:focus')

  await press(page, 'Insert template: Run a tournament')
  expect(await obstacles(page)).toEqual([])
  await page.keyboard.type('name the shop\n')
  await page.waitForSelector('#composer:focus')
  expect(await draftIn(page)).toMatch(/^Run a tournament: name the shop\. Use \{\{contestants\}\} /)
  expect(bench.model.calls).toEqual([])
})

test('a draft or a search becomes a template, which is edited, used, pinned and deleted', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await page.type(named('Search starter templates'), ' Water the ferns')
  await press(page, 'Save search as template')
  await page.keyboard.press('Enter')
  await page.waitForSelector(named('Use template: Water the ferns'))
  expect(bench.app.starters.list()).toMatchObject([{ template: 'Water the ferns', category: 'General' }])

  await press(page, 'Edit Water the ferns')
  await page.locator(named('Edit template text')).fill('Water the {{plant}}')
  await pressText(page, 'Save changes')
  await see(page, 'General · 1 blank')
  await press(page, 'Use template: Water the ferns')
  await page.keyboard.type('roses\n')
  await press(page, 'Pin Water the ferns')
  await see(page, 'General · used 1 · pinned')

  await pressText(page, 'Save draft as template')
  await page.keyboard.type('Roses\n')
  await page.waitForSelector(named('Use template: Roses'))
  await press(page, 'Delete Water the ferns')
  await gone(page, named('Use template: Water the ferns'))
  await pressText(page, 'Undo')
  await page.waitForSelector(named('Use template: Water the ferns'))
  expect(bench.app.starters.list()).toHaveLength(2)
  await press(page, 'Delete Water the ferns')
  await gone(page, named('Use template: Water the ferns'))
  expect(bench.app.starters.list()).toMatchObject([{ title: 'Roses', template: 'Water the roses' }])
})

test('in a narrow pane a mouse reaches every category and card, and the text goes into that pane', async () => {
  await using bench = await start()
  const chatIds = [(await bench.post('/api/chats')).id, (await bench.post('/api/chats')).id]
  await bench.put('/api/settings', { split: { chatIds, ratio: 0.5, focused: 0 } })
  const page = await openWindow(bench)
  const pane = '[data-pane-index="1"]'
  await page.waitForSelector(`${pane} ${named('More templates')}`, { visible: true })
  const cutOff = await page.$eval(`${pane} .starters-categories`, (row) => row.scrollWidth - row.clientWidth)
  expect(cutOff).toBe(0)
  await page.locator(`${pane} .chip::-p-text(PC & browser)`).click()
  await page.locator(`${pane} ${named('Insert template: Check this PC')}`).click()
  const drafts = () => page.$$eval('.chat-pane textarea', (boxes) => boxes.map(({ value }) => !!value))
  await expect.poll(drafts).toEqual([false, true])
})
