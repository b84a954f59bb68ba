import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats.ts'
import { type Bench, start } from '../../start.ts'
import { builtWindow } from '../window.ts'

const open = builtWindow()

const PATIENCE = 30_000
/** Components around one message. */
const HANDFUL = 60

const named = (name: string) => `[aria-label="${name}"]`
const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`, { timeout: PATIENCE })
const until = <T>(fits: () => T) => vi.waitUntil(fits, { timeout: PATIENCE, interval: 10 })
const typed = (page: Page) => page.$eval('#composer:focus', (box) => (box as HTMLTextAreaElement).value)

async function say(page: Page, text: string): Promise<void> {
  await page.focus('#composer')
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** Ends the event streams and refuses new ones; everything else goes on. */
function cutEvents({ app }: Bench) {
  const { handle } = app
  const cut = {
    attempts: 0,
    mend() {
      app.handle = handle
    },
  }
  app.handle = async (req, res, url, who) => {
    if (url.pathname !== '/api/events') return handle(req, res, url, who)
    cut.attempts++
    res.writeHead(503).end()
  }
  for (const client of app.events.clients.keys()) client.destroy()
  return cut
}

test('ten seconds without events lose nothing typed or open, not even a private chat', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  const page = await open(bench)
  await page.locator(named('Private chat')).click()
  await see(page, 'Private mode')
  bench.model.reply('Only you and me.', 'Still the two of us.')
  await say(page, 'Who is here?')
  await see(page, 'Only you and me.')

  const cut = cutEvents(bench)
  await see(page, 'Reconnecting…')
  await say(page, 'And now?')
  await page.keyboard.type('Half a thought')
  await see(page, 'And now?')
  await bench.patch(`/api/chats/${id}`, { title: 'Renamed meanwhile' })
  // The seventh attempt comes after more than ten seconds.
  await until(() => cut.attempts === 6)
  await page.keyboard.type(' more')
  cut.mend()

  await see(page, 'Still the two of us.')
  await see(page, 'Renamed meanwhile')
  expect(await page.$$eval('article', (all) => all.length)).toBe(4)
  expect(await typed(page)).toBe('Half a thought more')
  expect(await page.$(named('Private mode'))).not.toBeNull()
})

test('switching between two streaming chats shows each to the letter', async () => {
  await using bench = await start()
  const page = await open(bench)
  const texts = ['first', 'second'].map((word) => `${word} word `.repeat(300).trim())
  bench.model.reply({ text: texts[0], pace: 8 }, { text: texts[1], pace: 8 })
  const ids: string[] = []
  for (const title of ['First', 'Second']) {
    const { id }: Chat = await bench.post('/api/chats')
    ids.push(id)
    await bench.patch(`/api/chats/${id}`, { title })
    await bench.post(`/api/chats/${id}/send`, { text: 'Go on' })
  }

  const shown = () => page.evaluate(() => document.querySelector('article .md')?.textContent ?? '')
  const show = async (turn: number) => {
    await page.locator(named(`Open chat ${turn % 2 ? 'Second' : 'First'}`)).click()
    await until(async () => (await shown()).startsWith(turn % 2 ? 'second' : 'first'))
  }
  let turns = 0
  for (; ids.every((id) => bench.app.chats.isBusy(id)); turns++) {
    await show(turns)
    const text = await shown()
    expect(texts[turns % 2].startsWith(text), `turn ${turns}: ${text}`).toBe(true)
  }
  expect(turns).toBeGreaterThan(2)
  for (const turn of [turns, turns + 1]) {
    await show(turn)
    await until(async () => (await shown()) === texts[turn % 2])
  }
})

/** Counts the components that React draws in each of its passes. */
function countDrawn(): void {
  interface Fiber {
    tag: number
    flags: number
    child: Fiber | null
    sibling: Fiber | null
    alternate: Fiber | null
  }
  const COMPONENTS = [0, 1, 11, 14, 15]
  const WORKED = 1
  const count = (fiber: Fiber): number => {
    const before = fiber.alternate
    let drawn = COMPONENTS.includes(fiber.tag) && (!before || fiber.flags & WORKED) ? 1 : 0
    if (fiber.child !== before?.child)
      for (let child = fiber.child; child; child = child.sibling) drawn += count(child)
    return drawn
  }
  const passes: number[] = []
  Object.assign(window, {
    passes,
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_: number, root: { current: Fiber }) => passes.push(count(root.current)),
      onCommitFiberUnmount() {},
    },
  })
}

test('with two thousand chats in the list, a streamed word redraws a handful of components', async () => {
  await using bench = await start()
  const { store } = bench.app
  for (let n = 0; n < 2000; n++) store.saveChat(store.createChat(store.settings.chatModel))
  const page = await open(bench)
  await page.evaluateOnNewDocument(countDrawn)
  await page.reload()
  await page.waitForFunction(() => document.querySelectorAll('.chat-row').length === 2000)
  bench.model.reply({ text: 'word '.repeat(20_000), pace: 20 })
  await say(page, 'Go on')
  await page.waitForSelector('article .md')

  const passes = () => page.evaluate(() => (window as unknown as { passes: number[] }).passes)
  const latest = async () => (await passes()).slice(-30)
  expect(Math.max(...(await passes()))).toBeGreaterThan(2000)
  // The list changes once more while the answer begins.
  await until(async () => Math.max(...(await latest())) < HANDFUL)
  expect(Math.max(...(await latest()))).toBeGreaterThan(0)
  await bench.post(`/api/chats/${(await bench.get('/api/state')).busy[0]}/stop`)
})
