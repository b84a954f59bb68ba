// biome-ignore-all lint/performance/useDomNodeTextContent: as it is seen, line by line
/**
 * The program's window in a real browser, and what a person does there: "type Hello", "key Control+k",
 * "click Copy code", "right-click photo.png", "double-click Kiel".
 */
import { setTimeout as sleep } from 'node:timers/promises'
import puppeteer, { type Browser, type Frame, type KeyInput, type Page } from 'puppeteer-core'
import { findChromium } from '../chromium.mjs'
import { type Program, until } from './program.ts'

const FLAGS = [
  '--no-sandbox',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--hide-scrollbars',
  '--force-prefers-reduced-motion',
]
/** Milliseconds after which a page that has not changed is taken for done. */
const SETTLED = 250
const LOOKS = 20

interface Windows {
  browser: Promise<Browser>
  free: Page[]
  /** Which chat a window opens stands in the settings, so one opens after the other. */
  opening: Promise<unknown>
}
const windowsOf = new WeakMap<Program, Windows>()

/** Opens a chat with messages in a window as after a fresh start, and gives what `look` finds there. */
export async function inChat<T>(
  program: Program,
  chat: string,
  look: (page: Page) => Promise<T>,
): Promise<T> {
  const windows = windowsOf.getOrInsertComputed(program, openBrowser)
  const page = windows.free.pop() ?? (await newWindow(await windows.browser))
  try {
    const opened = windows.opening.then(async () => {
      for (let open = ''; open !== chat; ) {
        await program.put('/api/settings', { split: { chatIds: [chat], ratio: 0.5, focused: 0 } })
        await page.goto(`${program.url}/?t=${program.token}`)
        // The message box is there before the settings are read.
        await page.waitForSelector('article')
        // In another window somebody may open a chat of theirs meanwhile.
        open = (await program.get('/api/state')).settings.split.chatIds[0]
      }
    })
    windows.opening = opened.catch(() => {})
    await opened
    await settled(page, () => document.body.innerText)
    return await look(page)
  } finally {
    windows.free.push(page)
  }
}

function openBrowser(program: Program): Windows {
  const browser = puppeteer.launch({
    executablePath: findChromium(),
    args: FLAGS,
    defaultViewport: { width: 1440, height: 920 },
  })
  const { quit } = program
  program.quit = async () => {
    await (await browser).close()
    await quit()
  }
  return { browser, free: [], opening: Promise.resolve() }
}

async function newWindow(browser: Browser): Promise<Page> {
  const page = await (await browser.createBrowserContext()).newPage()
  page.on('dialog', (dialog) => dialog.accept())
  await page.evaluateOnNewDocument(() => {
    const clicked = ({ target }: Event) => {
      document.documentElement.dataset.rightClicked = (target as Element).localName
    }
    addEventListener('contextmenu', clicked, true)
    Object.defineProperty(Navigator.prototype, 'onLine', { get: () => true })
    if (top === self && location.protocol === 'http:') localStorage.clear()
  })
  return page
}

/** Where a thing of this name is: a button first, else any text that begins so. */
const placeOf = (page: Page, name: string) =>
  page.evaluate((name) => {
    const shown = (selector: string) =>
      [...document.querySelectorAll<HTMLElement>(selector)].filter((one) => one.getClientRects().length)
    const nameOf = (one: any) =>
      (one.ariaLabel || one.title || one.alt || one.placeholder || one.innerText || '').trim()
    const buttons = shown('button, a, summary, input, textarea, [role=tab], [role=option], [role=menuitem]')
    const begins = (one: HTMLElement) => nameOf(one).startsWith(name)
    const found =
      buttons.find((one) => nameOf(one) === name) ??
      buttons.find(begins) ??
      shown('p, h1, h2, h3, li, td, th, img, span').find(begins)
    if (!found) return
    found.scrollIntoView({ block: 'center' })
    const { left, top, width, height } = found.getBoundingClientRect()
    return { x: left + Math.min(width / 2, 200), y: top + height / 2 }
  }, name)

export async function act(page: Page, gesture: string): Promise<void> {
  const [, verb, what] = /^(\S+) (.*)$/s.exec(gesture)!
  if (verb === 'type') await page.keyboard.type(what)
  else if (verb === 'key') {
    const keys = what.split('+') as KeyInput[]
    for (const key of keys) await page.keyboard.down(key)
    for (const key of keys.reverse()) await page.keyboard.up(key)
  } else {
    const { x, y } = await until(() => placeOf(page, what), `"${what}"`)
    await page.mouse.click(x, y, {
      button: verb === 'right-click' ? 'right' : 'left',
      count: verb === 'double-click' ? 2 : 1,
    })
  }
  await sleep(SETTLED)
}

/** What `read` finds in the page once it no longer changes. */
export async function settled<T>(page: Page | Frame, read: () => T, pause = SETTLED): Promise<T> {
  let last = ''
  let now = JSON.stringify(await page.evaluate(read))
  for (let looks = 0; looks < LOOKS && now !== last; looks++) {
    last = now
    await sleep(pause)
    now = JSON.stringify(await page.evaluate(read))
  }
  return JSON.parse(now)
}

/** What a person sees of it afterwards. */
export const seen = (page: Page) =>
  settled(page, () => {
    const at = document.activeElement as HTMLElement
    const words = (one: HTMLElement) =>
      (one.ariaLabel || one.innerText || '').trim().replace(/\s+/g, ' ').slice(0, 60)
    const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)]
    const open = all('[role=dialog], [role=alertdialog], [role=menu], [role=listbox]')
      .filter((one) => one.getClientRects().length)
      .map(words)
    const told = new Set(all('[class*=toast]').map(words))
    const { rightClicked } = document.documentElement.dataset
    return [
      `message box: ${document.querySelector<HTMLTextAreaElement>('#composer')?.value ?? 'none'}`,
      `focus: ${at.localName} ${at === document.body ? '' : words(at)}`,
      open.length && `open: ${open.join(', ')}`,
      told.size && `told: ${[...told].join(', ')}`,
      rightClicked && `right-clicked: ${rightClicked}`,
    ]
      .filter(Boolean)
      .join('\n')
  })

/** A chat with one answer in which there is much to click, and a photo. */
const ANSWER = `Here it is:\n\n\`\`\`js\nconsole.log(1)\n\`\`\`\n\n${'A long text follows. '.repeat(60)}\n\n- [ ] milk\n- [ ] eggs\n\n| A | B |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |`
const PHOTO =
  'iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGP4z8CABzGMSjNQAwBPtgNhFGgwgQAAAABJRU5ErkJggg=='

/** Does these things there, and tells what was sent and what is seen then. */
export async function handsIn(program: Program, gestures: string[], name: string): Promise<string> {
  const photo = await program.upload('photo.png', Buffer.from(PHOTO, 'base64'))
  const { chat } = await program.turn(`Show me code, for ${name}`, [ANSWER], { files: [photo.id] })
  return inChat(program, chat, async (page) => {
    for (const gesture of gestures) await act(page, gesture)
    const what = await seen(page)
    const { messages } = await program.get(`/api/chats/${chat}`)
    const sent = messages.filter((one: { role: string }) => one.role === 'user').slice(1)
    return `sent: ${sent.map((one: { text: string }) => one.text).join(' | ') || 'nothing'}\n${what}`
  })
}
