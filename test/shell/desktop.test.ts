import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { sleep } from '../../common/time.ts'
import { runProgram } from '../../core/system/platform.ts'
import type { TitleButtons } from '../../shell/desktop/chromium/frame.ts'
import { parseCombination } from '../../shell/desktop/combinations.ts'
import type { Desktop } from '../../shell/desktop/desktop.ts'
import { globalShortcuts } from '../../shell/desktop/shortcuts.ts'
import { startDesktop } from '../../shell/desktop/start.ts'
import { windowCatcher } from '../../shell/desktop/x11/catch.ts'
import { xFrame } from '../../shell/desktop/x11/frame.ts'
import { onNewWindow } from '../../shell/desktop/x11/new-windows.ts'
import { eventMask, XServer } from '../../shell/desktop/x11/server.ts'
import { xGrabKeys } from '../../shell/desktop/x11/shortcuts.ts'
import { type Bench, shared, start } from '../start.ts'
import { inPageOf } from './in-page.ts'
import { OTHER, press, startScreen } from './screen.ts'

let screen: Awaited<ReturnType<typeof startScreen>>
let bench: Bench
let desktop: Desktop

const mouse = (steps: string) => once(spawn('xdotool', steps.split(' ')), 'exit')

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  screen = await startScreen()
  bench = await start()
  bench.app.distDir = await shared('interface')
  const folder = join(bench.dir, 'engine')
  desktop = await startDesktop({ appName: 'Test', appId: 'test', icon: '', folder, args: [], userAgent: '' })
})

afterAll(async () => {
  await desktop.end()
  await bench[Symbol.asyncDispose]()
  await screen[Symbol.asyncDispose]()
})

test.each([
  ['CommandOrControl+Shift+Space', 'linux', 'control+shift+space'],
  ['shift + CTRL + space', 'linux', 'control+shift+space'],
  ['Cmd+Option+Esc', 'win32', 'alt+control+escape'],
  ['Cmd+Ctrl+F12', 'darwin', 'control+super+f12'],
  ['Ctrl+Alt+Plus', 'linux', 'alt+control+plus'],
  ...['J', 'Hyper+J', 'Ctrl+Shift', 'Ctrl+Nothing', 'Ctrl+J+K', 'Ctrl+', 'constructor+J', ''].map((text) => [
    text,
    'linux',
    undefined,
  ]),
])('"%s" on %s is the combination %s', (text, platform, id) => {
  expect(parseCombination(text!, platform)?.id).toBe(id)
})

test('a shortcut is bound once, and one that is released is free for other programs', async () => {
  const server = await XServer.connect()
  onTestFinished(() => {
    desktop.releaseShortcuts()
    other.releaseAll()
    server.X.terminate()
  })
  const other = globalShortcuts(xGrabKeys(server))
  const pressed: string[] = []
  const bind = (text: string) => desktop.bindShortcut!(text, () => pressed.push(text))
  const wanted = ['ctrl+shift+j', 'Shift+Control+J', 'Cmd+Alt+Esc', 'Hyper+K']
  expect(await Promise.all(wanted.map(bind))).toEqual([true, false, true, false])
  expect(desktop.holdsShortcut('CommandOrControl+Shift+J')).toBe(true)
  await press('k', 'ctrl+alt+e', 'ctrl+shift+j', 'Caps_Lock', 'ctrl+alt+Escape', 'Caps_Lock')
  await expect.poll(() => pressed).toEqual(['ctrl+shift+j', 'Cmd+Alt+Esc'])

  const take = () => other.bind('Ctrl+Shift+J', () => {})
  expect(await take()).toBe(false)
  desktop.releaseShortcut('Control+Shift+J')
  await expect.poll(take).toBe(true)
  expect(await bind('Ctrl+Shift+J')).toBe(false)
  expect([desktop.holdsShortcut('Ctrl+Shift+J'), desktop.holdsShortcut('Ctrl+Alt+Escape')]).toEqual([
    false,
    true,
  ])

  // The shortcut is released before the system has answered, and bound again.
  const first = bind('Ctrl+Alt+U')
  desktop.releaseShortcut('Ctrl+Alt+U')
  expect(await Promise.all([first, bind('ctrl+alt+u')])).toEqual([false, true])
  await press('ctrl+alt+u')
  await expect.poll(() => pressed.slice(2)).toEqual(['ctrl+alt+u'])
})

