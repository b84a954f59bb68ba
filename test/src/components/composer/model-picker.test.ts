import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { openWindow } from '../../window.ts'

const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))

test('a model is found and chosen with the keys alone; Escape closes only the list', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await page.focus('[aria-label="Chat model: Crouton Alpha. Change model"]')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[aria-label="Search models"]:focus')
  await page.waitForSelector('::-p-aria([name="Use Small Free"])')
  // Nothing cuts it off, although the bar of its button scrolls.
  expect(await page.$eval('.model-list', (list) => !!list.closest(':popover-open'))).toBe(true)

  await page.keyboard.press('Escape')
  expect(await focused(page)).toBe('Chat model: Crouton Alpha. Change model')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[aria-label="Search models"]:focus')
  await page.keyboard.type('fake/')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[aria-label="Chat model: Small Free. Change model"]:focus')

  await page.focus('#composer')
  await page.keyboard.type('Who are you?')
  await page.keyboard.press('Enter')
  await bench.event('msg.done')
  expect(bench.model.calls[0].body.model).toBe('fake/small-free')
})
