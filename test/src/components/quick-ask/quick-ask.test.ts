import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { dictate } from '../../../fakes/model-stream.ts'
import { withSpeechServer } from '../../../fakes/voice.ts'
import { type Bench, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import { withMicrophone } from '../../microphone.ts'
import { gone, named, openWindow, press, see } from '../../window.ts'
import { openTab, shows } from '../settings/tabs.ts'

const CARD = `[role=dialog]${named('Quick Ask')}`
const BOX = named('Quick ask question')

const inCard = (page: Page, text: string) => page.waitForSelector(`${CARD} ::-p-text(${text})`)
const pressInCard = (page: Page, text: string) => page.locator(`${CARD} button::-p-text(${text})`).click()
const question = (page: Page) => () => page.$eval(BOX, (box) => (box as HTMLTextAreaElement).value)

async function pressShortcut(page: Page): Promise<void> {
  for (const key of ['Control', 'Shift', 'Space'] as const) await page.keyboard.down(key)
  for (const key of ['Space', 'Shift', 'Control'] as const) await page.keyboard.up(key)
}

async function openAlone(bench: Bench): Promise<Page> {
  const page = await bench.page(`/?t=${bench.token}&quickask=1`)
  await page.waitForSelector(`${BOX}:focus`)
  return page
}

/** Lets the test decide when a question reaches the core, and whether. */
async function holdAsks(page: Page) {
  await page.setRequestInterception(true)
  page.on('request', (request) => request.url().endsWith('/quickask/ask') || request.continue())
  return async () => {
    const request = page.waitForRequest((request) => request.url().endsWith('/quickask/ask'))
    await page.keyboard.press('Enter')
    return request
  }
}

test('over the page: asks, shows the answer as it grows, keeps the next question, and opens the chat', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await pressShortcut(page)
  await page.waitForSelector(`${BOX}:focus`)
  await inCard(page, 'Shortcut: Ctrl/⌘+Shift+Space.')
  const ask = await holdAsks(page)

  await page.keyboard.type('Why is the sky blue?')
  await (await ask()).abort()
  await inCard(page, 'Your draft is kept here.')
  const words = dictate(['Blue light ', 'scatters most.'])
  bench.model.reply({ text: words.text })
  const underWay = await ask()
  await page.keyboard.press('Enter')
  await page.keyboard.type(' And sunsets?')
  await underWay.continue()
  await inCard(page, 'Streaming answer…')
  await expect.poll(question(page)).toBe('And sunsets?')
  words.next()
  await inCard(page, 'Blue light')
  await inCard(page, words.rest())
  expect(await obstacles(page)).toEqual([])

  await page.keyboard.press('Escape')
  await gone(page, CARD)
  await press(page, 'Quick Ask')
  await page.waitForSelector(`${BOX}:focus`)
  await (await ask()).continue()
  await inCard(page, 'You said: And sunsets?')
  expect(bench.app.store.listChats()).toMatchObject([{ count: 4 }])
  await pressInCard(page, 'Open in chat')
  await gone(page, CARD)
  await page.waitForSelector('#messages ::-p-text(And sunsets?)')
})

test('a private chat behind the card lives on', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await press(page, 'Private chat')
  await bench.event('chat.private')
  await see(page, 'Private - not saved')
  await pressShortcut(page)
  await page.waitForSelector(`${BOX}:focus`)
  await page.keyboard.type('Aside\n')
  await inCard(page, 'You said: Aside')
  expect(bench.app.store.privateChats.size).toBe(1)
})

