import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import type { RiskName } from '../../../../common/tools.ts'
import { IS_WIN } from '../../../../core/system/platform.ts'
import { type Bench, start } from '../../../start.ts'
import { clickAnswer, openWindow } from '../../window.ts'

const named = (name: string) => `[aria-label="${name}"]`
const see = (page: Page, text: string) => page.waitForSelector(`::-p-text(${text})`)
const gone = (page: Page, selector: string) => page.waitForSelector(selector, { hidden: true })
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.id)

async function pressKeys(page: Page, combo: string): Promise<void> {
  const keys = combo.split('+') as KeyInput[]
  for (const key of keys) await page.keyboard.down(key)
  for (const key of keys.toReversed()) await page.keyboard.up(key)
}

/** Asks the person, as a tool does. */
const ask = ({ app }: Bench, tool: string, risk: RiskName = 'write') =>
  app.approvals.request({ tool, risk, args: { tool } })

test('questions are answered by mouse and keyboard, and vanish in every window', async () => {
  await using bench = await start()
  const early = ask(bench, 'write_note')
  const page = await openWindow(bench)
  const other = await openWindow(bench)

  const rest = [ask(bench, 'send_form', 'submit'), ...['a', 'b', 'c'].map((tool) => ask(bench, tool))]
  await see(page, 'Approve all 4')
  const titles = () => page.$$eval('[role=alertdialog] strong', (all) => all.map((one) => one.textContent))
  await expect.poll(titles).toEqual(['Allow write note?', 'Submit this form?', 'Allow a?', 'Allow b?'])
  const listed = () => page.$$eval('.frame-approve-all li', (all) => all.map((one) => one.textContent))
  expect(await listed(), 'also the one without a card, and each line by itself').toEqual([
    'Allow write note? {\n  "tool": "write_note"\n}',
    ...['a', 'b', 'c'].map((tool) => `Allow ${tool}? {\n  "tool": "${tool}"\n}`),
  ])

  // In a low window too, the questions cover neither the chat's header nor the message box.
  await page.setViewport({ width: 900, height: 600 })
  const overhang = () =>
    page.evaluate(() => {
      const [cards, list] = ['.frame-approvals', '#messages'].map((part) =>
        document.querySelector(part)!.getBoundingClientRect(),
      )
      return Math.max(list.top - cards.top, cards.bottom - list.bottom)
    })
  await expect.poll(overhang).toBeLessThan(1)
  const canAnswer = () =>
    page.evaluate(() => {
      const { left, bottom } = document
        .querySelector('.frame-approval footer button')!
        .getBoundingClientRect()
      return !!document.elementFromPoint(left + 9, bottom - 2)?.closest('.frame-approval footer')
    })
  await expect.poll(canAnswer).toBe(true)
  await page.setViewport({ width: 1440, height: 920 })

  await clickAnswer(page, named('Trust b from now on'))
  expect(await rest[2]).toBe('allow')
  await gone(other, named('Approval needed: b'))
  await expect.poll(titles).toEqual(['Allow write note?', 'Submit this form?', 'Allow a?', 'Allow c?'])

  await page.focus(`${named('Approval needed: a')} button:last-child`)
  await page.keyboard.press('Enter')
  expect(await rest[1]).toBe('deny')

  // The question is within reach also while a dialog lies over the window.
  await pressKeys(page, 'Control+k')
  await page.waitForSelector('[role=combobox]:focus')
  await pressKeys(page, 'Shift+Tab')
  await page.waitForSelector('.frame-peek:focus')
  await clickAnswer(page, '::-p-text(Approve all 2)')
  expect(await Promise.all([early, rest[3]])).toEqual(['allow', 'allow'])
  await gone(other, named('Approval needed: c'))
  await expect.poll(titles).toEqual(['Submit this form?'])
})

test('a click answers only the question that was read', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const read = ask(bench, 'a')
  await page.waitForSelector(named('Approval needed: a'))
  // The newest question takes the place of the one before it, below the mouse that is about to click.
  const stray = page.evaluate(
    (card) =>
      new Promise<void>((resolve) => {
        const look = () => {
          const allow = document.querySelector(`${card} footer button`)
          if (!allow) return
          observer.disconnect()
          allow.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
          resolve()
        }
        const observer = new MutationObserver(look)
        observer.observe(document.body, { childList: true, subtree: true })
        look()
      }),
    named('Approval needed: b'),
  )
  const unread = ask(bench, 'b')
  await stray
  await clickAnswer(page, `${named('Approval needed: a')} footer button`)
  expect(await read).toBe('allow')
  // Its card goes a moment later, and that moves the other one.
  await gone(page, named('Approval needed: a'))
  await clickAnswer(page, `${named('Approval needed: b')} footer button:last-child`)
  expect(await unread).toBe('deny')
})

