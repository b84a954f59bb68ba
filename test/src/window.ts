/**
 * The whole interface in a real browser, on the real core:
 *
 *     await using bench = await start()
 *     const page = await openWindow(bench)
 *     await page.keyboard.type('Hello')
 */
import type { Page } from 'puppeteer-core'
import type { Bench } from '../start.ts'

/** Opens a window that is ready for typing. */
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

interface DoubleClick {
  /** Milliseconds from one click to the next, however long the page takes meanwhile. */
  apart?: number
  /** Where on the element, in pixels from its end. Without it, in the middle. */
  fromEnd?: number
}

/** Clicks twice in one place. `changed` waits for what the first click does: something else may lie there by the second. */
export async function doubleClick(
  page: Page,
  selector: string,
  changed: () => Promise<unknown> = async () => {},
  { apart = 150, fromEnd }: DoubleClick = {},
): Promise<void> {
  const button = await page.locator(selector).waitHandle()
  await button.scrollIntoView()
  const box = (await button.boundingBox())!
  const place = { x: box.x + box.width - (fromEnd ?? box.width / 2), y: box.y + box.height / 2 }
  const devtools = await page.createCDPSession()
  const start = Date.now()
  const click = async (clickCount: number, at: number) => {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const event = { type, ...place, button: 'left', clickCount, timestamp: at / 1000 } as const
      await devtools.send('Input.dispatchMouseEvent', event)
    }
  }
  await click(1, start)
  await changed()
  await click(2, start + apart)
  await devtools.detach()
}

/** Opens the window on a chat. */
export async function openChat(bench: Bench, { id }: { id: string }): Promise<Page> {
  await bench.put('/api/settings', { split: { chatIds: [id], ratio: 0.5, focused: 0 } })
  return openWindow(bench)
}

/** Sends a message as a person does. */
export async function say(page: Page, text: string): Promise<void> {
  await page.focus('#composer')
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** What stands in the message box. */
export const draftIn = (page: Page) => page.$eval('#composer', (box) => (box as HTMLTextAreaElement).value)

export const named = (name: string) => `[aria-label="${name}"]`
export const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`)
/** What a screen reader is told. */
export const said = (page: Page, text: string, timeout?: number) =>
  page.waitForSelector(`.sr-only[role=status]::-p-text(${text})`, { timeout })
export const gone = (page: Page, selector: string) => page.waitForSelector(selector, { hidden: true })
/** Not what only a screen reader still finds of a panel that has just closed. */
export const press = (page: Page, name: string) => page.locator(`${named(name)}:not(.sr-only *)`).click()
/** Also where the name is the button's own text. */
export const pressNamed = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"])`).click()
export const pressText = (page: Page, text: string) => page.locator(`button::-p-text(${text})`).click()

/** Takes the network away or gives it back. Only the page hears of that, and tells the core. */
export const setNetwork = (page: Page, isThere: boolean) =>
  page.evaluate((value) => {
    Object.defineProperty(navigator, 'onLine', { value, configurable: true })
    dispatchEvent(new Event(value ? 'online' : 'offline'))
  }, isThere)

/** What comes of a POST that is under way: at once, or later from an address of its own. */
export const replyOf = (page: Page, path: string) =>
  page.waitForResponse((reply) => {
    const { pathname } = new URL(reply.url())
    const isLate = pathname.startsWith('/api/replies/')
    return reply.status() !== 202 && (isLate || (pathname === path && reply.request().method() === 'POST'))
  })