test('alone: goes on where it was, attaches pictures, and shows what the answer needs or why it failed', async () => {
  await using bench = await start()
  const { chatId } = await bench.post('/api/quickask/ask', { text: 'Earlier' })
  await bench.post('/api/quickask/settings', { lastDraft: 'What is this' })
  bench.app.quickAsk.open()
  const page = await openAlone(bench)
  await expect.poll(question(page)).toBe('What is this')
  await inCard(page, 'You said: Earlier')
  expect(await page.$('#window')).toBeNull()
  await withSpeechServer('picture about?')
  const room = await withMicrophone(page)
  await press(page, 'Dictate')
  const draftAfterSpeech = () => room.speak().then(() => bench.app.quickAsk.settings().lastDraft)
  await expect.poll(draftAfterSpeech).toBe('What is this picture about?')
  // Put away, the window listens no longer.
  await press(page, 'Dictate')
  await page.waitForSelector(named('Stop dictating'))
  bench.app.quickAsk.close()
  await expect.poll(room.isOn).toBe(false)
  bench.app.quickAsk.open()

  const share = await page.evaluateHandle(async (selector) => {
    const canvas = document.createElement('canvas')
    const paint = canvas.getContext('2d')!
    setInterval(() => paint.fillRect(0, 0, 9, 9), 30)
    const stream = canvas.captureStream()
    navigator.mediaDevices.getDisplayMedia = async () => stream
    const clipboardData = new DataTransfer()
    const picture = await new Promise<Blob | null>((made) => canvas.toBlob(made))
    clipboardData.items.add(new File([picture!], 'pasted.png', { type: 'image/png' }))
    const paste = (clipboardData: DataTransfer) =>
      document
        .querySelector(selector)!
        .dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    const cells = new DataTransfer()
    cells.items.add(new File([picture!], 'cells.png', { type: 'image/png' }))
    for (const type of ['text/plain', 'text/html']) cells.setData(type, 'Oslo')
    if (!paste(cells)) throw new Error('Copied cells were not taken as text.')
    const { send } = XMLHttpRequest.prototype
    XMLHttpRequest.prototype.send = function (file) {
      XMLHttpRequest.prototype.send = send
      addEventListener('keyup', () => send.call(this, file), { once: true })
    }
    paste(clipboardData)
    return stream
  }, BOX)
  // A question that is sent before its picture has gone up waits for it.
  await inCard(page, 'Attaching the image…')
  await page.focus(BOX)
  await page.keyboard.press('Enter')
  await inCard(page, 'pasted.png attached')
  expect(await question(page)()).toBe('What is this picture about?')
  await press(page, 'Attach a screenshot')
  await inCard(page, 'quickask-screenshot.jpg attached')
  expect(await share.evaluate(({ active }) => active)).toBe(false)

  const write = { name: 'write_file', args: { path: `${bench.dir}/note.txt`, content: 'A note' } }
  bench.model.reply({ tools: [write] }, { status: 400, message: 'No such model' })
  await press(page, 'Send question')
  await page.waitForSelector(`${CARD} [role=alertdialog]`)
  expect(await obstacles(page)).toEqual([])
  await page.focus(`${CARD} [role=alertdialog] footer > :last-child`)
  await page.keyboard.press('Enter')
  await inCard(page, 'No such model')
  expect(bench.app.store.getChat(chatId)!.messages[2]).toMatchObject({
    attachments: [{ mime: 'image/jpeg' }],
  })

  await bench.delete(`/api/chats/${chatId}`)
  await inCard(page, 'The full thread opens in the main window.')
})

test('the settings name the combination in force, and keep a refused one in the field', async () => {
  await using bench = await start()
  const free = new Set(['CommandOrControl+Alt+Space', 'Alt+Space'])
  bench.app.quickAsk.registerFn = async (keys) => free.delete(keys)
  await bench.app.quickAsk.applyShortcut()
  const page = await openWindow(bench)
  await openTab(page, 'Personalize')
  await shows(page, 'Active shortcut: Ctrl+Alt+Space (Ctrl+Shift+Space is taken)')
  await press(page, 'Use shortcut Alt+Space')
  await shows(page, 'Active shortcut: Alt+Space')
  await press(page, 'Enable quick ask')
  await page.waitForSelector(`${named('Enable quick ask')}:not(:checked)`)

  const field = named('Quick Ask shortcut')
  await page.locator(field).fill('Alt+T')
  await press(page, 'Enable quick ask')
  await page.waitForSelector(`section${named('Quick Ask')} [role=alert]::-p-text(Alt+T is already in use.)`)
  expect(await page.$eval(field, (input) => (input as HTMLInputElement).value)).toBe('Alt+T')
  expect(bench.app.quickAsk.settings().shortcut).toBe('Alt+Space')
})

test('two switches that are pressed one after the other both hold, however long a save takes', async () => {
  await using bench = await start()
  const bound = Promise.withResolvers<boolean>()
  bench.app.quickAsk.registerFn = () => bound.promise
  const page = await openWindow(bench)
  await openTab(page, 'Personalize')
  await press(page, 'Use shortcut Alt+Space')
  await press(page, 'Enable quick ask')
  await press(page, 'Open with quick ask on startup')
  bound.resolve(true)
  await page.waitForSelector(`${named('Open with quick ask on startup')}:checked`)
  expect(bench.app.quickAsk.settings()).toMatchObject({ enabled: false, openOnStartup: true })
})
