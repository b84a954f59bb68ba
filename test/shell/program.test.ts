import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, globSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findChromium } from '../../scripts/chromium.mjs'
import { freshFolder } from '../start.ts'
import { fakeOpeners } from './openers.ts'
import { apart, leftBehind, Program } from './program.ts'
import { OTHER, press, startScreen } from './screen.ts'
import { putFiles } from './updates/files.ts'

let screen: Awaited<ReturnType<typeof startScreen>>
let dir: string
beforeAll(async () => {
  screen = await startScreen()
  dir = await freshFolder()
})
afterAll(async () => {
  await screen[Symbol.asyncDispose]()
  rmSync(dir, { recursive: true, force: true })
})

const windowUp = () => expect.poll(screen.activeWindow).toContain('Brennic AI')

test('a restart of its own takes no keyboard, a second start brings the window forward, and a SIGTERM saves everything', async () => {
  const bounds = { x: 200, y: 100, width: 1000, height: 700 }
  writeFileSync(join(dir, 'window-state.json'), JSON.stringify({ bounds, relaunch: true, at: Date.now() }))
  await using program = new Program(dir)
  await expect.poll(() => program.savedWindow().relaunch).toBe(false)
  expect(await screen.activeWindow()).toBe('')
  await program.enter()
  await press('super+d')
  const second = new Program(dir)
  expect(await second.ended()).toBe(0)
  await windowUp()
  expect(await screen.windows()).toBe(1)

  // A title is saved only when the program ends, or some time later.
  const { id } = await program.post('/api/chats')
  await program.patch(`/api/chats/${id}`, { title: 'Named just now' })
  program.child.kill('SIGTERM')
  expect(await program.ended()).toBe(0)
  expect(readFileSync(join(dir, 'chats', `${id}.json`), 'utf8')).toContain('Named just now')
  expect(program.savedWindow()).toMatchObject({ focused: true, hidden: false, relaunch: false })
  await expect.poll(() => leftBehind(dir)).toEqual([])
})

test('the window comes back where it was, without the keyboard after a restart of the program’s own', async () => {
  const bounds = { x: 200, y: 100, width: 1000, height: 700 }
  const saved = { bounds, maximized: false, minimized: false, focused: true, hidden: false, relaunch: true }
  writeFileSync(join(dir, 'window-state.json'), JSON.stringify({ ...saved, at: Date.now() - 5 * 60_000 }))
  await screen.otherProgram()
  await using program = new Program(dir)
  await expect.poll(screen.windows).toBe(2)
  await expect.poll(() => program.savedWindow().relaunch).toBe(false)
  expect(await screen.activeWindow()).toBe(OTHER)
  await expect.poll(screen.isActiveOnTop).toBe(true)

  await program.enter()
  await program.put('/api/settings', { closeToTaskbar: false })
  expect(await new Program(dir).ended()).toBe(0)
  await windowUp()
  await press('alt+F4')
  expect(await program.ended()).toBe(0)
  expect(program.savedWindow().bounds).toEqual(bounds)
  await expect.poll(() => leftBehind(dir)).toEqual([])
})

test('closing puts the window away until the next start; Control+Q ends the program', async () => {
  await using program = new Program(dir)
  await windowUp()
  await program.enter()
  await program.put('/api/settings', { closeToTaskbar: true })
  for (let round = 0; round < 2; round++) {
    await press('alt+F4')
    await expect.poll(screen.isMinimized).toBe(true)
    // While a second, quiet start runs, the engine has time enough to bring the window back.
    const second = new Program(dir, ['--quiet'])
    expect(await second.ended()).toBe(0)
    expect(await screen.isMinimized()).toBe(true)
    await new Program(dir).ended()
    await windowUp()
  }

  // The page gets the keyboard some moments after its window.
  const pressed = async () => {
    await press('ctrl+q')
    return program.child.exitCode
  }
  await expect.poll(pressed, { interval: 500 }).toBe(0)
  await expect.poll(() => leftBehind(dir)).toEqual([])
})

test('a start during a quit waits for its end, and then opens the program', async () => {
  await using program = new Program(dir)
  await program.enter()
  await program.post('/api/app/quit')
  await using next = new Program(dir)
  expect(await program.ended()).toBe(0)
  await windowUp()
  await next.enter()
  next.child.kill('SIGTERM')
  expect(await next.ended()).toBe(0)
})

