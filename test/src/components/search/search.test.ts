import { expect, test, vi } from 'vitest'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, pressText, see } from '../../window.ts'

const DIALOG = named('Universal search')

test('a hit opens where it lives, and its query is remembered once', async () => {
  await using bench = await start()
  bench.model.answer = 'Noted.'
  const { id } = await bench.post('/api/chats')
  await bench.ask(id, 'When does the ferry leave the harbour?')
  await bench.patch(`/api/chats/${id}`, { title: 'Travel' })
  await bench.upload('harbour.png', 'pixels')
  const page = await openWindow(bench)
  async function search(text: string): Promise<void> {
    await page.locator(`.sidebar ${named('Search everything')}`).click()
    await page.waitForSelector(`${DIALOG} input:focus`)
    await page.keyboard.type(text)
  }

  // The index is read while the person types the first letters.
  const find = vi.spyOn(bench.app.search, 'find')
  await search('')
  await expect.poll(() => find.mock.calls.length).toBe(1)

  // The picture scores higher, but chats stand first.
  await page.keyboard.type('harbour')
  await page.waitForSelector('[aria-selected=true] mark::-p-text(harbour)')
  expect(await obstacles(page)).toEqual([])
  await page.keyboard.press('Enter')
  await page.waitForSelector('[data-tinted] ::-p-text(When does the ferry)')

  await search('harbour')
  await see(page, 'harbour.png')
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  await page.waitForSelector('[role=dialog] img[alt="harbour.png"]')
  await page.keyboard.press('Escape')

  await search('')
  await see(page, 'Recent searches')
  expect(await page.$$(`${DIALOG} .row`)).toHaveLength(1)
  await page.locator(`${DIALOG} .row`).click()
  await pressText(page, 'Playbooks')
  await see(page, 'No results for “harbour”.')
  await page.keyboard.press('Escape')
  await gone(page, DIALOG)
})
