import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { escapeHtml } from '../../common/html.ts'
import { SITE_SANDBOX } from '../../common/sites.ts'
import type { Display } from '../../shell/desktop/desktop.ts'
import { middleOf } from '../../shell/desktop/work-area.ts'
import type { Shell } from '../../shell/shell.ts'
import { leavePage } from '../../shell/window/leave-page.ts'
import { openLink } from '../../shell/window/links.ts'
import { createWindow, openWindow } from '../../shell/window/main-window.ts'
import { pageUrl } from '../../shell/window/page-url.ts'
import { buildSite, pageWith } from '../core/sites/written.ts'
import type { Bench } from '../start.ts'
import { inPageOf } from './in-page.ts'
import { fakeOpeners } from './openers.ts'
import { click, press, startScreen } from './screen.ts'
import { startShell } from './start-shell.ts'

/** The window around a real core, in this process, so that the test can look into its page. */
let screen: Awaited<ReturnType<typeof startScreen>>
let bench: Bench
let shell: Shell
let started: Awaited<ReturnType<typeof startShell>>
let whatWasOpened: () => string[]

const inPage = (expression: string) => inPageOf(shell.window, expression)

const interfaceBack = () =>
  expect.poll(() => inPage(`!!document.querySelector('#root *')`).catch(() => false)).toBe(true)

beforeAll(async () => {
  screen = await startScreen()
  whatWasOpened = await fakeOpeners('xdg-open')
  started = await startShell()
  bench = started.bench
  shell = started.shell
  await createWindow(shell)
})

afterAll(async () => {
  await started.end()
  await screen[Symbol.asyncDispose]()
})

test('links leave for the programs of the system, and the launch token never does', async () => {
  const { id } = await bench.upload('notes.txt', 'My notes')
  const follow = (href: string, more = '') =>
    inPage(`{
      const link = Object.assign(document.createElement('a'), { href: ${JSON.stringify(href)} })
      ${more}
      document.body.append(link)
      link.click()
    }`)
  await follow('https://one.example/?a=1&b=$(id)', "link.target = '_blank'")
  await follow('https://two.example/')
  await follow('mailto:somebody@example.com')
  await follow('other-app:open')
  await follow('file:///etc/passwd')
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

  await follow(`/api/files/${id}?t=${bench.token}`, "link.target = '_blank'")
  await expect.poll(screen.activeWindow).toContain('notes.txt')
  expect(whatWasOpened()).toHaveLength(wanted.length)
  await expect(shell.bridge.openExternal(`${bench.url}/?t=${bench.token}`)).rejects.toThrow(
    'inside the program',
  )
  await press('alt+F4')
  await expect.poll(screen.windows).toBe(1)
  const { connection } = (shell.window as any).page
  await expect.poll(() => connection.listenerCount('Target.targetCrashed')).toBe(1)
})

test('a mail address that no program opens says so', async () => {
  const text = 'The system found no program that opens mailto:somebody@example.com.'
  using _ = vi.spyOn(shell.desktop, 'open').mockRejectedValueOnce(new Error(text))
  await inPage(`void window.open('mailto:somebody@example.com')`)
  await expect.poll(() => inPage('document.body.innerText')).toContain(text)
})

test('what no window shows is saved once, and a document opens in its own program', async () => {
  const folder = (bench.app.downloadsDir = join(bench.dir, 'downloads'))
  const before = whatWasOpened().length
  const told = vi.spyOn(shell.window!, 'send')
  onTestFinished(() => void told.mockRestore())
  for (const [name, more] of [
    ['sums.csv'],
    // It may be a program, whatever it calls itself.
    ['setup.exe', { mime: 'application/msword' }],
    // Other programs note what they open.
    ['secret.docx', { private: '1' }],
  ] as const) {
    const { id } = await bench.upload(name, 'a;b\0\0\0', more)
    await Promise.all([1, 2].map(() => openLink(shell, `${bench.url}/api/files/${id}`)))
    expect(told).toHaveBeenLastCalledWith('onDownload', { name, isSaved: true })
  }
  expect(whatWasOpened().slice(before)).toEqual([join(folder, 'sums.csv'), join(folder, 'sums.csv')])
  expect(readdirSync(folder).sort()).toEqual(['secret.docx', 'setup.exe', 'sums.csv'])
  expect(await screen.windows()).toBe(1)
})

