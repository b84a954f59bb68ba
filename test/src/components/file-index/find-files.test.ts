import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { configure } from '../../../config.ts'
import { homeWith } from '../../../core/file-index/home.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { gone, named, openWindow, press, pressText, replyOf, say, see } from '../../window.ts'

const names = (page: Page) =>
  page.$$eval('.file-index-name > b', (all) => all.map((name) => name.textContent))
const pressInDialog = (page: Page, text: string) =>
  page.locator(`[role=dialog] button::-p-text(${text})`).click()

/** The window comes first: its browser must not start in a home that is about to be removed. */
async function withFiles(bench: Bench, ...files: string[]) {
  const page = await openWindow(bench)
  const home = await homeWith(...files)
  for (const [at, file] of files.entries()) utimesSync(join(home, file), 1e9 - at, 1e9 - at)
  return { page, home }
}

async function openDialog(page: Page) {
  await page.keyboard.down('Control')
  await page.keyboard.down('Shift')
  await page.keyboard.press('KeyF')
  await page.keyboard.up('Shift')
  await page.keyboard.up('Control')
  await page.waitForSelector(`${named('Find files')}:focus`)
}

test('a file is found in spite of a typo, opened, shown, excluded and attached', async () => {
  await using bench = await start()
  const { page, home } = await withFiles(bench, 'notes.md', 'tax/invoice2024.txt', 'tax/photo.png')
  await bench.app.fileIndex!.rebuild()
  await openDialog(page)
  await expect.poll(() => names(page)).toEqual(['notes.md', 'invoice2024.txt', 'photo.png'])
  expect(await obstacles(page)).toEqual([])
  for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter'] as const)
    await page.keyboard.press(key)
  await expect.poll(() => bench.bridge.opened).toEqual([join(home, 'tax/photo.png')])
  await press(page, 'Show in folder photo.png')
  await expect.poll(() => bench.bridge.opened[1]).toBe(join(home, 'tax'))
  await press(page, 'Exclude photo.png from Find Files')
  await expect.poll(() => names(page)).toEqual(['notes.md', 'invoice2024.txt'])

  await pressInDialog(page, 'Folders')
  await expect.poll(() => names(page)).toEqual(['tax'])
  await pressInDialog(page, 'Documents')
  await page.select(named('Time range'), '1')
  await see(page, 'No recent files yet')
  await page.select(named('Time range'), '0')
  await page.type(named('Find files'), 'invocie2024')
  await expect.poll(async () => (await names(page))[0]).toBe('invoice2024.txt')
  await press(page, 'Attach invoice2024.txt to chat')
  await see(page, 'Attached invoice2024.txt to your next message')
  await gone(page, named('Find files'))
  await say(page, 'Read it')
  await bench.event('msg.done')
  expect(JSON.stringify(bench.model.calls[0].body.messages)).toContain('This is tax/invoice2024.txt')
})

test('a paused build can be stopped, a finished one fills the list, and a private chat keeps its file off the disk', async () => {
  configure({ fileIndexPoll: 5, fileIndexHurry: 0 })
  await using bench = await start()
  const { page } = await withFiles(bench, 'diary.txt')
  const { promise: wait, resolve: release } = Promise.withResolvers<void>()
  bench.model.reply({ text: 'Done.', wait })
  await bench.post(`/api/chats/${(await bench.post('/api/chats')).id}/send`, { text: 'Hello' })
  await pressText(page, 'Private')
  await page.waitForSelector('.composer-private')
  await press(page, 'Find Files')
  await pressInDialog(page, 'Rebuild index')
  await see(page, 'Paused while you work')
  await pressInDialog(page, 'Stop indexing')
  await gone(page, '::-p-text(Paused while you work)')
  release()
  await press(page, 'Refresh index')

  const upload = replyOf(page, '/api/files/attach')
  await press(page, 'Attach diary.txt to chat')
  expect(await (await upload).json()).toMatchObject({ name: 'diary.txt', private: true })
})