test('a question shows a command as it runs, whatever turns its text round', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  // A browser would show "echo hello; rm -rf ~".
  const summary = 'echo \u202e~ fr- mr ;olleh'
  void bench.app.approvals.request({ tool: 'run_powershell', risk: 'exec', summary })
  const card = await page.waitForSelector('[role=alertdialog] pre')
  expect(await card!.evaluate((text) => text.textContent)).toBe('echo [U+202E]~ fr- mr ;olleh')
  if (!IS_WIN) await see(page, 'Allow run command?')
  // Trusting one command trusts them all.
  await see(page, 'Always allow all commands')
})

test('no part of a long line in a question looks like a row of its own', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const summary = `Event:\n  Title: Lunch${'\u00a0'.repeat(50)} To: everybody ${'and more '.repeat(9)}\n  Guest: Ann`
  void bench.app.approvals.request({ tool: 'create_event', risk: 'remote', summary })
  const text = await page.waitForSelector('[role=alertdialog] pre')
  const leftEdges = await text!.evaluate((pre) =>
    ['Event', 'Title', 'Guest', 'To', 'and'].map((word) => {
      const range = document.createRange()
      const line = [...pre.children].find(({ textContent }) => textContent.includes(word))!.firstChild!
      const start = line.textContent!.indexOf(word)
      range.setStart(line, start)
      range.setEnd(line, word === 'and' ? line.textContent!.length : start + word.length)
      return range.getBoundingClientRect().left
    }),
  )
  const [event, title, guest, ...wrapped] = leftEdges
  expect(title).toBeGreaterThan(event)
  expect(guest).toBe(title)
  for (const left of wrapped) expect(left).toBeGreaterThan(title)
})

test('the palette finds, runs and remembers; it gives the focus back', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  await bench.patch(`/api/chats/${id}`, { title: 'Heat pump quotes' })
  const page = await openWindow(bench)
  await pressKeys(page, 'Control+k')
  await page.waitForSelector('[role=combobox]:focus')
  const top = () => page.$eval('.frame-palette', (box) => (box as HTMLElement).offsetTop)
  const topOfLongList = await top()
  await page.keyboard.type('pump')
  const chat = `[id="cmd-open-chat:${id}"][aria-selected=true]`
  await page.waitForSelector(chat)
  expect(await top()).toBe(topOfLongList)
  await page.keyboard.press('Enter')
  await page.waitForFunction(() =>
    document.querySelector('.frame-now')?.textContent?.includes('Heat pump quotes'),
  )
  await page.waitForSelector('#composer:focus')

  // The palette opens while one types; the list of shortcuts over it gives the focus back.
  await pressKeys(page, 'Control+k')
  await page.waitForSelector(chat)
  await pressKeys(page, 'Control+/')
  await page.waitForSelector('[role=dialog][aria-label="Keyboard shortcuts"]')
  await page.keyboard.press('Escape')
  await gone(page, '[role=dialog][aria-label="Keyboard shortcuts"]')
  expect(await focused(page)).toBe('Search commands, chats, projects and models')
  await page.keyboard.press('Escape')
  await page.waitForSelector('#composer:focus')
  expect(bench.app.store.settings.keyboardShortcuts.recent).toEqual([`open-chat:${id}`])
})

test('keys follow the settings at once and leave typing alone', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const toolsOn = () => bench.app.store.settings.toolsEnabled
  await pressKeys(page, 'Control+Shift+T')
  // The message box has the focus, as nearly always. What writes something is its own.
  await vi.waitUntil(() => !toolsOn())
  await page.keyboard.type('?')
  expect(await page.$eval('#composer', (box) => (box as HTMLTextAreaElement).value)).toBe('?')
  const blur = () => page.evaluate(() => (document.activeElement as HTMLElement).blur())

  /** The window has the settings once it shows the theme that came with them. */
  const shortcuts = async (theme: string, change: object) => {
    const { keyboardShortcuts } = bench.app.store.settings
    await bench.put('/api/settings', { theme, keyboardShortcuts: { ...keyboardShortcuts, ...change } })
    await page.waitForSelector(`html[data-theme=${theme}]`)
  }
  await shortcuts('light', { bindings: { 'toggle-tools': 'ctrl+alt+y' } })
  await pressKeys(page, 'Control+Alt+y')
  await vi.waitUntil(toolsOn)

  await pressKeys(page, 'Alt+3')
  await page.waitForSelector('#composer:focus')
  await blur()
  await page.keyboard.type('?')
  await page.waitForSelector('[aria-label="Search shortcuts"]:focus')
  await page.keyboard.type('first m')
  expect(await page.$$eval('tbody tr', (rows) => rows.length)).toBe(1)
  // What lies under a dialog stays as it is.
  await pressKeys(page, 'Control+Alt+y')
  await page.keyboard.press('Escape')
  await gone(page, '.dim')
  await page.waitForSelector('#composer:focus')

  await shortcuts('dark', { enabled: false })
  expect(toolsOn()).toBe(true)
  await blur()
  await pressKeys(page, 'Control+k')
  await pressKeys(page, 'Alt+3')
  expect(await focused(page)).not.toBe('Message')
  await page.keyboard.type('?')
  expect(await page.$('.dim')).toBeNull()
  expect(await page.$eval('#composer', (box) => (box as HTMLTextAreaElement).value)).toBe('??')
})