test('a recording of the screen, as many a program makes it, opens in a window', async () => {
  const { id } = await bench.upload('take.mkv', '\x1aE\xdf\xa3\0\0\0', { mime: 'video/x-matroska' })
  await openLink(shell, `${bench.url}/api/files/${id}`)
  await expect.poll(screen.activeWindow).toContain('take.mkv')
  await press('alt+F4')
  await expect.poll(screen.windows).toBe(1)
})

test('a window for a file is no larger than what is free of the screen', () => {
  const workArea = { x: 0, y: 28, width: 1366, height: 740 }
  const place = middleOf({ bounds: workArea, workArea } as Display, { width: 1000, height: 800 })
  expect(place).toEqual({ x: 183, y: 28, width: 1000, height: 740 })
})

const LINK = '<a href="https://five.example/" style="display: block; height: 900px">A link</a>'

test.each([
  ['page.html', async () => LINK],
  ['paper.pdf', () => shell.bridge.printPdf!(LINK)],
])('a link in the stored file %s opens outside, and the file stays', async (name, content) => {
  const { id } = await bench.upload(name, await content())
  await openLink(shell, `${bench.url}/api/files/${id}`)
  // The file appears some time after its window. It takes a second click only if it is still there.
  const before = whatWasOpened().length
  const clicked = async () => {
    await click(900, 500)
    return whatWasOpened().length - before
  }
  await expect.poll(clicked, { interval: 300 }).toBeGreaterThan(1)
  expect(whatWasOpened().at(-1)).toBe('https://five.example/')
  // While the last click is still under way, the engine hears no other wish to leave.
  await expect.poll(screen.closeOthers, { interval: 300 }).toBe(0)
})

test('a site in a frame has no way to the program, and opens nothing until it is clicked', async () => {
  const { previewUrl } = await buildSite(bench, {
    'index.html': pageWith('<script src="app.js"></script>'),
    'app.js': `open('https://unasked.example/')
      onclick = () => open('https://clicked.example/' + typeof brennicShell + '-' + self.origin)`,
  })
  const before = whatWasOpened().length
  // What it begins as loads first, and becomes the page.
  await inPage(`new Promise((resolve) => {
    let loads = 0
    document.body.append(Object.assign(document.createElement('iframe'), {
      id: 'site', sandbox: '${SITE_SANDBOX.running}', src: '${previewUrl}', onload: () => ++loads === 2 && resolve(),
      style: 'position: fixed; inset: 0; z-index: 99; width: 100%; height: 100%',
    }))
  })`)
  const clicked = async () => {
    await click(900, 500)
    return whatWasOpened().slice(before)
  }
  await expect.poll(clicked, { interval: 300 }).toContain('https://clicked.example/undefined-null')
  expect(whatWasOpened().slice(before)).not.toContain('https://unasked.example/')
  await inPage(`document.querySelector('#site').remove()`)
})

test('an artifact opens nothing, however it is clicked', async () => {
  const leak = `<body style="margin: 0; height: 100vh" onclick="window.open('https://leak.example/'); top.postMessage(typeof brennicShell, '*')">`
  const nested = `<iframe style="position: fixed; inset: 0; width: 100%; height: 100%" srcdoc="${escapeHtml(leak)}"></iframe>`
  const disguised = `${leak}<script>history.replaceState(null, '', '/elsewhere')</script>`
  const before = whatWasOpened().length
  for (const page of [leak, nested, disguised]) {
    await inPage(`{
      document.body.insertAdjacentHTML('beforeend', '<iframe id="artifact" sandbox="allow-scripts" src="/artifact-frame" style="position: fixed; inset: 0; z-index: 99; width: 100%; height: 100%">')
      self.clicks = []
      onmessage = ({ source, data }) => void (data.type ? source.postMessage({ page: ${JSON.stringify(page)} }, '*') : clicks.push(data))
    }`)
    const clicked = () => click(900, 500).then(() => inPage('clicks.slice(0, 2)'))
    await expect.poll(clicked, { interval: 300 }).toEqual(['undefined', 'undefined'])
    await inPage(`document.querySelector('#artifact').remove()`)
  }
  await inPage(`void window.open('https://afterwards.example/')`)
  await expect.poll(whatWasOpened).toContain('https://afterwards.example/')
  expect(whatWasOpened().slice(before)).not.toContain('https://leak.example/')
})