test('a floating window is all page, keeps what was typed while it is hidden, and hands the keyboard back', async () => {
  await screen.otherProgram()
  const window = await desktop.openWindow!({
    origin: bench.url,
    minimum: { width: 420, height: 320 },
    floating: true,
  })
  onTestFinished(() => window.close())
  const inPage = (expression: string) => inPageOf(window, expression)
  const type = async (...keys: string[]) => {
    await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
    await press(...keys)
  }
  await window.place({ x: 400, y: 300, width: 680, height: 540 })
  await window.load(`${bench.url}/window.html`)
  await inPage(`document.body.innerHTML = '<header>Title</header><input id="box">'; box.focus()`)
  await window.show({ focus: true })
  await expect.poll(() => inPage('[screenX, screenY, innerWidth, innerHeight]')).toEqual([400, 300, 680, 540])
  expect(await screen.floats(window.handle!)).toBe(true)

  await type('t', 'e')
  await expect.poll(() => inPage('box.value')).toBe('te')
  await window.hide()
  await expect.poll(screen.activeWindow).toBe(OTHER)
  await window.show({ focus: true })
  await type('a', 'ctrl+a')
  await expect.poll(desktop.readSelection!).toMatchObject({ text: 'tea' })
  await inPage(`box.type = 'password', box.value = 'Sommerregen!'`)
  await press('ctrl+a')
  await expect.poll(desktop.readSelection!).toEqual({ text: 'Sommerregen!', mayBePassword: true })

  await mouse('mousemove 600 320 mousedown 1 mousemove 650 350')
  await expect.poll(() => inPage('[screenX, screenY]')).toEqual([450, 330])
  await mouse('mouseup 1 mousemove 1128 868 mousedown 1 mousemove 600 800')
  await expect.poll(() => window.state.bounds).toEqual({ x: 450, y: 330, width: 420, height: 472 })
  await mouse('mouseup 1')
  expect(await desktop.pointer()).toEqual({ x: 600, y: 800 })

  // Under Wayland, when a program without X is in front: the window manager holds what is selected there.
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const server = await XServer.connect()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    server.X.terminate()
  })
  await screen.otherProgram()
  const manager = await server.read(server.root, '_NET_SUPPORTING_WM_CHECK')
  await server.write(server.root, '_NET_SUPPORTING_WM_CHECK', 'WINDOW', [window.handle!])
  await server.write(server.root, '_NET_ACTIVE_WINDOW', 'WINDOW', [0])
  const { text, later } = await desktop.readSelection!()
  expect([text, await later?.()]).toEqual(['', { text: 'Sommerregen!', mayBePassword: true }])
  await server.write(server.root, '_NET_SUPPORTING_WM_CHECK', 'WINDOW', manager)
})

test('what was copied can be put back in all its formats', async () => {
  const window = await desktop.openWindow!({ origin: bench.url, minimum: { width: 420, height: 320 } })
  onTestFinished(() => window.close())
  const inPage = (expression: string) => inPageOf(window, expression)
  await window.load(`${bench.url}/window.html`)
  await inPage(`document.body.innerHTML = '<p contenteditable id="box"><b>Sum</b></p>'; box.focus()
    box.onpaste = ({ clipboardData }) => { pasted = clipboardData.getData('text/html') }`)
  await window.show({ focus: true })
  await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
  await press('ctrl+a', 'ctrl+c')
  await expect.poll(desktop.readClipboard).toBe('Sum')

  const putBack = await desktop.keepClipboard!()
  await desktop.writeClipboard('Something else')
  await putBack()
  // By now this program holds the clipboard.
  await (await desktop.keepClipboard!())()
  await press('ctrl+v')
  await expect.poll(() => inPage('globalThis.pasted')).toMatch(/<b[ >].*Sum/)
  await desktop.writeClipboard('Something else')
  expect(await desktop.readClipboard()).toBe('Something else')
})

test('a new window is caught also when the window manager takes it a moment later', async () => {
  const [ours, engine] = [await XServer.connect(), await XServer.connect()]
  const letGo = screen.holdManager()
  onTestFinished(() => {
    letGo()
    for (const { X } of [ours, engine]) X.terminate()
  })
  const catchWindow = windowCatcher(ours, 'late')
  const [id, [name, type]] = [engine.X.AllocID(), await ours.atoms(['WM_CLASS', 'STRING'])]
  ours.watch((event) => event.name === 'ReparentNotify' && event.wid === id && letGo())

  const caught = catchWindow(async () => {
    engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
    engine.X.MapWindow(id)
    engine.X.ChangeProperty(0, id, name, type, 8, 'late\0late\0')
  })
  expect(await caught).toBe(id)
})

test('a new window is known also when the engine says late whose it is, as on a busy machine', async () => {
  const [ours, engine] = [await XServer.connect(), await XServer.connect()]
  onTestFinished(() => {
    for (const { X } of [ours, engine]) X.terminate()
  })
  const greet = vi.fn()
  onNewWindow(ours, 'slow', greet)
  const [id, [name, type]] = [engine.X.AllocID(), await ours.atoms(['WM_CLASS', 'STRING'])]
  engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  await sleep(1200)
  engine.X.ChangeProperty(0, id, name, type, 8, 'slow\0slow\0')
  await expect.poll(() => greet.mock.calls).toEqual([[id, '']])
})

