/**
 * The whole interface in a real browser, on the real core:
 *
 *     await using bench = await start()
 *     const page = await openWindow(bench)
 *     await page.keyboard.type('Hello')
 */
import type { Page } from 'puppeteer-core'
import type { Bench } from '../start.ts'

/** The page that it opens is ready for typing. */
export async function openWindow(bench: Bench): Promise<Page> {
  const page = await bench.page()
  await page.waitForSelector('#composer:focus')
  return page
}

/** Answers a question as a person does, who reads it first: earlier clicks were meant for something else. */
export async function clickAnswer(page: Page, selector: string): Promise<void> {
  const button = await page.waitForSelector(selector)
  await new Promise((resolve) => setTimeout(resolve, 600))
  await button!.click()
}