test('shortcuts reach the program from an artifact, unless its page uses them or makes them up', async () => {
  const artifact = `<body style="margin: 0; height: 100vh"><script>
    addEventListener('keydown', (event) => {
      if (event.key === 'y') event.preventDefault()
      if (event.isTrusted) dispatchEvent(new KeyboardEvent('keydown', { key: 'i', ctrlKey: true }))
    })
    top.postMessage('loaded', '*')
  </script>`
  await inPage(`{
    document.body.insertAdjacentHTML('beforeend', '<iframe id="artifact" sandbox="allow-scripts" src="/artifact-frame" style="position: fixed; inset: 0; z-index: 99; width: 100%; height: 100%">')
    self.heard = []
    addEventListener('keydown', ({ key }) => heard.push(key))
    onmessage = ({ source, data }) => {
      if (data === 'loaded') heard.push(data)
      if (data.type === 'brennic-artifact-ready') source.postMessage({ page: ${JSON.stringify(artifact).replaceAll('</', '<\\/')} }, '*')
    }
  }`)
  await expect.poll(() => inPage('heard')).toEqual(['loaded'])
  const focused = () => click(900, 500).then(() => inPage('document.activeElement.id'))
  await expect.poll(focused, { interval: 300 }).toBe('artifact')
  await press('ctrl+p', 'ctrl+y', 'a', 'ctrl+u')
  await expect.poll(() => inPage(`heard.filter((key) => key !== 'Control')`)).toEqual(['loaded', 'p', 'u'])
  await inPage(`document.querySelector('#artifact').remove()`)
})

test('the window says where a file went that its page saved', async () => {
  const { connection } = (shell.window as any).page
  const toFolder = { behavior: 'allow', downloadPath: bench.dir, eventsEnabled: true }
  await connection.send('Browser.setDownloadBehavior', toFolder)
  await inPage(
    `Object.assign(document.createElement('a'), { href: 'data:,Milk', download: 'list.txt' }).click()`,
  )
  await expect.poll(() => inPage('document.body.innerText')).toContain('Saved to Downloads: list.txt')
})

test('news for a page that is loading waits until it listens', async () => {
  const window = shell.window!
  const loaded = window.load(pageUrl(shell))
  window.fire('test-news', 'early')
  await loaded
  const heard = `new Promise((resolve) => addEventListener('test-news', ({ detail }) => resolve(detail)))`
  expect(await inPage(heard)).toBe('early')
  await interfaceBack()
})

test('F5 that the engine takes itself, for the page is still loading, does not put the window away', async () => {
  await inPage('window.mark = 1')
  const { session } = (shell.window as any).page
  session.send('Page.reload').catch(() => {})
  await expect.poll(() => inPage('window.mark ?? null').catch(() => 1)).toBe(null)
  await interfaceBack()
  expect(shell.window!.state).toMatchObject({ minimized: false, focused: true })
})

test('no title of a window that loads tells the launch token', async () => {
  const addresses: string[] = []
  const { session } = (shell.window as any).page
  session.on('Page.frameNavigated', ({ frame }: any) => addresses.push(frame.url))
  await press('F5')
  await expect.poll(() => addresses).toEqual([`${bench.url}/`])
  await interfaceBack()
})