test("after a change of the display's scale the engine's menu stays covered, and the window fills what room there is", async () => {
  const server = await XServer.connect()
  onTestFinished(() => server.X.terminate())
  const id = server.X.AllocID()
  server.X.CreateWindow(id, server.root, 0, 0, 800, 500, 0, 0, 0, 0, {})
  const frame = xFrame(server, { id, minimum: { width: 700, height: 400 } }, () => {})
  await frame.place({ x: 100, y: 50, width: 900, height: 500 })
  await frame.show({ focus: false })
  // GNOME goes by this alone.
  expect(await server.read(id, '_NET_WM_USER_TIME')).toEqual([0])
  const cover = async () => {
    const { out } = await runProgram('xwininfo', ['-id', String(id), '-children'])
    return out.match(/\d+x\d+\+\d+\+\d+/)?.[0]
  }

  const buttons: TitleButtons = { width: 90, height: 28, color: [0, 0, 0], pixelRatio: 1 }
  await frame.coverMenu!(buttons, 1)
  await expect.poll(cover).toBe('58x28+810+0')
  // Left of its menu the engine shows that the page is enlarged.
  await frame.coverMenu!({ ...buttons, width: 130 }, 1)
  await expect.poll(cover).toBe('98x28+770+0')
  await server.write(id, '_NET_WM_OPAQUE_REGION', 'CARDINAL', [0, 0, 800, 500])
  // Another window that opened just then has told the new scale.
  server.scale = 2
  await frame.coverMenu!({ ...buttons, pixelRatio: 2 }, 2)
  await expect.poll(cover).toBe('116x56+1420+0')
  const { x, width, height } = (await frame.look()).bounds
  expect([width, height]).toEqual([800, 500])
  // It would have reached over the edge; a border is left.
  expect(x).toBeLessThan(10)
  expect(await server.read(id, '_NET_WM_OPAQUE_REGION')).toEqual([0, 0, 0, 0])
})

test.each([
  ['leaves it its pixels', false],
  ['resizes it', true],
])(
  'the window is as large as before in a new scale of the display when the manager %s',
  async (_, resizes) => {
    const server = await XServer.connect()
    onTestFinished(() => server.X.terminate())
    const id = server.X.AllocID()
    server.X.CreateWindow(id, server.root, 0, 0, 600, 400, 0, 0, 0, 0, {})
    const frame = xFrame(server, { id, minimum: { width: 400, height: 300 } }, () => {})
    const size = async () => {
      const { width, height } = (await frame.look()).bounds
      return [width, height]
    }
    await frame.place({ x: 900, y: 500, width: 600, height: 400 })
    await frame.show({ focus: false })
    // However busy the machine is, the manager answers a moment before the engine.
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now())
    onTestFinished(() => void now.mockRestore())
    for (const [scale, seen] of [
      [2, [1200, 800]],
      [1, [300, 200]],
    ] as const) {
      if (resizes) {
        server.X.ConfigureWindow(id, { width: 600 * scale, height: 400 * scale })
        await expect.poll(size).toEqual(seen)
      }
      await frame.coverMenu!({ width: 90, height: 28, color: [0, 0, 0], pixelRatio: scale }, scale)
      await expect.poll(size).toEqual([600, 400])
    }
  },
)

test("the window's shadow grows once with the display's scale, though the page tells the scale twice", async () => {
  const server = await XServer.connect()
  onTestFinished(() => server.X.terminate())
  const id = server.X.AllocID()
  server.X.CreateWindow(id, server.root, 0, 0, 808, 504, 0, 0, 0, 0, {})
  await server.write(id, '_GTK_FRAME_EXTENTS', 'CARDINAL', [4, 4, 0, 4])
  const frame = xFrame(server, { id, minimum: { width: 700, height: 400 } }, () => {})
  const tellScale = () => frame.coverMenu!({ width: 90, height: 28, color: [0, 0, 0], pixelRatio: 2 }, 2)
  const write = server.write.bind(server)
  vi.spyOn(server, 'write').mockImplementationOnce(async (...shadow) => {
    await write(...shadow)
    await tellScale()
  })
  await tellScale()
  expect(await server.read(id, '_GTK_FRAME_EXTENTS')).toEqual([8, 8, 0, 8])
})

