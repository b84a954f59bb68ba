/** How smoothly the window stays while a long answer streams into it, and how soon a long chat stands in it. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { build } from 'vite'
import type { Chat } from '../../common/chats.ts'
import type { ChatMessage } from '../../common/messages.ts'
import { createApp } from '../../core/app.ts'
import { config } from '../../core/config.ts'
import { fakeBridge } from '../../test/fakes/bridge.ts'
import { startModelServer } from '../../test/fakes/model-server.ts'
import { findChromium } from '../chromium.mjs'
import { print } from './answers.ts'

const SECTIONS = 112
const WORDS_A_SECOND = 600
/** Milliseconds between two pieces of the answer. */
const PACE = 40
const MESSAGES = 900
const KEY_EVERY = 120
const ROOT = join(import.meta.dirname, '..', '..')

export async function benchLongAnswer(): Promise<void> {
  const dir = await mkdtemp(join(tmpdir(), 'brennic-bench-'))
  const distDir = join(dir, 'interface')
  await build({ root: ROOT, logLevel: 'error', build: { outDir: distDir } })
  const model = await startModelServer()
  config.openrouterApi = model.url
  const app = await createApp({ dataDir: join(dir, 'data'), bridge: fakeBridge(), distDir, port: 0 })
  app.store.setSecret('openrouterKey', 'bench')
  const [long, short] = [newChat('A long chat'), newChat('An answer')]
  long.messages = Array.from({ length: MESSAGES }, (_, index) => message(index))
  for (const chat of [long, short]) app.store.saveChat(chat, true)
  const browser = await puppeteer.launch({
    executablePath: findChromium(),
    args: ['--disable-gpu', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    defaultViewport: { width: 1440, height: 920 },
  })
  try {
    const page = await browser.newPage()
    await page.goto(`${app.baseUrl}/?t=${app.token}`)
    await page.waitForSelector('#composer')
    await stream(page, short)
    await openChat(page, long)
  } finally {
    await browser.close()
    await app.shutdown()
    await model.close()
    await rm(dir, { recursive: true, force: true })
  }

  function newChat(title: string): Chat {
    const chat = app.store.createChat({ provider: 'openrouter', id: 'stealth/crouton-alpha' })
    chat.title = title
    return chat
  }

  async function stream(page: Page, { id, title }: Chat): Promise<void> {
    await show(page, title)
    const text = longAnswer()
    const words = text.match(/\S+\s*/g)!
    const size = (WORDS_A_SECOND * PACE) / 1000
    const pieces = Array.from({ length: Math.ceil(words.length / size) }, (_, index) =>
      words.slice(index * size, (index + 1) * size).join(''),
    )
    model.reply({ text: pieces, pace: PACE })
    await page.focus('#composer')
    await page.evaluate(watch)
    const headers = { 'x-brennic-token': app.token, 'content-type': 'application/json' }
    const body = JSON.stringify({ text: 'Tell me everything.', toolsOn: false })
    await fetch(`${app.baseUrl}/api/chats/${id}/send`, { method: 'POST', headers, body })
    const isBusy = () => app.chats.isBusy(id)
    while (isBusy()) {
      await page.keyboard.type('a')
      await new Promise((go) => setTimeout(go, KEY_EVERY))
    }
    const { frames, blocked, keys, seconds } = await page.evaluate(() => globalThis.watched())
    const what = `${Math.round(text.length / 1000)} KB at ${WORDS_A_SECOND} words a second`
    print(what, `${(frames / seconds).toFixed(1)} frames a second`, 'at least 58')
    print('  meanwhile the window is blocked for', `${Math.round(blocked)} ms`, 'less than 300 ms')
    keys.sort((a, b) => a - b)
    const at = (share: number) => Math.round(keys[Math.floor((keys.length - 1) * share)])
    print('  from a key to the next frame', `${at(0.5)} ms, 95 of 100 ${at(0.95)} ms`, '16 ms, 33 ms')
  }
}

/** Opens a chat from the chat list, as the person does. */
async function show(page: Page, title: string): Promise<void> {
  await page.locator(`#chat-list button ::-p-text(${title})`).click()
  await page.waitForFunction((title) => document.querySelector('h1')?.textContent?.includes(title), {}, title)
}

async function openChat(page: Page, { title }: Chat): Promise<void> {
  const button = await page.waitForSelector(`#chat-list button ::-p-text(${title})`)
  const taken = await button!.evaluate(
    (button, count) =>
      new Promise<number>((done) => {
        const start = performance.now()
        const look = () => {
          if (document.querySelectorAll('#messages article').length < count) requestAnimationFrame(look)
          // A frame that comes after this one has been shown.
          else requestAnimationFrame(() => setTimeout(() => done(performance.now() - start)))
        }
        ;(button.closest('button') ?? (button as HTMLElement)).click()
        look()
      }),
    MESSAGES,
  )
  print(`Opening a chat of ${MESSAGES} messages`, `${Math.round(taken)} ms`, 'less than 500 ms')
}

interface Watched {
  frames: number
  /** Task time beyond 50 ms, which is when a person notices. */
  blocked: number
  /** From each key to the next frame. */
  keys: number[]
  seconds: number
}

declare global {
  var watched: () => Watched
}

/** Runs in the page. */
function watch(): void {
  const start = performance.now()
  const seen = { frames: 0, blocked: 0, keys: [] as number[] }
  const count = () => {
    seen.frames++
    requestAnimationFrame(count)
  }
  requestAnimationFrame(count)
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) seen.blocked += duration - 50
  }).observe({ type: 'longtask' })
  addEventListener(
    'keydown',
    ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => seen.keys.push(performance.now() - timeStamp))),
    true,
  )
  globalThis.watched = () => ({ ...seen, seconds: (performance.now() - start) / 1000 })
}

function message(index: number): ChatMessage {
  const createdAt = Date.now() - (MESSAGES - index) * 60_000
  if (index % 2 === 0) {
    const text = `Question ${index}: how does part ${index} of the plan work out?`
    return { id: `m${index}`, role: 'user', text, attachments: [], createdAt }
  }
  return {
    id: `m${index}`,
    role: 'assistant',
    parts: [{ type: 'text', text: section(index) }],
    model: { provider: 'openrouter', id: 'stealth/crouton-alpha' },
    createdAt,
    status: 'done',
  }
}

const longAnswer = () => Array.from({ length: SECTIONS }, (_, index) => section(index)).join('\n\n')

/** Something of everything that an answer is made of. */
const section = (number: number) => `## Part ${number}: how fast it grows

It fills up as $U(t) = U_0 + g_{${number}}\\,t$, so $t = \\frac{0.9\\,S - U_0}{g_{${number}}}$ weeks are left. Below a tenth of free space **writing slows down**, as \`smartctl\` shows.

- Measure what is used, once a week
- Note it beside the *size* of the drive

\`\`\`ts
// How many weeks are left
const free = 0.9 * size - used
return free > 0 ? Math.floor(free / ${number}) : 0
\`\`\`

| Drive | Size | Used | Weeks |
|---|---|---|---|
| Archive ${number} | 4 TB | 3.3 TB | 8 |
| Photos ${number} | 8 TB | 4.9 TB | 43 |`
