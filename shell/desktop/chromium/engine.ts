import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { childEnv, endWithUs, IS_WIN, killTree, runProgram } from '../../../core/system/platform.ts'
import { END_PATIENCE, endedOnWindows, leaveProfile } from './leave-profile.ts'
import { Connection } from './protocol.ts'
import { noSandboxArgs, sandboxRefused } from './sandbox.ts'

const HAND_OVER_PATIENCE = 30_000
/** Of what the engine says on its error output, enough to tell why it did not start. */
const KEPT_WORDS = 4000

/**
 * The address bar's suggestions are pages that the engine loads ahead, in a process of their own: a third of its
 * start. Of several `--disable-features` only the last counts, so whoever passes another names these again.
 */
export const UNUSED_FEATURES = 'WebUIOmniboxPopup,WebUIOmniboxAimPopup'

/** Nothing of a browser: no questions, no promotions, no accounts, no traffic of its own. */
const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-search-engine-choice-screen',
  '--disable-component-update',
  '--disable-background-networking',
  '--disable-sync',
  '--disable-default-apps',
  '--hide-crash-restore-bubble',
  // On a full disk it would complain about its profile, in a window of its own.
  '--noerrdialogs',
  `--disable-features=${UNUSED_FEATURES}`,
]

/**
 * On Windows, Edge starts itself anew when the calling program is marked for compatibility, and Chrome as well from an
 * administrator's terminal. The process that was started then ends, and with it the pipe.
 */
const STAY = IS_WIN ? ['--edge-skip-compat-layer-relaunch', '--do-not-de-elevate'] : []

/** Preferences without which the engine offers to keep the passwords and addresses that are typed into a form. */
export const NO_AUTOFILL = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
}

export interface EngineOptions {
  program: string
  /** The folder of its profile, for one engine at a time. */
  profile: string
  switches: string[]
  /** Settings that have no switch; they are written into the profile before each start. */
  preferences?: Record<string, unknown>
  /** Files of its profile that go before each start. */
  forgets?: string[]
  /** Files of its profile that it never gets to write. */
  unwritten?: string[]
}

/** A running web engine. */
export interface Engine {
  connection: Connection
  process: ChildProcess
  end(): Promise<void>
}

export async function startEngine(options: EngineOptions): Promise<Engine> {
  await leaveProfile(options.profile)
  for (const file of options.forgets ?? []) rmSync(join(options.profile, 'Default', file), { force: true })
  keepNoSessions(options.profile)
  for (const file of options.unwritten ?? []) takePlaceOf(join(options.profile, 'Default', file))
  if (options.preferences) setPreferences(options.profile, options.preferences)
  try {
    return await launch(options)
  } catch (error) {
    if (!sandboxRefused(String(error)) && !(await endedOnWindows(options.profile))) throw error
    return launch(options)
  }
}

/** As a test, the engine puts no warning about its switches (speech, a missing sandbox) into the window it opens. */
const NO_WARNING = '--test-type'

const sandboxSwitches = () => noSandboxArgs().flatMap((without) => [without, NO_WARNING])

/** Starts the engine a second time: it passes the switch to the one that runs on its profile, and ends. */
export async function handOver({ program, profile, switches }: EngineOptions, wish: string): Promise<void> {
  const args = [`--user-data-dir=${profile}`, ...STAY, ...switches, ...noSandboxArgs(), NO_WARNING, wish]
  const env = await engineEnv(profile)
  const { code, killed } = await runProgram(program, args, { env, timeoutMs: HAND_OVER_PATIENCE })
  if (code !== 0) throw new Error(`The web engine opened no window (${killed || `exit ${code}`}).`)
}

async function engineEnv(profile: string): Promise<NodeJS.ProcessEnv> {
  // With this mark, Edges that don't know the switch start themselves anew.
  if (IS_WIN) return childEnv({ __COMPAT_LAYER: undefined })
  // In a locale of plain ASCII, as remote sessions have it, the engine opens no window on a profile below "Jörg".
  if (process.platform !== 'linux' || /^[ -~]*$/.test(profile)) return childEnv()
  const { out } = await runProgram('locale', ['charmap'])
  return childEnv(out.startsWith('ANSI') ? { LC_ALL: 'C.UTF-8' } : {})
}

/**
 * The engine would write down its open pages, with all that was typed into them, also what was meant to leave no
 * trace. Files stand where its folders would.
 */
function keepNoSessions(profile: string): void {
  const folder = join(profile, 'Default')
  mkdirSync(folder, { recursive: true })
  for (const name of ['Sessions', 'Sessions_Encrypted']) {
    // Versions before have left a folder here.
    rmSync(join(folder, name), { recursive: true, force: true })
    writeFileSync(join(folder, name), '')
  }
}

/** A folder stands there from now on. An empty one the engine would take away. */
function takePlaceOf(file: string): void {
  rmSync(file, { recursive: true, force: true })
  mkdirSync(join(file, 'not written'), { recursive: true })
}

/** Without a wait: at the program's start the engine would else be launched only after the core has loaded. */
function setPreferences(profile: string, preferences: Record<string, unknown>): void {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  let kept = {}
  try {
    kept = JSON.parse(readFileSync(file, 'utf8'))
  } catch {}
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, JSON.stringify({ ...kept, ...preferences }))
}

async function launch({ program, profile, switches }: EngineOptions): Promise<Engine> {
  const args = [`--user-data-dir=${profile}`, ...SWITCHES, ...STAY, ...switches, ...sandboxSwitches()]
  const env = await engineEnv(profile)
  const child = spawn(program, args, {
    env,
    // A group of its own: Control+C in a terminal ends this program, and it ends the engine in order.
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  endWithUs(child)
  let words = ''
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    words = (words + text).slice(-KEPT_WORDS)
  })
  const [, , , input, output] = child.stdio as unknown as [null, null, Readable, Writable, Readable]
  const connection = new Connection(input, output)
  const exit = once(child, 'exit')

  await connection.send('Browser.getVersion').catch(async () => {
    const [code] = await exit
    throw new Error(`The web engine did not start (exit ${code}). ${words.trim()}`)
  })

  async function end(): Promise<void> {
    if (child.exitCode !== null || child.signalCode) return
    connection.send('Browser.close').catch(() => {})
    const timer = setTimeout(() => killTree(child, 'SIGKILL'), END_PATIENCE)
    await exit
    clearTimeout(timer)
  }
  return { connection, process: child, end }
}
