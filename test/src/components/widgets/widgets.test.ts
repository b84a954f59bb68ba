import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Bench, start } from '../../../start.ts'

let distDir: string

beforeAll(async () => {
  distDir = await mkdtemp(join(tmpdir(), 'brennic-widgets-'))
  await build({
    root: join(import.meta.dirname, '..', 'page'),
    configFile: join(import.meta.dirname, '..', '..', '..', '..', 'vite.config.ts'),
    logLevel: 'error',
    build: { outDir: distDir, emptyOutDir: true },
  })
})
afterAll(() => rm(distDir, { recursive: true }))

async function open(bench: Bench): Promise<Page> {
  bench.app.distDir = distDir
  const page = await bench.page('/')
  await page.waitForSelector('.switch')
  return page
}

const click = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click()
const focused = (page: Page) =>
  page.evaluate(() => {
    const { ariaLabel, textContent, tagName } = document.activeElement as HTMLElement
    return ariaLabel || textContent || tagName
  })
const dialogs = (page: Page) => page.$$eval('.dialog h2', (all) => all.map((title) => title.textContent))

test('a dialog keeps the focus and gives it back; Escape closes one thing at a time', async () => {
  await using bench = await start()
  const page = await open(bench)
  await click(page, 'Edit project')
  expect(await focused(page)).toBe('INPUT')
  const order: string[] = []
  for (let stop = 0; stop < 5; stop++) {
    await page.keyboard.press('Tab')
    order.push(await focused(page))
  }
  expect(order).toEqual(['Edit note', 'Delete', 'Save', 'Close', 'INPUT'])

  await click(page, 'Edit note')
  await click(page, 'Delete')
  expect(await dialogs(page)).toEqual(['Edit project', 'Delete this project?'])
  await page.keyboard.press('Escape')
  expect(await dialogs(page)).toEqual(['Edit project'])
  expect(await focused(page)).toBe('Delete')
  expect(await page.$('::-p-text(Editing the note)')).not.toBeNull()
  await page.keyboard.press('Escape')
  expect(await page.$('::-p-text(Editing the note)')).toBeNull()
  await page.keyboard.press('Escape')
  expect(await dialogs(page)).toEqual([])
  expect(await focused(page)).toBe('Edit project')
})

test('a switch without a value is off, and its text turns it on', async () => {
  await using bench = await start()
  const page = await open(bench)
  const state = () => page.$eval('.switch', (one) => one.ariaChecked)
  expect(await state()).toBe('false')
  await page.locator('::-p-text(Speaks each finished answer)').click()
  expect(await state()).toBe('true')
})