test('only the interface itself has the way to the program', async () => {
  expect(await inPage('Object.keys(brennicShell).slice(0, 5)')).toEqual([
    'isDesktop',
    'platform',
    'shortcutsNeedX',
    'token',
    'locale',
  ])
  expect(await inPage(`brennicShell.copyText('Copied')`)).toBe(true)
  expect(await shell.desktop.readClipboard()).toBe('Copied')
  const inFrame = await inPage(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/window.html' })
    frame.onload = () => resolve(typeof frame.contentWindow.brennicShell)
    document.body.append(frame)
  })`)
  expect(inFrame).toBe('undefined')
})

test.for([
  ['light', 'rgb(236, 238, 236)'],
  ['dark', 'rgb(20, 22, 21)'],
] as const)('a stored file gets a title in the colours of the program: %s', async ([theme, colour]) => {
  await bench.put('/api/settings', { theme })
  await expect.poll(() => inPage('document.documentElement.dataset.theme')).toBe(theme)
  const shown = await inPage(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/window.html?name=Notes&file=/api/files/x' })
    frame.onload = () => {
      resolve(frame.contentDocument.querySelector('meta[name=theme-color]').content)
      frame.remove()
    }
    document.body.append(frame)
  })`)
  expect(shown).toBe(colour)
})

test('no key and no button brings the browser out', async () => {
  await press('ctrl+t', 'ctrl+n', 'ctrl+shift+n', 'ctrl+l', 'ctrl+p', 'ctrl+j', 'ctrl+u', 'ctrl+s')
  await press('F1', 'F12')
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(await screen.windows()).toBe(1)
  expect(await screen.activeWindow()).toContain('Brennic AI')
})

