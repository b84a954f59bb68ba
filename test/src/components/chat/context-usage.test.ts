import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { ChatMessage } from '../../../../common/chats/messages.ts'
import { start } from '../../../start.ts'
import { openChat } from '../../window.ts'

const BAR = '[aria-label="Context usage"]'
const see = (page: Page, text: string) => page.waitForSelector(`${BAR} ::-p-text(${text})`)
const pressInBar = (page: Page, text: string) => page.locator(`${BAR} button::-p-text(${text})`).click()

test('older turns are summed up on request, and come back on request', async () => {
  await using bench = await start()
  const { store } = bench.app
  const chat = store.createChat({ provider: 'openrouter', id: 'fake/small-free' })
  for (let n = 0; n < 60; n++) {
    const about = { id: `m${n}`, createdAt: n }
    const message: ChatMessage =
      n % 2
        ? { ...about, role: 'assistant', status: 'done', model: chat.model, parts: [] }
        : { ...about, role: 'user', text: `Question ${n}. ${'word '.repeat(800)}`, attachments: [] }
    chat.messages.push(message)
  }
  store.saveChat(chat, true)
  const page = await openChat(bench, chat)

  const { used, pct } = await bench.get(`/api/chats/${chat.id}/context`)
  const percent = Math.min(100, Math.round(pct * 100))
  await see(page, `${Math.round(used / 1000)}k / 128k (${percent}%)`)
  await pressInBar(page, 'Checkpoints')
  await see(page, 'No checkpoints yet. Full history is preserved and searchable.')

  bench.model.reply('{"goal": "Find the fullest drive"}')
  await pressInBar(page, 'Compact now')
  await see(page, 'Compacted: checkpoint 1 saved')
  await see(page, '1 checkpoint')
  await see(page, 'Goal: Find the fullest drive')
  await pressInBar(page, 'Compact now')
  await see(page, 'Not compacted: there is nothing new since the last time')

  await pressInBar(page, 'Undo')
  await see(page, 'Compaction undone; full history restored')
  await see(page, 'no checkpoints')
  expect(await page.$$(`${BAR} [aria-label="Undo compaction"]`)).toEqual([])
})
