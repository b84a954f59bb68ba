import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { start } from '../../../start.ts'
import { named, openChat, openWindow, press, pressText, see } from '../../window.ts'

test('the command palette finds a setting by the word for it, and commands as before', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  await page.locator(named('Open command palette (Ctrl K)')).click()
  const search = page.locator('[role=combobox]')
  const first = {
    dark: 'Open Settings: Look and feel',
    theme: 'Open Settings: Look and feel',
    memory: 'Open Settings: Memory',
    diagnostics: 'Open Settings: Diagnostics',
    language: 'Open Settings: Language',
    notifications: 'Open Settings: Notifications',
    budget: 'Open Settings: Usage',
    zoom: 'Open Settings: Look and feel',
    'font size': 'Open Settings: Look and feel',
    permissions: 'Open Settings: Approvals',
    microphone: 'Open Settings: Personalize',
    ollama: 'Open Settings: Models',
    'quick ask': 'Open Settings: Quick Ask',
    password: 'Open Settings: Apps & logins',
    new: 'New chat',
    voice: 'Dictate',
    web: 'Toggle Browser panel',
    keys: 'Keyboard shortcuts',
    agent: 'Start a new agent',
    photo: 'Toggle Media settings',
    tools: 'Toggle tools on/off',
  }
  const found: Record<string, string> = {}
  for (const word of Object.keys(first)) {
    await search.fill(word)
    found[word] = await page.$eval('[role=option]', ({ ariaLabel }) => ariaLabel!.split(',')[0])
  }
  expect(found).toEqual(first)

  await search.fill('dark')
  await page.keyboard.press('Enter')
  const theme = await page.waitForSelector('::-p-aria([name="Theme"])')
  await expect.poll(() => theme!.isIntersectingViewport({ threshold: 1 })).toBe(true)
})

test('what a command opens has the focus, also from the second time on', async () => {
  await using bench = await start()
  const page = await openWindow(bench)
  const startAgent = async () => {
    await press(page, 'Open command palette (Ctrl K)')
    await page.locator('[role=combobox]').fill('new agent')
    await page.keyboard.press('Enter')
    await page.waitForSelector('#agents-panel textarea:focus')
    await sleep(100)
  }
  for (const task of ['Count the apples', 'Count the pears']) {
    await startAgent()
    await page.keyboard.type(task)
    // Also where it is open already.
    await page.focus('#composer')
    await startAgent()
    expect(await page.$eval('#agents-panel textarea', (box) => box.value)).toBe(task)
    await pressText(page, 'Start agent')
    await see(page, task)
    await press(page, 'Back to all agents')
  }
})

test('"Regenerate reply" is about the answer, also where the card of its document stands below', async () => {
  await using bench = await start({ settings: { alwaysAllow: ['make_document'] } })
  const chat = await bench.post('/api/chats')
  const spec = { sections: [{ paragraphs: ['Dear Ann'] }] }
  const call = { name: 'make_document', args: { kind: 'docx', title: 'Letter', spec } }
  bench.model.reply({ tools: [call] }, 'Here it is.', 'Another one.')
  await bench.ask(chat.id, 'Write to Ann')
  const page = await openChat(bench, chat)
  await press(page, 'Open command palette (Ctrl K)')
  await page.locator('[role=combobox]').fill('regenerate')
  await page.keyboard.press('Enter')
  await see(page, 'Another one.')
})