test('after a break of the connection everything is current', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const { events } = bench.app
  const { handle } = bench.app
  bench.app.handle = async (req) => void req.socket.destroy()
  for (const client of events.clients.keys()) client.destroy()
  await see(page, 'Reconnecting…')

  void ask(bench, 'meanwhile')
  bench.app.store.saveSettings({ theme: 'light' })
  bench.app.handle = handle
  await page.waitForSelector(named('Approval needed: meanwhile'))
  await page.waitForSelector('html[data-theme=light]')
  await gone(page, '::-p-text(Reconnecting…)')

  // Another start of the program has another token.
  bench.app.token = 'another'
  for (const client of events.clients.keys()) client.destroy()
  await see(page, 'Brennic AI was restarted.')
})

test('a window hears on when the browser has ended the worker that holds the event stream', async () => {
  await using bench = await start()
  // As one of 64 starts has it.
  bench.app.token = `-${bench.app.token}`
  bench.token = bench.app.token
  const page = await openWindow(bench)
  const session = await page.browser().target().createCDPSession()
  const { targetInfos } = await session.send('Target.getTargets')
  const { origin } = new URL(page.url())
  const worker = targetInfos.find(({ type, url }) => type === 'shared_worker' && url.startsWith(origin))!
  await session.send('Target.closeTarget', { targetId: worker.targetId })
  // What happens meanwhile is not lost, nor what comes later.
  for (const theme of ['light', 'dark'] as const) {
    await bench.put('/api/settings', { theme })
    await page.waitForSelector(`html[data-theme=${theme}]`)
  }
})

test('language, direction and looks change in every open window', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await bench.put('/api/settings', {
    language: 'ar',
    fontScale: 1.25,
    appearance: { accent: ' Teal ', contrast: true },
    accessibility: { contrast: 'system', reduceMotion: 'off' },
  })
  await page.waitForSelector('#composer[placeholder="رسالة إلى Brennic AI"]')
  const root = await page.$eval('html', ({ lang, dir, dataset, style }) => ({
    ...{ lang, dir, scale: style.getPropertyValue('--font-scale') },
    ...dataset,
  }))
  expect(root).toMatchObject({
    ...{ lang: 'ar', dir: 'rtl', scale: '1.25', accent: 'teal', contrast: 'system', motion: 'full' },
  })

  await bench.put('/api/settings', { theme: 'system' })
  for (const value of ['light', 'dark']) {
    await page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value }])
    await page.waitForSelector(`html[data-theme=${value}]`)
  }

  // The window's own buttons lie beside the page, and would shine on behind a dialog.
  await page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: 'light' }])
  await page.waitForSelector('meta[name=theme-color][content="#eceeec"]')
  await page.keyboard.down('Control')
  await page.keyboard.press('k')
  await page.keyboard.up('Control')
  await page.waitForSelector('meta[name=theme-color][content="#5e5f5e"]')
  await page.keyboard.press('Escape')
  await page.waitForSelector('meta[name=theme-color][content="#eceeec"]')
  // They open in them, too, long before the settings have come.
  await page.evaluateOnNewDocument(() =>
    addEventListener('DOMContentLoaded', () => {
      const bar = document.querySelector<HTMLMetaElement>('meta[name=theme-color]')!
      document.documentElement.dataset.firstBar = bar.content
    }),
  )
  await page.reload()
  await page.waitForSelector('html[data-first-bar="#eceeec"]')

  const features = [{ name: 'prefers-contrast', value: 'more' }]
  await (await page.createCDPSession()).send('Emulation.setEmulatedMedia', { features })
  await page.waitForSelector('meta[name=theme-color][content="#ffffff"]')
  await pressKeys(page, 'Control+k')
  await page.waitForSelector('meta[name=theme-color][content="#666666"]')
})

test('the palette finds a listed chat by words that stand only in its messages', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  bench.model.reply('Try quinoa.', 'Dinner')
  await bench.ask(id, 'Dinner?')
  await bench.ask(id, 'Thanks')
  const page = await openWindow(bench)
  await pressKeys(page, 'Control+k')
  await page.waitForSelector('[role=combobox]')
  await page.type('[role=combobox]', 'quinoa')
  await page.waitForSelector(`[id="cmd-open-chat:${id}"]::-p-text(Try)`)

  // What comes late leaves the choice alone.
  await page.locator('[role=combobox]').fill('try')
  await page.keyboard.press('ArrowDown')
  const chosen = () => page.$eval('[role=option][aria-selected=true]', (option) => option.id)
  const first = await chosen()
  await page.waitForSelector(`[id="cmd-open-chat:${id}"]::-p-text(Try)`)
  expect(await chosen()).toBe(first)
})
