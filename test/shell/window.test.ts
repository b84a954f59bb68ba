import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startDesktop } from '../../shell/desktop/start.ts'
import { createBridge } from '../../shell/services/bridge.ts'
import type { Shell } from '../../shell/shell.ts'
import { createWindow, openWindow } from '../../shell/window/main-window.ts'
import { type Bench, freshFolder, shared, start } from '../start.ts'
import { press, startScreen } from './screen.ts'

/** The window around a real core, in this process, so that the test can look into its page. */
let screen: Awaited<ReturnType<typeof startScreen>>
let bench: Bench
let shell: Shell
let opened: string

/** Runs an expression in the page of the main window. */
const inPage = async (expression: string) => {
  const { session } = (shell.window as any).page
  const options = { expression, returnByValue: true, awaitPromise: true, userGesture: true }
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', options)
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
  return result.value
}

const interfaceBack = () =>
  expect.poll(() => inPage(`!!document.querySelector('#root *')`).catch(() => false)).toBe(true)

const whatWasOpened = () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : [])

beforeAll(async () => {
  // As root the engine runs without its sandbox, and says so.
  vi.spyOn(console, 'warn').mockReturnValue()
  screen = await startScreen()
  const bin = await freshFolder()
  opened = join(bin, 'opened')
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$@" >> '${opened}'\n`)
  chmodSync(join(bin, 'xdg-open'), 0o755)
  process.env.PATH = bin + delimiter + process.env.PATH

  bench = await start()
  bench.app.distDir = await shared('interface')
  const dataDir = bench.dir
  const folder = join(dataDir, 'engine')
  const desktop = await startDesktop({
    appName: 'Test',
    appId: 'test',
    icon: '',
    folder,
    args: [],
    userAgent: '',
  })
  const launch = { args: [], dataDir, dev: false, quiet: false, toTray: false }
  shell = { launch, desktop, core: bench.app } as unknown as Shell
  shell.bridge = createBridge(shell)
  await createWindow(shell)
})

afterAll(async () => {
  shell.quitting = true
  await shell.desktop.end()
  await bench[Symbol.asyncDispose]()
  await screen[Symbol.asyncDispose]()
})

test('links leave for the programs of the system, and the launch token never does', async () => {
  const { id } = await (
    await bench.fetch('/api/upload?name=notes.txt', { method: 'POST', body: 'My notes' })
  ).json()
  const click = (href: string, more = '') =>
    inPage(`{
      const link = Object.assign(document.createElement('a'), { href: ${JSON.stringify(href)} })
      ${more}
      document.body.append(link)
      link.click()
    }`)
  await click('https://one.example/?a=1&b=$(id)', "link.target = '_blank'")
  await click('https://two.example/')
  await click('mailto:somebody@example.com')
  await click('other-app:open')
  await click('file:///etc/passwd')
  await inPage(`void window.open('https://three.example/')`)
  await inPage(`void window.open('')`)
  await inPage(`location.href = 'https://four.example/'`)
  const wanted = [
    'https://one.example/?a=1&b=$(id)',
    'https://two.example/',
    'mailto:somebody@example.com',
    'https://three.example/',
    'https://four.example/',
  ]
  await expect.poll(() => whatWasOpened().sort()).toEqual(wanted.sort())
  expect(await inPage('location.origin')).toBe(bench.url)

  await click(`/api/files/${id}?t=${bench.token}`, "link.target = '_blank'")
  await expect.poll(screen.activeWindow).toContain('notes.txt')
  expect(whatWasOpened()).toHaveLength(wanted.length)
  await expect(shell.bridge.openExternal(`${bench.url}/?t=${bench.token}`)).rejects.toThrow(
    'inside the program',
  )
  await press('alt+F4')
  await expect.poll(screen.windows).toBe(1)
})

test('only the interface itself has the way to the program', async () => {
  expect(await inPage('Object.keys(brennicShell).slice(0, 3)')).toEqual(['isDesktop', 'platform', 'locale'])
  expect(await inPage(`brennicShell.copyText('Copied')`)).toBe(true)
  expect(await shell.desktop.readClipboard()).toBe('Copied')
  const inFrame = await inPage(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/window.html' })
    frame.onload = () => resolve(typeof frame.contentWindow.brennicShell)
    document.body.append(frame)
  })`)
  expect(inFrame).toBe('undefined')
})

test('no key and no button brings the browser out', async () => {
  await press('ctrl+t', 'ctrl+n', 'ctrl+shift+n', 'ctrl+l', 'ctrl+p', 'ctrl+j', 'ctrl+u', 'ctrl+s', 'F1')
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(await screen.windows()).toBe(1)
  expect(await screen.activeWindow()).toContain('Brennic AI')
})

test('a picture of the screen tells where it lies on the desktop', async () => {
  const pictures = await shell.bridge.captureScreen()
  expect(pictures).toMatchObject([
    {
      width: 1600,
      height: 1000,
      black: false,
      display: { x: 0, y: 0, width: 1600, height: 1000, scaleFactor: 1 },
    },
  ])
})

test('the window goes away when it is closed, and comes back as it was', async () => {
  shell.hasTray = true
  await inPage('window.mark = 1')
  await press('alt+F4')
  await expect.poll(() => shell.window!.state.hidden).toBe(true)
  expect(await screen.windows()).toBe(0)
  await expect.poll(() => inPage('document.visibilityState')).toBe('hidden')
  await openWindow(shell)
  expect(shell.window!.state).toMatchObject({ hidden: false, focused: true })
  expect(await inPage('window.mark')).toBe(1)
})

test('a page whose process is killed comes back by itself, and the log says why', async () => {
  const { session } = (shell.window as any).page
  session.send('Page.crash').catch(() => {})
  const log = join(bench.dir, 'logs', 'window.log')
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toMatch(/^\S+Z page process ended: \w+ \(exit \d+\)\n$/)
  await interfaceBack()
})

test('a core that does not answer is tried again, and no token reaches the log', async () => {
  const answer = bench.app.handle
  bench.app.handle = async (req) => void req.socket.destroy()
  await press('F5')
  const log = join(bench.dir, 'logs', 'window.log')
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toMatch(/ page failed to load: ERR_EMPTY_RESPONSE \(-324\)\n$/)
  bench.app.handle = answer
  await interfaceBack()
  expect(readFileSync(log, 'utf8')).not.toContain(bench.token)
})
