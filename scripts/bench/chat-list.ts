/** How soon the window answers a person who has two thousand chats. */
import type { Page } from 'puppeteer-core'
import { print } from './print.ts'
import { at } from './surroundings.ts'
import { addChat, answer, type BenchWindow, openWindow, question } from './window.ts'

const CHATS = 2000
const TIMES = 8
/** Milliseconds between two acts, in which the window comes to rest. */
const REST = 700

export async function benchChatList(): Promise<void> {
  await using window = await openWindow((app) => {
    for (let n = 0; n < CHATS; n++)
      addChat(app, `${n} ${n % 4 ? 'letters' : 'loaves'}`, [
        question(`q${n}`, 'How does it work out?'),
        answer(`a${n}`, 'It works **out** well.'),
      ])
  })
  const { page, model } = window
  model.answer = () => 'It works out well.'
  await starts(window)
  await page.evaluate(prepare)

  await measure(page, 'Typing in the filter', (n) => {
    const box = document.querySelector<HTMLInputElement>('#chat-list [type=search]')!
    box.focus()
    // Three in four chats go, and come back.
    document.execCommand(n % 2 ? 'delete' : 'insertText', false, 'v')
    return () => true
  })
  await measure(page, 'Opening a chat', openChat)
  await measure(page, 'Sending a message', (n) => {
    const text = `Message ${n}`
    const box = document.querySelector<HTMLElement>('#composer')!
    box.focus()
    document.execCommand('insertText', false, text)
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    return () =>
      [...document.querySelectorAll('.chat-bubble')].some(({ textContent }) => textContent === text)
  })
  const key = { 'x-brennic-token': window.app.token, 'content-type': 'application/json' }
  await page.evaluate((key) => Object.assign(globalThis, { key }), key)
  await measure(page, 'Renaming a chat', (n) => {
    const title = `Renamed ${n}`
    const id = document
      .querySelectorAll<HTMLElement>('.sidebar-row')
      [40 + n]!.dataset.dropTarget!.split(':')[1]
    const { key: headers } = globalThis as unknown as { key: Record<string, string> }
    void fetch(`/api/chats/${id}`, { method: 'PATCH', headers, body: JSON.stringify({ title }) })
    return () => !!document.querySelector(`.row[title="${title}"]`)
  })
}

/** Runs in the page. */
export const openChat = (n: number) => {
  const row = document.querySelectorAll<HTMLElement>('.sidebar-row .row')[n * 2 + 1]!
  row.click()
  return () => document.querySelector('h1')?.textContent === row.title
}

async function starts({ page }: BenchWindow): Promise<void> {
  await page.locator('.sidebar-row .row').click()
  await page.waitForSelector('.reply')
  await page.reload()
  await page.waitForSelector('.reply')
  const [first, whole] = await page.evaluate(() => [
    performance.getEntriesByName('first-contentful-paint')[0]!.startTime,
    performance.now(),
  ])
  const times = `first paint ${Math.round(first!)} ms, all there ${Math.round(whole!)} ms`
  print(`Starting the window with ${CHATS} chats`, times, '100 ms, 500 ms')
}

interface Timed {
  /** Milliseconds from the act to the frame that shows what it did. */
  taken: number
  longestTask: number
}

declare global {
  var timed: (act: () => () => boolean) => Promise<Timed>
}

/** Runs in the page. */
export function prepare(): void {
  const tasks: PerformanceEntry[] = []
  new PerformanceObserver((list) => void tasks.push(...list.getEntries())).observe({ type: 'longtask' })
  globalThis.timed = async (act) => {
    const start = performance.now()
    const isShown = act()
    const frame = () => new Promise((done) => requestAnimationFrame(done))
    do await frame()
    while (!isShown())
    // The next frame begins when this one has been shown.
    await frame()
    const taken = performance.now() - start
    await new Promise((done) => setTimeout(done, 300))
    const own = tasks.filter(({ startTime }) => startTime >= start).map(({ duration }) => duration)
    return { taken, longestTask: Math.max(0, ...own) }
  }
}

/** `act` runs in the page and returns whether what it did is to be seen. */
export async function measure(
  page: Page,
  what: string,
  act: (n: number) => () => boolean,
  wanted = '100 ms; 50 ms',
): Promise<void> {
  const all: Timed[] = []
  for (let n = 0; n < TIMES; n++) {
    all.push((await page.evaluate(`timed(() => (${act})(${n}))`)) as Timed)
    await new Promise((go) => setTimeout(go, REST))
  }
  const times = all.map(({ taken }) => Math.round(taken))
  const longest = Math.max(...all.map(({ longestTask }) => longestTask))
  const value = `${at(times, 0.5)} ms, at most ${at(times, 1)} ms; longest task ${longest ? `${longest} ms` : 'under 50 ms'}`
  print(`  ${what}`, value, wanted)
}