test('a window that comes back behind a dialog leaves the keyboard to its program, also when the dialog closes', async () => {
  const server = await XServer.connect()
  onTestFinished(() => server.X.terminate())
  const { X, root } = server
  const make = () => {
    const id = X.AllocID()
    X.CreateWindow(id, root, 0, 0, 400, 300, 0, 0, 0, 0, {})
    return id
  }
  const active = () => server.read(root, '_NET_ACTIVE_WINDOW')
  const open = async (owner?: number) => {
    const id = make()
    await server.write(id, 'WM_HINTS', 'WM_HINTS', [1, 1, 0, 0, 0, 0, 0, 0, 0])
    if (owner) await server.write(id, 'WM_TRANSIENT_FOR', 'WINDOW', [owner])
    X.MapWindow(id)
    await expect.poll(active).toEqual([id])
    return id
  }
  const own = make()
  const frame = xFrame(server, { id: own, minimum: { width: 100, height: 100 } }, () => {})
  await frame.show({ focus: true })
  await frame.minimize()
  const program = await open()
  const dialog = await open(program)
  await frame.hide()
  await frame.show({ focus: false })
  const stacked = () => server.read(root, '_NET_CLIENT_LIST_STACKING')
  const order = async () => (await stacked()).filter((id) => [own, program].includes(id))
  await expect.poll(order).toEqual([own, program])
  X.DestroyWindow(dialog)
  await expect.poll(active).toEqual([program])
  // Whoever wants the window gets it.
  await frame.show({ focus: true })
  await expect.poll(() => frame.look().then(({ focused }) => focused)).toBe(true)
  expect(await active()).toEqual([own])
})

test('a window is shown that a quick window manager had for a moment, and still calls its own', async () => {
  const [ours, engine] = [await XServer.connect(), await XServer.connect()]
  onTestFinished(() => {
    for (const { X } of [ours, engine]) X.terminate()
  })
  const id = engine.X.AllocID()
  engine.X.CreateWindow(id, engine.root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  await engine.write(id, 'WM_STATE', 'WM_STATE', [1, 0])
  const frame = xFrame(ours, { id, minimum: { width: 300, height: 200 } }, () => {})
  expect(await frame.look()).toMatchObject({ hidden: true })
  const before = await screen.windows()
  await frame.show({ focus: false })
  await expect.poll(screen.windows).toBe(before + 1)
})

test('a window that was put away comes back in its size, whatever the engine does with its shadow', async () => {
  const [ours, engine] = [await XServer.connect(), await XServer.connect()]
  onTestFinished(() => {
    for (const { X } of [ours, engine]) X.terminate()
  })
  const id = engine.X.AllocID()
  engine.X.CreateWindow(id, engine.root, 0, 0, 832, 542, 0, 0, 0, 0, { eventMask: eventMask.PropertyChange })
  const tellShadow = (sides: number[]) => engine.write(id, '_GTK_FRAME_EXTENTS', 'CARDINAL', sides)
  await tellShadow([16, 16, 10, 32])
  const [stateName, hidden] = await engine.atoms(['_NET_WM_STATE', '_NET_WM_STATE_HIDDEN'])
  let isHidden = false
  engine.watch(async ({ wid, atom }) => {
    if (wid !== id || atom !== stateName) return
    const wasHidden = isHidden
    isHidden = (await engine.read(id, '_NET_WM_STATE')).includes(hidden)
    if (isHidden === wasHidden) return
    if (!isHidden) engine.X.ConfigureWindow(id, { width: 864, height: 584 })
    await tellShadow(isHidden ? [] : [16, 16, 10, 32])
  })

  const frame = xFrame(ours, { id, minimum: { width: 700, height: 400 } }, () => {})
  await frame.place({ x: 100, y: 50, width: 800, height: 500 })
  await frame.show({ focus: true })
  await frame.hide()
  await expect.poll(() => engine.read(id, '_GTK_FRAME_EXTENTS')).toEqual([])
  await frame.show({ focus: true })
  expect((await frame.look()).bounds).toMatchObject({ width: 800, height: 500 })
})

test('what a window has stored comes along when the program had to take another port', async () => {
  const other = await start()
  other.app.distDir = bench.app.distDir
  const folder = join(bench.dir, 'moving')
  const seen: unknown[] = []
  for (const origin of [bench.url, other.url, bench.url]) {
    const moved = await startDesktop({
      appName: 'Test',
      appId: 'test',
      icon: '',
      folder,
      args: [],
      userAgent: '',
    })
    const window = await moved.openWindow!({ origin, minimum: { width: 900, height: 600 } })
    await window.load(`${origin}/window.html`)
    seen.push(await inPageOf(window, `localStorage.diary = (localStorage.diary ?? '') + 'ü'`))
    await moved.end()
  }
  expect(seen).toEqual(['ü', 'üü', 'üüü'])
})
