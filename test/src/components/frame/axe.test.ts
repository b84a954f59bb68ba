import { source } from 'axe-core'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { named, openChat } from '../../window.ts'

declare const axe: typeof import('axe-core')

/** What the keyboard cannot reach, and what stands in a list box that must not. */
const RULES = ['scrollable-region-focusable', 'aria-required-children']

async function violations(page: Page): Promise<string[]> {
  await page.evaluate(source)
  const found = await page.evaluate(async (runOnly) => (await axe.run({ runOnly })).violations, RULES)
  return found.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target}`))
}

test('boxes that scroll take the focus, and list boxes hold only options', async () => {
  await using bench = await start()
  const chat = await bench.post('/api/chats')
  bench.model.reply(`\`\`\`ts\n${'const eggs = 3; '.repeat(40)}\n\`\`\``)
  await bench.ask(chat.id, 'Eggs?')
  void bench.app.approvals.request({ tool: 'write_note', risk: 'write', args: { text: 'Eggs '.repeat(400) } })
  const page = await openChat(bench, chat)
  await page.waitForSelector('.reply-code')
  await page.waitForSelector('.frame-approval pre')
  for (const opens of ['[aria-label^="Chat model:"]', named('Open command palette (Ctrl K)')]) {
    await page.locator(opens).click()
    await page.waitForSelector('[role=option]')
    expect(await violations(page), opens).toEqual([])
    await page.keyboard.press('Escape')
  }
})