test('Control+F finds a text in the window, as in a browser', async () => {
  await inPage(`document.querySelector('#composer').focus()`)
  await press('ctrl+f', 'B', 'r', 'e', 'n', 'n', 'i', 'c', 'Return', 'Escape')
  await expect.poll(() => inPage('getSelection().toString()')).toMatch(/brennic/i)
  expect(await inPage(`document.querySelector('#composer').value`)).toBe('')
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

test('with a tray icon the window goes away when it is closed, and comes back as it was', async () => {
  shell.hasTray = true
  await inPage('window.mark = 1')
  await press('alt+F4')
  await expect.poll(() => shell.window!.state.hidden).toBe(true)
  expect(await screen.windows()).toBe(0)
  await expect.poll(() => inPage('document.visibilityState')).toBe('hidden')
  await openWindow(shell)
  expect(shell.window!.state).toMatchObject({ hidden: false, focused: true })
  expect(await inPage('window.mark')).toBe(1)

  // The display on which it lay has gone meanwhile. Without a tray icon it was put into the taskbar.
  const { bounds } = shell.window!.state
  for (const [hasTray, isAway] of [
    [true, 'hidden'],
    [false, 'minimized'],
  ] as const) {
    shell.hasTray = hasTray
    await shell.window!.place({ ...bounds, x: 1590 })
    await press('alt+F4')
    await expect.poll(() => shell.window!.state[isAway]).toBe(true)
    await openWindow(shell)
    await expect.poll(() => shell.window!.state.bounds.x).toBeLessThan(800)
  }

  // Only a strip of the open window was left on the other display.
  await shell.window!.place({ ...bounds, x: 1500 })
  await expect.poll(() => shell.window!.state.bounds.x).toBe(1500)
  await openWindow(shell)
  await expect.poll(() => shell.window!.state.bounds.x).toBeLessThan(800)
})

test('a page whose process is killed comes back by itself, and the log says why', async () => {
  const log = join(bench.dir, 'logs', 'window.log')
  rmSync(log, { force: true })
  const { session } = (shell.window as any).page
  using load = vi.spyOn(shell.window!, 'load')
  const send = session.send.bind(session)
  const order: string[] = []
  using _ = vi.spyOn(session, 'send').mockImplementation(async (method, ...params) => {
    const isCover = method === 'Page.setDocumentContent'
    // A busy PC is late in covering the window, and must not cover the page that comes next.
    if (isCover) await expect.poll(() => load.mock.calls).toHaveLength(1)
    if (method === 'Page.navigate') order.push('page')
    const answer = await send(method, ...params)
    if (isCover) order.push('cover')
    return answer
  })
  session.send('Page.crash').catch(() => {})
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toMatch(/^\S+Z page process ended: \w+ \(exit \d+\)\n$/)
  await interfaceBack()
  // Keys reach the page only then.
  await load.mock.results[0].value
  expect(order, readFileSync(log, 'utf8')).toEqual(['page', 'cover', 'page'])
})

test('a core that does not answer is tried again, and no token reaches the log', async () => {
  using silence = vi.spyOn(bench.app, 'handle').mockImplementation(async (req) => void req.socket.destroy())
  await press('F5')
  const log = join(bench.dir, 'logs', 'window.log')
  await expect
    .poll(() => existsSync(log) && readFileSync(log, 'utf8'))
    .toMatch(/ page failed to load: ERR_EMPTY_RESPONSE \(-324\)\n$/)
  silence.mockRestore()
  await interfaceBack()
  expect(readFileSync(log, 'utf8')).not.toContain(bench.token)
})

test('a web engine that ends and does not start again at once brings the window back later', async () => {
  const window = shell.window as any
  using _ = vi.spyOn(window, 'openPage').mockRejectedValueOnce(new Error('There is no memory left.'))
  // It ends in the middle of a reload.
  const asked = Promise.withResolvers<void>()
  using __ = vi.spyOn(bench.app, 'handle').mockImplementationOnce(async () => asked.resolve())
  await press('F5')
  await asked.promise
  const { processInfo } = await window.page.connection.send('SystemInfo.getProcessInfo')
  process.kill(processInfo.find(({ type }: { type: string }) => type === 'browser').id, 'SIGKILL')
  const log = join(bench.dir, 'logs', 'window.log')
  await expect
    .poll(() => readFileSync(log, 'utf8'))
    .toMatch(/did not open again: There is no memory left\.\n$/)
  await interfaceBack()
  await expect.poll(screen.activeWindow).toContain('Brennic AI')
  // The person can type on.
  const focus = () => inPage(`document.querySelector('#composer')?.focus(), document.activeElement.id`)
  await expect.poll(focus).toBe('composer')
  await press('h', 'i')
  await expect.poll(() => inPage(`document.querySelector('#composer').value`)).toBe('hi')
})

test('what is half written in the settings is saved when its page loads anew, and before the program ends', async () => {
  bench.model.reply('- [ ] Order it')
  const { id } = await bench.post('/api/chats')
  await bench.ask(id, 'What is left?')
  const written = `document.querySelector('textarea[aria-label="Custom instructions"]')`
  const click = (button: string) =>
    `[...document.querySelectorAll('button')].find((it) => [it.ariaLabel, it.textContent].includes('${button}'))?.click()`
  const write = async (text: string) => {
    await expect.poll(() => inPage(`!!document.querySelector('#composer')`)).toBe(true)
    await inPage(click('Settings'))
    await expect.poll(() => inPage(`${click('Personalize')}, !!${written}`)).toBe(true)
    await inPage(`${written}.select(), document.execCommand('insertText', false, '${text}')`)
  }
  const saved = () => bench.app.store.settings.systemPrompt
  await write('Be brief.')
  await press('F5')
  await expect.poll(saved).toBe('Be brief.')
  await interfaceBack()
  const task = `document.querySelector('[aria-label="Task: Order it"]')`
  const openChat = `document.querySelector('.sidebar-row > .row')?.click()`
  await expect.poll(() => inPage(`${openChat}, !!${task}`)).toBe(true)
  await write('Be kind.')
  // What would be saved a moment later is not.
  await inPage(`{ const later = setTimeout; setTimeout = (work, wait) => wait ? 0 : later(work) }`)
  await inPage(`${task}.click()`)
  await leavePage(shell)
  expect(saved()).toBe('Be kind.')
  const { messages } = bench.app.store.getChat(id)!
  expect(messages.at(-1)).toMatchObject({ parts: [{ structuredState: expect.anything() }] })
})
