/** How smoothly the window stays while a long answer streams into it, and how soon a long chat stands in it. */
import type { Page } from 'puppeteer-core'
import type { Chat } from '../../common/chats/chats.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { watch } from './frames.ts'
import { print } from './print.ts'
import { at } from './surroundings.ts'
import { addChat, answer, type BenchWindow, openWindow, question } from './window.ts'

const SECTIONS = 112
const ROWS = 500
const WORDS_A_SECOND = 600
/** Milliseconds between two pieces of the answer. */
const PACE = 40
const MESSAGES = 900
const KEY_EVERY = 120

export async function benchLongAnswer(): Promise<void> {
  const messages = Array.from({ length: MESSAGES }, (_, index) => message(index))
  const chats: Chat[] = []
  await using window = await openWindow((app) => {
    chats.push(addChat(app, 'A long chat', messages), addChat(app, 'An answer'), addChat(app, 'A table'))
  })
  const [long, mixed, table] = chats as [Chat, Chat, Chat]
  await openLong(window.page, long, `Opening a chat of ${MESSAGES} messages, the first one`)
  await stream(window, mixed, longAnswer(), 'one answer', 58)
  await stream(window, table, longTable(), `one table of ${ROWS} rows`, 57)
  await openLong(window.page, long, 'Opening the long chat once more')
}

async function stream(
  { app, model, page }: BenchWindow,
  chat: Chat,
  text: string,
  name: string,
  least: number,
) {
  const { id, title } = chat
  await show(page, title)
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
  const what = `${Math.round(text.length / 1000)} KB in ${name}, ${WORDS_A_SECOND} words a second`
  print(what, `${(frames / seconds).toFixed(1)} frames a second`, `at least ${least}`)
  print('  meanwhile the window is blocked for', `${Math.round(blocked)} ms`, 'less than 300 ms')
  const value = `${Math.round(at(keys, 0.5))} ms, 95 of 100 ${Math.round(at(keys, 0.95))} ms`
  print('  from a key to the next frame', value, '16 ms, 33 ms')
}

/** Opens a chat from the chat list, as the person does. */
async function show(page: Page, title: string): Promise<void> {
  await page.locator(`#chat-list button ::-p-text(${title})`).click()
  await page.waitForFunction((title) => document.querySelector('h1')?.textContent?.includes(title), {}, title)
}

async function openLong(page: Page, { title }: Chat, what: string): Promise<void> {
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
  print(what, `${Math.round(taken)} ms`, 'less than 500 ms')
}

function message(index: number): ChatMessage {
  const time = Date.now() - (MESSAGES - index) * 60_000
  return index % 2
    ? answer(`m${index}`, section(index), time)
    : question(`m${index}`, `Question ${index}: how does part ${index} of the plan work out?`, time)
}

const longAnswer = () => Array.from({ length: SECTIONS }, (_, index) => section(index)).join('\n\n')

const longTable = () =>
  ['| Drive | Size | Used | Notes |', '|---|---|---|---|']
    .concat(
      Array.from(
        { length: ROWS },
        (_, n) => `| Drive ${n} | ${n % 9} TB | ${n % 7} TB | rather **full** by now |`,
      ),
    )
    .join('\n')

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
