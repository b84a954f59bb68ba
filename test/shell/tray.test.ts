import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { config } from '../../core/config.ts'
import { startDesktop } from '../../shell/desktop/start.ts'
import { ROOT, readLaunch } from '../../shell/launch.ts'
import { secondStart } from '../../shell/second-start.ts'
import { createBridge } from '../../shell/services/bridge.ts'
import type { Shell } from '../../shell/shell.ts'
import { startTaskbar } from '../../shell/tray/taskbar.ts'
import { createTray } from '../../shell/tray/tray.ts'
import { createWindow } from '../../shell/window/main-window.ts'
import { pageUrl } from '../../shell/window/page-url.ts'
import { allAgents, reaches, startAgent, startSwarm } from '../core/agents/crew.ts'
import { fakeTool } from '../core/loop/fake-tool.ts'
import { type Bench, freshFolder, shared, start } from '../start.ts'
import { inPageOf } from './in-page.ts'
import { type Panel, startBus, startPanel } from './panel.ts'
import { leftBehind, Program } from './program.ts'
import { press, startScreen } from './screen.ts'

let screen: Awaited<ReturnType<typeof startScreen>>
let bus: Awaited<ReturnType<typeof startBus>>
let panel: Panel
beforeAll(async () => {
  screen = await startScreen()
  bus = await startBus()
  panel = await startPanel()
})
afterAll(async () => {
  await panel[Symbol.asyncDispose]()
  bus[Symbol.dispose]()
  await screen[Symbol.asyncDispose]()
})

test('a start into the tray shows only the icon; a closed window waits there, and Quit leaves nothing', async () => {
  const dir = await freshFolder()
  // The mark is taken away once the start has shown whatever it shows.
  const bounds = { x: 100, y: 100, width: 1000, height: 700 }
  const saved = { bounds, maximized: true, relaunch: true, at: 0 }
  writeFileSync(join(dir, 'window-state.json'), JSON.stringify(saved))
  await using program = new Program(dir, ['--quiet', '--tray'], { DBUS_SESSION_BUS_ADDRESS: bus.address })
  await expect.poll(panel.tooltip).toBe('Brennic AI: 0 working, 0 waiting')
  await expect.poll(() => existsSync(join(dir, 'config', 'autostart', 'brennic-ai.desktop'))).toBe(true)
  await expect.poll(() => program.savedWindow().relaunch).toBe(false)
  expect(await screen.windows()).toBe(0)

  await panel.clickIcon()
  await expect.poll(screen.activeWindow).toContain('Brennic AI')
  await press('alt+F4')
  await expect.poll(screen.windows).toBe(0)
  await expect.poll(program.savedWindow).toMatchObject({ bounds, maximized: true, hidden: true })
  await panel.choose('Quit')
  expect(await program.ended()).toBe(0)
  await expect.poll(() => leftBehind(dir)).toEqual([])
})

describe('around a core of this process', () => {
  let bench: Bench
  let shell: Shell
  let tea: string
  const inPage = (expression: string) => inPageOf(shell.window, expression)
  const shown = () => expect.poll(() => inPage('document.body.innerText').catch(() => ''))
  const goAway = async () => {
    await shell.window!.hide()
    panel.notices.length = 0
  }
  async function chatAbout(title: string): Promise<string> {
    const { id } = await bench.post('/api/chats')
    await bench.patch(`/api/chats/${id}`, { title })
    bench.model.reply(`All about ${title}.`)
    await bench.ask(id, 'Tell me')
    return id
  }

  beforeAll(async () => {
    vi.spyOn(console, 'warn').mockReturnValue()
    bench = await start({ tools: [fakeTool('paint_wall', { risk: 'exec' })] })
    bench.app.distDir = await shared('interface')
    process.env.XDG_CONFIG_HOME = bench.dir
    const about = { appName: 'Test', appId: 'test', args: [], userAgent: '' }
    const icon = join(ROOT, 'build', 'icon.png')
    const desktop = await startDesktop({ ...about, icon, folder: join(bench.dir, 'engine') })
    shell = { launch: readLaunch([], { BRENNIC_DATA_DIR: bench.dir }), desktop, core: bench.app } as Shell
    shell.bridge = bench.app.bridge = createBridge(shell)
    createTray(shell)
    await createWindow(shell)
    startTaskbar(shell)
    await vi.waitUntil(() => shell.window!.state.focused)
    tea = await chatAbout('green_tea')
  })
  afterAll(async () => {
    shell.quitting = true
    await shell.desktop.end()
    await bench[Symbol.asyncDispose]()
  })

  test('away, the person gets a notice whose click opens that chat, with the keyboard in it', async () => {
    expect(panel.notices).toEqual([])
    await goAway()
    await chatAbout('coffee')
    await expect.poll(() => panel.notices).toMatchObject([{ title: 'Chat answer finished' }])
    await expect
      .poll(() => {
        panel.clickNewestNotice()
        return shell.window!.state.focused
      })
      .toBe(true)
    await shown().toContain('All about coffee.')
    await expect.poll(() => inPage('document.hasFocus()')).toBe(true)
  })

  test('tooltip and menu follow the work, and their items lead to it', async () => {
    await goAway()
    bench.model.reply({ tools: [{ name: 'paint_wall' }] })
    const { id } = await startAgent(bench, 'Paint the hall', { tools: ['web'] })
    await expect.poll(panel.tooltip).toBe('Brennic AI: 1 working, 2 waiting')
    await expect
      .poll(panel.menu)
      .toEqual([
        ...['Open Brennic AI', 'Open latest finished item', 'Approve next item', '(1 working · 2 waiting)'],
        ...['Stop all agents', '-', 'New chat', 'Open browser', 'Agents', 'Stop current answer', '-'],
        ...['coffee', 'green__tea', '-', 'Quit'],
      ])
    await panel.choose('Approve next item')
    await shown().toContain('Transcript')

    // One agent runs, the others wait for its place.
    await bench.put('/api/settings', { maxParallelAgents: 1 })
    await startSwarm(bench, ['One', 'Two'])
    const asked = bench.model.calls.length
    await panel.choose('Stop all agents')
    await reaches(bench, id, 'stopped')
    await expect.poll(panel.menu).toContain('(0 working · 0 waiting)')
    expect(panel.menu()).toContain('(Approve next item)')
    expect((await allAgents(bench)).map(({ status }) => status)).toEqual(['stopped', 'stopped', 'stopped'])
    expect(bench.model.calls).toHaveLength(asked)

    await panel.choose('green__tea')
    await shown().toContain('All about green_tea.')
    bench.model.reply({ text: 'Once upon', ends: 'stalled' })
    const story = bench.ask(tea, 'A story')
    await shown().toContain('Once upon')
    await panel.choose('Stop current answer')
    expect(await story).toMatchObject({ status: 'stopped' })
  })

  test('what a start asks for waits until the page is ready, and outlasts the chat of the last time', async () => {
    const cocoa = await chatAbout('cocoa')
    const loaded = shell.window!.load(pageUrl(shell))
    await secondStart(shell, [`--open-chat=${cocoa}`])
    await loaded
    await shown().toContain('All about cocoa.')
    await secondStart(shell, ['--new-chat'])
    await shown().not.toContain('All about')
  })

  test('a hidden window goes to the taskbar when the panel has gone, and the next panel gets the icon', async () => {
    config.trayPatience = 10
    await goAway()
    await panel[Symbol.asyncDispose]()
    await expect.poll(screen.isMinimized).toBe(true)
    panel = await startPanel()
    await expect.poll(panel.menu).toContain('Quit')
    await expect.poll(() => shell.hasTray).toBe(true)
  })
})
