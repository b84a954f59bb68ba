import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { KeyInput, Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { openWindow, press, said } from '../../window.ts'

const named = (name: string) => `[aria-label="${name}"]`
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))

const ANSWER = `Here it is:

| Egg | Minutes |
|:--|--:|
| Soft | 5 |
| Medium | 7 |
| Hard | 10 |

- [x] Boil water

\`\`\`ts
const eggs = 3 // for two
\`\`\`

See $a \\neq 0$.`

test('every screen can be heard and read: names, ids, contrast', async () => {
  await using bench = await start()
  const chat = await bench.post('/api/chats')
  bench.model.reply(ANSWER, { status: 400, message: 'No such parameter' })
  await bench.ask(chat.id, 'Eggs?')
  await bench.ask(chat.id, 'And now?')
  await bench.put('/api/settings', { split: { chatIds: [chat.id], ratio: 0.5, focused: 0 } })
  void bench.app.approvals.request({ tool: 'write_note', risk: 'write', args: { text: 'Eggs' } })
  const page = await openWindow(bench)
  // A table gets its buttons when it comes into view.
  await (await page.waitForSelector('.reply-table-scroll'))!.scrollIntoView()
  await page.waitForSelector('.reply-table-scroll thead button')

  const palette = named('Open command palette (Ctrl K)')
  const screens = [
    { opens: '.sidebar-row .row', shows: '.sidebar-row-actions' },
    { opens: '.frame-titlebar .models-button', shows: '.models-option' },
    { opens: palette, shows: '.frame-palette .row' },
    { opens: named('Organize chat'), shows: '.popover .row' },
  ]
  for (const { opens, shows } of screens) {
    await page.locator(opens).click()
    await page.waitForSelector(shows)
    expect(await obstacles(page), opens).toEqual([])
    await page.keyboard.press('Escape')
  }

  await page.locator(named('Settings')).click()
  await page.waitForSelector('.settings nav')
  for (const tab of await page.$$('.settings nav button')) {
    await tab.click()
    await page.waitForSelector('.settings-tab h3')
    expect(await obstacles(page), await tab.evaluate((tab) => tab.textContent)).toEqual([])
  }
})

test('with the keyboard alone: the focus goes on from what is gone', async () => {
  await using bench = await start()
  for (const title of ['Bread', 'Letter', 'Trip']) {
    const { id } = await bench.post('/api/chats')
    await bench.patch(`/api/chats/${id}`, { title })
  }
  const page = await openWindow(bench)
  const until = (name: string) => expect.poll(() => focused(page)).toBe(name)
  const untilText = (text: string) =>
    expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe(text)

  await page.focus(named('Open chat Trip'))
  await page.keyboard.press('ArrowDown')
  await until('Open chat Letter')
  while ((await focused(page)) !== 'Delete chat') await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await until('Keep chat')
  // Tab stays in the question.
  for (const answer of ['Yes, delete chat', 'Keep chat', 'Yes, delete chat']) {
    await page.keyboard.press('Tab')
    await until(answer)
  }
  await page.keyboard.press('Enter')
  await until('Open chat Bread')

  // The buttons of a row go with the focus, and hold nobody back.
  while ((await focused(page)) !== 'Organize chat') await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.waitForSelector('#window :focus:not(#chat-list *)')

  await page.focus(named('Open chat Bread'))
  for (const action of ['Pin chat', 'Unpin chat']) {
    while ((await focused(page)) !== action) await page.keyboard.press('Tab')
    await page.keyboard.press('Enter')
    await until('Open chat Bread')
  }

  // Whoever keeps the chat is back where the question came from.
  while ((await focused(page)) !== 'Organize chat') await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await untilText('Pin chat')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await until('Keep chat')
  await page.keyboard.press('Enter')
  await untilText('Delete chat')
  await page.keyboard.press('Escape')

  // A second Enter must not answer what nobody has read.
  const asked = ['a', 'b'].map((tool) => bench.app.approvals.request({ tool, risk: 'write', args: {} }))
  await page.waitForSelector(named('Approval needed: b'))
  await page.focus(`${named('Approval needed: a')} footer button`)
  await page.keyboard.press('Enter')
  expect(await asked[0]).toBe('allow')
  await until('Approval needed: b')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  expect(await asked[1]).toBe('allow')
  await until('Message')

  // What a key opens comes next, not after the whole chat list.
  await page.focus(named('Show schedule'))
  await page.keyboard.press('Enter')
  await until('Schedule')
  await page.keyboard.press('Tab')
  await until('New schedule')
  // Also when it was open already.
  await page.focus(named('Open schedule'))
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await until('New schedule')

  await page.focus(named('New project'))
  await page.keyboard.press('Enter')
  await until('Project name')
  await page.keyboard.type('Garden')
  await page.keyboard.press('Enter')
  await until('New project')
  await page.keyboard.press('Tab')
  await until('Open project Garden')
})

