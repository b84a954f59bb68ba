import type { Page } from 'puppeteer-core'
import type { Bench } from '../../../start.ts'
import { named } from '../../window.ts'

/** Opens a tab of the settings by its row in the command palette. */
export async function openTab(page: Page, label: string): Promise<void> {
  await page.locator(named('Open command palette (Ctrl K)')).click()
  await page.waitForSelector('[role=combobox]:focus')
  await page.keyboard.type(`Open Settings: ${label}`)
  await page.locator(`[role=option] ::-p-text(${label})`).click()
  await page.waitForSelector(`${named('Settings sections')} [aria-current=true] ::-p-text(${label})`)
}

/** Waits for a text, also one that several elements write together. */
export const shows = (page: Page, text: string, within = 'body') =>
  page.waitForFunction(
    (text, within) => document.querySelector(within)?.textContent?.includes(text),
    {},
    text,
    within,
  )

/** Picks a value in the select of this field. */
export async function choose(page: Page, field: string, value: string): Promise<void> {
  const select = await page.waitForSelector(`::-p-xpath(//label[text()="${field}"]/select)`)
  await select!.select(value)
}

/** Holds back every save of the settings, until the returned function refuses them and the page has said so. */
export function holdSaves({ app }: Bench, page: Page): () => Promise<void> {
  const { handle } = app
  const held = Promise.withResolvers<void>()
  app.handle = async (req, res, address, who) => {
    if (req.method !== 'PUT' || address.pathname !== '/api/settings') return handle(req, res, address, who)
    await held.promise
    res.writeHead(500, { 'content-type': 'application/json' }).end('{"error":"The disk is full."}')
  }
  return async () => {
    held.resolve()
    await shows(page, 'The disk is full.')
    app.handle = handle
  }
}
