import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { taskOf } from '../../../core/agents/crew.ts'
import type { ReceivedRequest } from '../../../fakes/http-server.ts'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { draftIn, gone, named, openWindow, press, pressText, replyOf, see } from '../../window.ts'

const PANEL = named('Writing assistant')

/** Gives the versions that the prompt's example shows, each as "<key>: <first word>". */
function polishing(call: ReceivedRequest): string {
  const [, word, shape] = taskOf(call).match(/<<<\n(\S+).*JSON shape: (.*)/s)!
  const variants = JSON.parse(shape).variants.map(({ key }: { key: string }) => ({
    key,
    text: `${key}: ${word}`,
  }))
  return JSON.stringify({ variants })
}

const select = (page: Page, start: number, end: number) =>
  page.$eval('textarea#composer', (box, start, end) => box.setSelectionRange(start, end), start, end)
const selected = (page: Page) =>
  page.$eval('textarea#composer:focus', (box) => [box.selectionStart, box.selectionEnd])
const texts = (page: Page, selector: string) =>
  page.$$eval(`${PANEL} ${selector}`, (all) => all.map((one) => one.textContent))

test('a selection is polished, asked for again in other tones, and taken into the draft', async () => {
  await using bench = await start()
  bench.model.answer = polishing
  const page = await openWindow(bench)
  await page.waitForSelector(`${named('Polish draft')}:disabled`)
  await page.keyboard.type('Hi. Send it right now. Bye.')
  await select(page, 3, 23)
  // As browsers do that forget the selection of a box without the focus.
  await page.$eval('textarea#composer', (box) => {
    document.dispatchEvent(new Event('selectionchange'))
    box.blur()
    box.setSelectionRange(0, 0)
  })
  await press(page, 'Polish draft')
  await see(page, 'Selected 4 words: ')
  await see(page, '4 → 2 words')
  await page.waitForSelector(`${PANEL}:focus`)
  expect(await obstacles(page)).toEqual([])

  for (const [tone, chosen] of [
    ['Grammar only', ['Grammar only']],
    ['Warmer', ['Warmer']],
    ['Warmer', ['Shorter']],
    ['Clearer', ['Shorter', 'Clearer']],
  ] as const) {
    await page.locator(`${named('Tone')} ::-p-text(${tone})`).click()
    await expect.poll(() => texts(page, '[aria-pressed=true]')).toEqual(chosen)
  }
  await page.locator(`${PANEL} button::-p-text(Polish draft)`).click()
  await expect.poll(() => texts(page, 'h3')).toEqual(['Shorter', 'Clearer'])
  await pressText(page, 'Use clearer')
  await gone(page, PANEL)
  expect([await draftIn(page), await selected(page)]).toEqual(['Hi. clearer: Send Bye.', [17, 17]])

  await page.keyboard.down('Control')
  await page.keyboard.press('z')
  await expect.poll(() => draftIn(page)).toBe('Hi. Send it right now. Bye.')
  await page.keyboard.press('y')
  await page.keyboard.up('Control')
  await expect.poll(() => draftIn(page)).toBe('Hi. clearer: Send Bye.')

  await press(page, 'Polish draft')
  await page.waitForSelector(named('Shorter variant'))
  await page.type(`${PANEL} input`, 'Rhyme\n')
  await press(page, 'Edit custom')
  expect([await draftIn(page), await selected(page)]).toEqual(['custom: Hi.', [0, 11]])

  await press(page, 'Polish draft')
  await page.waitForSelector(named('Shorter variant'))
  await page.type('textarea#composer', '\n')
  await gone(page, PANEL)
})

test('a failure, a late reply, a changed draft and another chat all leave the draft as it is', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  await bench.patch(`/api/chats/${id}`, { title: 'Elsewhere' })
  await bench.ask(id, 'Hello')
  const page = await openWindow(bench)
  await pressText(page, 'New chat')
  await gone(page, '::-p-text(You said: Hello)')
  await page.locator('#composer').fill('First second')
  const late = Promise.withResolvers<void>()
  bench.model.answer = polishing
  bench.model.reply('Sorry.', (call) => ({ text: polishing(call), wait: late.promise }))
  await press(page, 'Polish draft')
  await see(page, 'did not return valid JSON. Your draft is unchanged.')
  await page.locator(`${PANEL} button::-p-text(Polish draft)`).click()
  await vi.waitUntil(() => bench.model.calls.length === 3)
  await page.keyboard.press('Escape')
  await gone(page, PANEL)
  await page.waitForSelector('#composer:focus')

  await select(page, 6, 12)
  await press(page, 'Polish draft')
  await see(page, 'shorter: second')
  const arrived = replyOf(page, '/api/writing/rewrite')
  late.resolve()
  await (await arrived).text()
  await page.locator('#composer').fill('First third')
  await pressText(page, 'Use shorter')
  await see(page, 'Your draft has changed. Copy the version instead.')
  expect(await draftIn(page)).toBe('First third')
  expect(await texts(page, 'blockquote')).toContain('shorter: second')

  await page.locator('nav ::-p-text(Elsewhere)').click()
  await gone(page, PANEL)
})
