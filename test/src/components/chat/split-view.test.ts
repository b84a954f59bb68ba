import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { type Bench, start } from '../../../start.ts'
import { clickAnswer, named, openWindow, press } from '../../window.ts'

const until = <T>(fits: () => T) => vi.waitUntil(fits)

async function openTwo(bench: Bench): Promise<{ page: Page; ids: string[] }> {
  const ids = [(await bench.post('/api/chats')).id, (await bench.post('/api/chats')).id]
  await bench.patch(`/api/chats/${ids[0]}`, { title: 'First' })
  await bench.put('/api/settings', { split: { chatIds: ids, ratio: 0.9, focused: 0 } })
  return { page: await openWindow(bench), ids }
}

test('one text reaches both chats, and both answers arrive whole', async () => {
  await using bench = await start()
  const { page } = await openTwo(bench)
  const text = 'Many words that arrive side by side. '.repeat(40).trim()
  bench.model.reply({ text, pace: 2 }, { text, pace: 2 })
  await page.locator('::-p-text(Send to all)').click()
  await page.type(named('Pane 1 message box'), 'Hello')
  await page.keyboard.press('Enter')
  const answers = () =>
    page.$$eval('.chat-pane', (panes) => panes.map((pane) => pane.querySelector('.reply')?.textContent))
  await until(async () => (await answers()).every((answer) => answer === text))

  const ids = await page.$$eval('[id]', (all) => all.map(({ id }) => id))
  expect(ids).toHaveLength(new Set(ids).size)
  expect(await page.$('[data-pane-index="0"] #messages')).not.toBeNull()
})

test('the divider moves with keys and mouse, stops at its ends and is saved when it is let go', async () => {
  await using bench = await start()
  const { page } = await openTwo(bench)
  const share = () => page.$eval('[role=separator]', (divider) => divider.ariaValueNow)
  expect(await share()).toBe('70')
  await page.focus('[role=separator]')
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowRight')
  expect(await share()).toBe('32')
  await until(() => bench.app.store.settings.split.ratio === 0.32)

  const { x } = (await (await page.$('[role=separator]'))!.boundingBox())!
  await page.mouse.move(x + 4, 300)
  await page.mouse.down()
  await page.mouse.move(1400, 300, { steps: 10 })
  expect(await share()).toBe('70')
  expect(bench.app.store.settings.split.ratio).toBe(0.32)
  await page.mouse.up()
  await until(() => bench.app.store.settings.split.ratio === 0.7)
})

test('panes expand, show one at a time in a narrow window, take dropped chats and close', async () => {
  await using bench = await start()
  const third = await bench.post('/api/chats')
  const { page, ids } = await openTwo(bench)
  const shown = () =>
    page.$$eval('.chat-pane', (panes) =>
      panes.flatMap((pane, index) => (pane.checkVisibility() ? index : [])),
    )
  await press(page, 'Expand pane 2')
  expect(await shown()).toEqual([1])
  await page.locator(`.sidebar-row:has([aria-label="Open chat First"]) .row`).click()
  await until(async () => String(await shown()) === '0')
  await press(page, 'Restore pane 1')
  expect(await shown()).toEqual([0, 1])

  await page.setViewport({ width: 767, height: 800 })
  await page.locator(named('Show pane 1')).click()
  await until(async () => String(await shown()) === '0')
  await page.setViewport({ width: 1440, height: 920 })

  const drop = (id: string, pane: number) =>
    page.evaluate(
      (id, pane) => {
        const dataTransfer = new DataTransfer()
        dataTransfer.setData('text/plain', id)
        const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true })
        document
          .querySelector(`[data-pane-index="${pane}"] #messages, [data-pane-index="${pane}"]`)!
          .dispatchEvent(event)
      },
      id,
      pane,
    )
  const chats = () => bench.app.store.settings.split
  await drop('no chat at all', 1)
  await drop(ids[0], 1)
  await until(() => chats().focused === 1)
  expect(chats().chatIds).toEqual(ids)
  await drop(third.id, 1)
  await until(() => chats().chatIds[1] === third.id)

  await press(page, 'Close pane 1')
  await page.waitForSelector('.chat-split', { hidden: true })
  await expect.poll(() => chats().chatIds).toEqual([third.id])
})

test('in the smallest window a card stays whole, and stays put when the other pane is pressed', async () => {
  await using bench = await start()
  const { page, ids } = await openTwo(bench)
  await page.setViewport({ width: 900, height: 600 })
  const card = () =>
    page.$eval('.frame-approval', async (card) => {
      await Promise.all(card.getAnimations().map(({ finished }) => finished))
      return card.getBoundingClientRect().toJSON()
    })
  for (const pane of [1, 0]) {
    const path = join(bench.dir, `${pane}.txt`)
    bench.model.reply({ tools: [{ name: 'write_file', args: { path, content: 'Eggs' } }] }, 'Done.')
    await page.focus(named(`Pane ${pane + 1} message box`))
    await bench.post(`/api/chats/${ids[pane]}/send`, { text: 'Note it' })
    await page.waitForSelector('.frame-approval')
    const place = await card()
    expect([place.left >= 0, place.right <= 900, place.top >= 0]).toEqual([true, true, true])
    await page.focus(named(`Pane ${2 - pane} message box`))
    await page.waitForSelector(`[data-pane-index="${1 - pane}"] #composer`)
    expect(await card()).toEqual(place)
    await clickAnswer(page, `[data-pane-index="${pane}"] .activity button::-p-text(Allow)`)
    await bench.event('msg.done', ({ chatId }) => chatId === ids[pane])
    await page.waitForSelector('.frame-approval', { hidden: true })
  }
})
