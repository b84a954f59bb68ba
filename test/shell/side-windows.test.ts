import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Display, WindowState } from '../../shell/desktop/desktop.ts'
import { globalShortcuts } from '../../shell/desktop/shortcuts.ts'
import { XServer } from '../../shell/desktop/x11/server.ts'
import { xGrabKeys } from '../../shell/desktop/x11/shortcuts.ts'
import { inlineWindowBounds } from '../../shell/inline/popup.ts'
import { registerInlineShortcut, wireInline } from '../../shell/inline/shortcut.ts'
import { bindPushToTalk } from '../../shell/push-to-talk.ts'
import { setupQuickAsk } from '../../shell/quick-ask/setup.ts'
import { quickAskBounds } from '../../shell/quick-ask/window.ts'
import type { Shell } from '../../shell/shell.ts'
import { createWindow, openWindow } from '../../shell/window/main-window.ts'
import { openForm } from '../core/screen/desktop.ts'
import type { Bench } from '../start.ts'
import { inPageOf } from './in-page.ts'
import { OTHER, press, startScreen } from './screen.ts'
import { startShell } from './start-shell.ts'

/** Quick Ask and Inline beside the main window, on real keys. */
let screen: Awaited<ReturnType<typeof startScreen>>
let bench: Bench
let shell: Shell
let started: Awaited<ReturnType<typeof startShell>>

const inMain = (expression: string) => inPageOf(shell.window, expression)
const inQuickAsk = (expression: string) => inPageOf(shell.quickAsk!.window, expression)
const inPopup = (expression: string) => inPageOf(shell.inline!.window, expression)

const TEXT = 'document.body.innerText'
const FOCUSED = `document.hasFocus() && document.activeElement.getAttribute('aria-label')`
const clickOn = (text: string) =>
  `[...document.querySelectorAll('button')].find((button) => button.innerText === '${text}').click()`

beforeAll(async () => {
  screen = await startScreen()
  started = await startShell()
  bench = started.bench
  shell = started.shell
  bench.bridge.captureScreen = shell.bridge.captureScreen
  await bindPushToTalk(shell)
  await setupQuickAsk(shell)
  await wireInline(shell)
  await createWindow(shell)
})

afterAll(async () => {
  await started.end()
  await screen[Symbol.asyncDispose]()
})

test('every press of push-to-talk reaches the main window, also from another program', async () => {
  await inMain(`presses = 0, addEventListener('push-to-talk', () => presses++)`)
  for (const count of [1, 2]) {
    await screen.otherProgram()
    await press('ctrl+shift+space')
    await expect.poll(() => inMain('presses')).toBe(count)
    await expect.poll(() => shell.window!.state.focused).toBe(true)
  }
})

test('Quick Ask comes on its keys, keeps what was typed, and hands its chat to the main window', async () => {
  const hasKeyboard = () => expect.poll(() => inQuickAsk(FOCUSED)).toBe('Quick ask question')
  const handsKeyboardBack = () => expect.poll(screen.activeWindow).toBe(OTHER)
  // Presses that come while the window is still being made, ahead of the first, all mean to open it.
  const open = shell.desktop.openWindow!
  vi.spyOn(shell.desktop, 'openWindow').mockImplementationOnce((options) => {
    void shell.quickAsk!.toggle()
    return open(options)
  })
  await screen.otherProgram()
  void shell.quickAsk!.prepare()
  await press('ctrl+alt+space')
  await hasKeyboard()
  expect(await screen.floats(shell.quickAsk!.window!.handle!)).toBe(true)
  await press('h', 'i')
  await press('ctrl+alt+space')
  await handsKeyboardBack()
  await press('ctrl+alt+space')
  await hasKeyboard()
  await press('Escape')
  await handsKeyboardBack()
  await expect.poll(() => bench.app.quickAsk.isOpen).toBe(false)

  await press('ctrl+alt+space')
  await hasKeyboard()
  await inQuickAsk(clickOn('Screenshot'))
  await expect.poll(() => inQuickAsk(TEXT)).toContain('Screenshot attached')
  await hasKeyboard()
  bench.model.reply('A dark screen.')
  await press('Return')
  await expect.poll(() => inQuickAsk(TEXT)).toContain('A dark screen.')
  const [{ id }] = bench.app.store.listChats()
  expect(bench.app.store.getChat(id)!.messages[0]).toMatchObject({
    text: 'hi',
    attachments: [{ kind: 'image' }],
  })
  expect(bench.app.store.settings.split.chatIds).toEqual([])
  expect(await inMain(`localStorage.getItem('brennic-last-chat')`)).toBeNull()

  await inQuickAsk(clickOn('Open in chat'))
  await expect.poll(() => inMain(`document.querySelector('#messages').innerText`)).toContain('A dark screen.')
  await expect.poll(() => [shell.quickAsk!.isVisible(), shell.window!.state.focused]).toEqual([false, true])
})

test('a changed shortcut frees the old one, and a window that was closed is made anew', async () => {
  const server = await XServer.connect()
  const other = globalShortcuts(xGrabKeys(server))
  onTestFinished(() => {
    other.releaseAll()
    server.X.terminate()
  })
  await bench.post('/api/quickask/settings', { shortcut: 'ctrl+alt+k', lastDraft: '' })
  await expect.poll(() => other.bind('Ctrl+Alt+Space', () => {})).toBe(true)

  for (const closing of ['alt+F4', 'Escape']) {
    await press('ctrl+alt+k')
    await expect.poll(() => inQuickAsk(FOCUSED)).toBe('Quick ask question')
    await expect.poll(() => bench.app.quickAsk.isOpen).toBe(true)
    await press(closing)
    await expect.poll(() => bench.app.quickAsk.isOpen).toBe(false)
    expect(!!shell.quickAsk!.window).toBe(closing === 'Escape')
  }
})