test('what has the focus next has it at once, or a screen reader takes letters for commands', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const file = join(bench.dir, 'rent.txt')
  await writeFile(file, 'Rent 640')
  await (await page.$('.composer input[type=file]' as 'input'))!.uploadFile(file)
  await page.focus(named('Message'))
  await page.waitForSelector(named('Remove rent.txt'))
  await page.waitForSelector('[role=status]::-p-text(rent.txt attached)')
  while ((await focused(page)) !== 'Remove rent.txt') await page.keyboard.press('Tab')
  await page.evaluate((gone) => {
    const observer = new MutationObserver(() => {
      if (document.querySelector(gone)) return
      observer.disconnect()
      queueMicrotask(() => Object.assign(document.body.dataset, { next: document.activeElement!.ariaLabel }))
    })
    observer.observe(document.body, { subtree: true, childList: true })
  }, named('Remove rent.txt'))
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => document.body.dataset.next)).toBe('Message')
})

test('a form that was sent gives the keyboard to its first field', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await press(page, 'Settings')
  for (const [tab, field, button] of [
    ['Memory', 'New memory text', 'Add memory'],
    ['Personalize', 'Custom instructions', 'Save instructions'],
  ]) {
    await page.locator(`.settings nav button::-p-text(${tab})`).click()
    await (await page.waitForSelector(`textarea${named(field)}`))!.type('Likes tea.')
    await (await page.waitForSelector(`button:enabled::-p-text(${button})`))!.focus()
    await page.keyboard.press('Enter')
    await page.waitForSelector(`textarea${named(field)}:focus`)
  }
})

test('what a key opens takes the focus, and what it has done is said', async () => {
  await using bench = await start()
  const chats = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  bench.model.reply('Bring two trays.')
  await bench.ask(chats[0].id, 'Cake for Sunday')
  const page = await openWindow(bench)
  const pressByKey = async (name: string) => {
    await page.focus(named(name))
    await page.keyboard.press('Enter')
  }

  await page.focus(`.sidebar ${named('Search everything')}`)
  await page.keyboard.press('Enter')
  await page.waitForSelector('[role=combobox]:focus')
  await page.keyboard.type('trays')
  await page.waitForSelector('[role=option]')
  await page.keyboard.press('Enter')
  await page.waitForSelector('article:focus ::-p-text(Bring two trays)')
  await pressByKey('Copy reply')
  await said(page, 'Copied')

  await pressByKey('Select chats')
  await page.locator('[aria-label^="Select chat "]').click()
  await pressByKey('Archive selected chats')
  await said(page, '1 chat archived')

  // These leave the focus in the message box.
  const pressCtrl = async (...keys: KeyInput[]) => {
    const held: KeyInput[] = ['Control', ...keys]
    for (const key of held) await page.keyboard.down(key)
    for (const key of held.reverse()) await page.keyboard.up(key)
  }
  await pressCtrl('Shift', 'KeyT')
  await said(page, 'Tools off')
  await pressCtrl('KeyK')
  await page.waitForSelector('.frame-palette [role=option]')
  await page.keyboard.type('trays')
  await page.waitForSelector('[role=option] ::-p-text(Bring two trays)')
  await page.keyboard.press('Enter')
  await said(page, 'Opened ')
  await pressByKey('Organize chat')
  await page.waitForSelector('.popover .row:focus')
  await page.keyboard.press('Enter')
  await said(page, 'Chat pinned')

  // A screen reader drops what it is told between two letters.
  await page.focus('#composer')
  const isSaidAfterLetter = async () => {
    await page.keyboard.press('a')
    bench.app.events.emit('toast', { text: 'Backup saved' })
    return said(page, 'Backup saved', 3000).catch(() => null)
  }
  // On a busy machine the toast may come only after the sentence.
  await expect.poll(isSaidAfterLetter).toBeTruthy()

  // A panel that covers the message box is where the keys go.
  await page.setViewport({ width: 600, height: 800 })
  await page.focus('#composer')
  await pressCtrl('Shift', 'KeyB')
  await page.waitForSelector('.frame-panel:focus-within')
  await pressCtrl('Shift', 'KeyB')
  await page.waitForSelector('#composer:focus')
})

test('an answer runs in the direction of its own language, code and formulas do not', async () => {
  await using bench = await start()
  const chat = await bench.post('/api/chats')
  bench.model.reply(`مرحبًا، الحل هو $x$

| الاسم | العدد |
|:--|--:|
| تفاح | 5 |

\`\`\`ts
const sum = 1 // الجمع
\`\`\`

Good luck.`)
  await bench.ask(chat.id, 'سؤال')
  await bench.put('/api/settings', { split: { chatIds: [chat.id], ratio: 0.5, focused: 0 } })
  const page = await openWindow(bench)
  await page.waitForSelector('.reply-table-scroll thead button')
  await page.waitForSelector('.katex')
  const directions = await page.$$eval('.reply :is(p, .katex, table, pre)', (all) =>
    all.map((element) => `${element.localName} ${getComputedStyle(element).direction}`),
  )
  expect(directions).toEqual(['p rtl', 'span ltr', 'table rtl', 'pre ltr', 'p ltr'])
})
