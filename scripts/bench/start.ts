/**
 * How soon the program is there when a person starts it, and what it takes while nobody asks anything of it.
 * Quit any running copy first: without its usual port, every start installs the window anew, as a first one does.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { config } from '../../core/config.ts'
import { press, startScreen } from '../../test/shell/screen.ts'
import { print } from './print.ts'
import { at, freshFolder } from './surroundings.ts'

const STARTER = join(import.meta.dirname, '..', '..', 'bin', 'brennic.mjs')
const STARTS = 7
const LOOK_EVERY = 10
const PATIENCE = 120_000
/** Milliseconds after which all that a start sets going has ended. */
const REST = 5000

type Screen = Awaited<ReturnType<typeof startScreen>>

export async function benchStart(): Promise<void> {
  if (process.platform !== 'linux') return print('Starting the program', 'measured only on Linux', '')
  await using screen = await startScreen()
  await using folder = await freshFolder()
  // The first start builds the interface and fills the caches.
  await startOnce(folder.path, screen)
  const starts: Awaited<ReturnType<typeof startOnce>>[] = []
  for (let n = 0; n < STARTS; n++) starts.push(await startOnce(folder.path, screen))
  const middle = (figure: keyof (typeof starts)[number]) =>
    Math.round(
      at(
        starts.map((start) => start[figure]),
        0.5,
      ),
    )
  print('From the start to the first API answer', `${middle('answer')} ms`, 'under 1000 ms')
  const shown = `${middle('window')} ms later, ${middle('whole')} ms after the start`
  print('  the window is there', shown, '500 ms later')
  print('  at rest the core takes', `${middle('memoryMb')} MB`, '150 MB')
  print('  Quick Ask comes at its first press', `${middle('quickAsk')} ms`, '200 ms')
}

async function startOnce(dir: string, screen: Screen) {
  const begun = performance.now()
  const child = spawn(process.execPath, [STARTER], {
    // No icon in the tray of whoever measures, and no entry that starts it at their sign-in.
    env: {
      ...process.env,
      BRENNIC_DATA_DIR: dir,
      BRENNIC_CONFIG: JSON.stringify({ fileIndexDelay: config.fileIndexDelay }),
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(dir, 'no-bus')}`,
      XDG_CONFIG_HOME: join(dir, 'config'),
    },
    stdio: 'ignore',
  })
  const ended = once(child, 'exit')
  try {
    await until(() => answers(dir, child.pid!))
    const answer = performance.now() - begun
    // The window is shown only once its page has loaded.
    await until(async () => (await screen.windows()) > 0)
    const whole = performance.now() - begun
    await sleep(REST)
    const kilobytes = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(child.pid)]))
    const pressed = performance.now()
    await press('ctrl+alt+space')
    await until(async () => (await screen.windows()) > 1)
    const quickAsk = performance.now() - pressed
    return { answer, window: whole - answer, whole, memoryMb: (kilobytes * 1024) / 1e6, quickAsk }
  } finally {
    child.kill()
    await ended
  }
}

async function answers(dir: string, started: number): Promise<boolean> {
  const { pid, port, token } = JSON.parse(await readFile(join(dir, 'session.json'), 'utf8').catch(() => '{}'))
  if (pid !== started) return false
  return (await fetch(`http://127.0.0.1:${port}/api/state`, { headers: { 'x-brennic-token': token } })).ok
}

async function until(isThere: () => Promise<boolean>): Promise<void> {
  for (const end = Date.now() + PATIENCE; !(await isThere()); await sleep(LOOK_EVERY))
    if (Date.now() > end) throw new Error('The program did not start.')
}