test('Inline opens beside the pointer on what is selected in the program in front, and inside the main window while that is active', async () => {
  const pressAt = async (x: number, y: number) => {
    await once(spawn('xdotool', ['mousemove', `${x}`, `${y}`]), 'exit')
    await press('ctrl+shift+j')
  }
  const place = () => inPopup('[screenX, screenY, innerWidth, innerHeight]')
  await openWindow(shell)
  await inMain(`composer.focus(), composer.select(), document.execCommand('insertText', false, 'tea')`)
  await expect.poll(() => press('ctrl+a').then(shell.desktop.readSelection)).toMatchObject({ text: 'tea' })
  await shell.desktop.writeClipboard('Copied before')

  await screen.otherProgram()
  await shell.inline!.prepare()
  await expect.poll(() => inPopup('document.visibilityState')).toBe('hidden')
  expect(await screen.activeWindow()).toBe(OTHER)
  await pressAt(100, 120)
  await expect.poll(() => inPopup(FOCUSED)).toBe('Inline actions')
  expect(await inPopup(TEXT), 'what was selected in another program').toContain('(nothing selected)')

  await using _letter = await openForm('Letter')
  await press('shift+Tab', 'm', 'i', 'l', 'k', 'ctrl+a')
  await expect.poll(shell.desktop.readSelection!).toEqual({ text: 'milk', mayBePassword: false })
  await pressAt(100, 120)
  await expect.poll(place).toEqual([116, 136, 420, 480])
  await expect.poll(() => inPopup(FOCUSED)).toBe('Inline actions')
  await pressAt(1599, 999)
  await expect.poll(place).toEqual([1172, 512, 420, 480])
  bench.model.reply('A hot drink.')
  await inPopup(clickOn('Explain'))
  await expect.poll(() => inPopup(TEXT)).toContain('A hot drink.')
  expect(bench.model.calls.at(-1)!.body.messages[1].content).toContain('\nmilk\n')
  await press('Escape')
  await expect.poll(screen.activeWindow).toBe('Letter')
  await expect.poll(() => inPopup(TEXT)).not.toMatch(/milk|hot drink/)
  expect(await shell.desktop.readClipboard()).toBe('Copied before')

  await openWindow(shell)
  await expect.poll(() => shell.window!.state.focused && inMain('document.hasFocus()')).toBe(true)
  await press('ctrl+shift+j')
  await expect
    .poll(() => inMain(`document.querySelector('.inline-popover blockquote').innerText`))
    .toBe('tea')
  expect(shell.inline!.window!.state.hidden).toBe(true)
})

test('what may be a password is neither shown nor sent before the person says so', async () => {
  const selection = { text: 'Sommerregen!', mayBePassword: true }
  vi.spyOn(shell.desktop, 'readSelection').mockResolvedValueOnce(selection)
  await screen.otherProgram()
  await press('ctrl+shift+j')
  await expect.poll(() => inPopup('document.hasFocus() && document.activeElement.innerText')).toBe('Use it')
  await inPopup(clickOn('Explain'))
  await expect.poll(() => inPopup(TEXT)).toContain('Press "Use it" first. Nothing was sent.')
  expect(await inPopup(TEXT)).not.toContain('Sommer')
  await inPopup(clickOn('Use it'))
  await expect.poll(() => inPopup(TEXT)).toContain('Sommerregen!')
  await expect.poll(() => inPopup(FOCUSED)).toBe('Inline actions')
  await press('Escape')
})

test.each([
  ['Ctrl+Alt+I', 'bound'],
  ['ctrl+SHIFT+space', 'left'],
  ['Alt+F4', 'Shortcut "Alt+F4" is already in use by another app.'],
  ...['J', 'Shift', 'Ctrl+Enter', 'Ctrl+F13'].map((text) => [
    text,
    `Shortcut "${text}" is not valid. Use something like CommandOrControl+Shift+J, or Off.`,
  ]),
])('the Inline shortcut "%s": %s', async (shortcut, outcome) => {
  const wasOurs = shell.desktop.holdsShortcut(shortcut)
  const said = await registerInlineShortcut(shell.desktop, shortcut, () => {}).then(
    () => (wasOurs ? 'left' : shell.desktop.holdsShortcut(shortcut) && 'bound'),
    (error) => error.message,
  )
  expect(said).toBe(outcome)
})

test('both stay inside the work area of their display', () => {
  const display = (x: number): Display => ({
    name: '',
    bounds: { x, y: 0, width: 1920, height: 1080 },
    workArea: { x, y: x ? 30 : 0, width: 1920, height: x ? 1050 : 1080 },
    scaleFactor: 1,
  })
  const displays = [display(0), display(1920)]
  expect(inlineWindowBounds(displays, { x: 1919, y: 1079 })).toMatchObject({ x: 1492, y: 592 })
  expect(inlineWindowBounds(displays, { x: 1920, y: 0 })).toMatchObject({ x: 1936, y: 30 })

  const over = (x: number, y: number, maximized = false) => {
    const main = { bounds: { x, y, width: 1440, height: 920 }, maximized } as WindowState
    return quickAskBounds(displays, main, { width: 680, height: 540 })
  }
  expect(over(100, 50)).toMatchObject({ x: 480, y: 145 })
  expect(over(-700, 600)).toMatchObject({ x: 0, y: 532 })
  expect(over(2000, 50, true)).toMatchObject({ x: 2540, y: 158 })
})