test.runIf(process.platform === 'linux')('`nohup` keeps the program when its terminal goes', async () => {
  const own = await freshFolder()
  const env = { ...process.env, ...apart(own), BRENNIC_DATA_DIR: own, DISPLAY: '', NODE_OPTIONS: '' }
  const starter = join(import.meta.dirname, '..', '..', 'bin', 'brennic-ai')
  const child = spawn('sh', ['-c', `trap '' HUP; exec ${starter}`], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  await once(child.stdout!, 'data')
  child.kill('SIGHUP')
  child.kill('SIGTERM')
  expect(await once(child, 'exit')).toEqual([0, null])
})

test('a program whose terminal has gone works on, and says where its failures can be read', async () => {
  const own = await freshFolder()
  await using program = new Program(own, [], { DISPLAY: '' })
  await program.enter()
  for (const output of [program.child.stdout, program.child.stderr]) output!.destroy()
  // Each of these has it write a line.
  for (const damaged of ['playbooks', 'workflows', 'playbooks']) {
    writeFileSync(join(own, `${damaged}.json`), 'damaged')
    await program.get(`/api/${damaged}`)
  }
  const { failureLog } = await program.get('/api/diagnostics')
  expect(readFileSync(failureLog, 'utf8')).toMatch(/playbooks\.json is damaged.*workflows\.json is damaged/s)
  await program.post('/api/app/quit')
  expect(await program.ended()).toBe(0)
})

test('no icon is left that starts the window without the program, and a window from an older one gives way', async () => {
  const home = join(await freshFolder(), "Ann's")
  const data = join(home, 'data')
  const profile = join(data, 'engine', 'window')
  putFiles(home, {
    'data/config/user-dirs.dirs': 'XDG_DESKTOP_DIR="$HOME/Schreibtisch"\n',
    'Schreibtisch/chrome-before-Default.desktop': `[Desktop Entry]\nExec=chromium --user-data-dir=${profile} --app-id=before\n`,
  })
  const stranger = spawn(
    findChromium()!,
    [`--user-data-dir=${profile}`, '--no-sandbox', '--no-first-run', 'about:blank'],
    { stdio: 'ignore' },
  )
  const ended = once(stranger, 'exit')
  await expect.poll(() => readdirSync(profile, { recursive: true })).toContain('SingletonLock')

  await using program = new Program(data, [], { HOME: home, XDG_DATA_HOME: '' })
  await windowUp()
  await ended
  const icons = () =>
    globSync('{Schreibtisch,Desktop,.gnome/apps,.local/share/applications}/*.desktop', { cwd: home })
  await expect.poll(icons).toEqual([])
  program.child.kill()
  expect(await program.ended()).toBe(0)
  expect(icons()).toEqual([])
})

test('a quit while the window is still on its way is no failure, and leaves nothing', async () => {
  await using program = new Program(dir)
  await program.enter()
  program.child.kill('SIGTERM')
  expect(await program.ended()).toBe(0)
  expect(program.output).not.toMatch(/cannot start|fail|taken/)
  await expect.poll(() => leftBehind(dir)).toEqual([])
})

test('without a display everything runs but the window, and the address is printed', async () => {
  await using program = new Program(dir, [], { DISPLAY: '' })
  await expect.poll(() => program.output).toContain('in your browser')
  const [address] = program.output.match(/http\S+/)!
  expect((await fetch(address)).status).toBe(200)
  await program.enter()
  await program.post('/api/app/quit')
  expect(await program.ended()).toBe(0)
  expect(program.output).not.toContain('taken')
})

test('of two starts at once, the one that gives way names the address of the other', async () => {
  const own = await freshFolder()
  await using one = new Program(own, [], { DISPLAY: '' })
  await using other = new Program(own, [], { DISPLAY: '' })
  const second = await Promise.race([one, other].map((program) => program.ended().then(() => program)))
  expect(second.output).toMatch(/running already\.\nIf no window appears, open http/)
})

test('output that goes into a file does not hold the launch token', async () => {
  const log = join(await freshFolder(), 'log')
  const output = openSync(log, 'w')
  await using program = new Program(dir, [], { DISPLAY: '' }, output)
  closeSync(output)
  await program.enter()
  await expect.poll(() => readFileSync(log, 'utf8')).toContain('Start it once more')
  expect(readFileSync(log, 'utf8')).not.toContain(program.token)
})

test('who starts it by its icon sees on the screen why it cannot start', async () => {
  const shown = await fakeOpeners('zenity')
  const file = join(await freshFolder(), 'file')
  writeFileSync(file, '')
  await using program = new Program(file)
  expect(await program.ended()).toBe(1)
  await expect.poll(shown).toContain('--title=Brennic AI cannot start')
  expect(shown().at(-1)).toContain(file)
})
