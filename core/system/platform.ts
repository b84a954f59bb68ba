import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Readable } from 'node:stream'
import { errorText } from '../../common/errors.ts'

/** Whatever is neither is handled as Linux. */
export const IS_WIN = process.platform === 'win32'
export const IS_MAC = process.platform === 'darwin'
export const IS_LINUX = process.platform === 'linux'

/** Home of the local AI tools: model start scripts, the speech-to-text server, logs. */
export const LLM_DIR = IS_WIN ? 'C:\\llm' : join(homedir(), 'llm')

/** Characters of each output; what comes after them is dropped. */
export const MAX_OUTPUT = 400_000
const TIMEOUT = 120_000
/** How long output may still come after a program has ended. */
const DRAIN = 500

const SHELL_NAMES: Record<string, string> = { win32: 'PowerShell', darwin: 'zsh' }
const SHELLS = IS_MAC ? ['/bin/zsh', '/bin/bash', '/bin/sh'] : ['/bin/bash', '/usr/bin/bash', '/bin/sh']

const SYSTEM_PATH = '/usr/local/bin:/usr/bin:/bin'
/** Programs started from the Dock or a menu get a search path without these. */
const MORE_PATH = IS_MAC
  ? ['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin', join(homedir(), '.local/bin')]
  : [join(homedir(), '.local/bin')]

/** An AppImage puts its own folders first in these, and its children would load its libraries. */
const APPIMAGE_LISTS = ['PATH', 'LD_LIBRARY_PATH', 'XDG_DATA_DIRS', 'GSETTINGS_SCHEMA_DIR']
const APPIMAGE_OWN = ['APPDIR', 'APPIMAGE', 'ARGV0', 'OWD']

/** What npm adds for the script that starts us. With it, `node` and `npm` would be ours and not the person's. */
const NPM_OWN = /^(npm_.*|INIT_CWD|NODE|COLOR)$/
const NPM_FOLDER = /node_modules[\\/]\.bin$|node-gyp-bin$/

export interface ShellOptions {
  /** The home folder when absent. When it is gone, a shell runs there too; another program does not run. */
  cwd?: string
  /** Standard input; none when absent. */
  input?: string | Uint8Array
  timeoutMs?: number
  signal?: AbortSignal
  env?: NodeJS.ProcessEnv
}

export interface ShellResult {
  /** −1 when the shell itself failed; null when a signal ended it. */
  code: number | null
  out: string
  err: string
  /** Why the run was ended, or empty. */
  killed: string
}

/** The shell behind the tool `run_powershell`, which keeps its name on every system. */
export function shellName(platform: string = process.platform): string {
  return SHELL_NAMES[platform] ?? 'bash'
}

export function posixShell(): string {
  return SHELLS.find((shell) => existsSync(shell)) ?? '/bin/sh'
}

/** The environment for programs that we start. */
export function childEnv(extra: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const env = { ...process.env }
  if (env.npm_execpath) leaveNpm(env)
  if (IS_WIN) return { ...env, ...extra }
  if (env.APPDIR) leaveAppImage(env, env.APPDIR)
  const path = (env.PATH || SYSTEM_PATH).split(':')
  env.PATH = [...new Set([...path, ...MORE_PATH])].join(':')
  env.LANG ||= 'C.UTF-8'
  return { ...env, ...extra }
}

function leaveNpm(env: NodeJS.ProcessEnv): void {
  for (const [name, value = ''] of Object.entries(env)) {
    if (NPM_OWN.test(name)) delete env[name]
    // Windows writes "Path".
    if (name.toUpperCase() !== 'PATH') continue
    const folders = value.split(delimiter)
    // The last folder that npm put first; what follows is the person's own.
    const last = folders.findLastIndex((folder) => folder.endsWith('node-gyp-bin'))
    env[name] = folders.filter((folder, i) => i > last || !NPM_FOLDER.test(folder)).join(delimiter)
  }
}

function leaveAppImage(env: NodeJS.ProcessEnv, folder: string): void {
  for (const name of APPIMAGE_LISTS) {
    const own = env[name]?.split(':').filter((entry) => entry && !entry.startsWith(folder))
    if (own?.length) env[name] = own.join(':')
    else delete env[name]
  }
  for (const name of APPIMAGE_OWN) delete env[name]
}

/** The full path of the first program found. An earlier name wins; a name with a slash is a path. */
export function findProgram(names: string[], extraDirs: string[] = []): string | null {
  const folders = [...extraDirs, ...(childEnv().PATH ?? '').split(':')].filter(Boolean)
  for (const name of names) {
    if (name.includes('/')) {
      if (existsSync(name)) return name
      continue
    }
    const file = folders.map((folder) => join(folder, name)).find(isProgram)
    if (file) return file
  }
  return null
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

const running = new Set<ChildProcess>()

/**
 * Ends a program's whole process group, at the latest when this program ends. A group of its own would
 * outlive us, and an answer that goes on after a restart would start the same command beside it.
 */
export function endWithUs(child: ChildProcess): void {
  if (!running.size) process.on('exit', endAll)
  running.add(child)
  child.once('close', () => {
    running.delete(child)
    if (!running.size) process.off('exit', endAll)
  })
}

function endAll(): void {
  for (const child of running) signalGroup(child, 'SIGKILL')
}

/** Ends a program that leads a process group of its own, and everything that it started. */
export function killTree(child: ChildProcess, signal: NodeJS.Signals = 'SIGTERM'): void {
  if (IS_WIN) execFile('taskkill', ['/PID', String(child.pid), '/T', '/F'], { windowsHide: true }, () => {})
  else signalGroup(child, signal)
}

function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (!child.pid) return
  try {
    process.kill(-child.pid, signal)
  } catch {
    child.kill(signal)
  }
}

/** A shell whose folder is gone still runs. */
export const orAtHome = (options: ShellOptions): ShellOptions =>
  options.cwd && !existsSync(options.cwd) ? { ...options, cwd: undefined } : options

/** Runs one shell command on Linux or macOS. Never fails: the result tells what went wrong. */
export const runPosixShell = (command: string, options: ShellOptions = {}): Promise<ShellResult> =>
  runProgram(posixShell(), ['-c', command], orAtHome(options))

/**
 * Runs a program to its end, or ends it with everything that it started. What it leaves running when it ends
 * by itself lives on. Never fails, like the shells above it.
 */
export function runProgram(file: string, args: string[], options: ShellOptions = {}): Promise<ShellResult> {
  return new Promise((resolve) => {
    const { cwd, input, timeoutMs = TIMEOUT, signal, env = childEnv() } = options
    const result: ShellResult = { code: null, out: '', err: '', killed: '' }
    if (cwd && !existsSync(cwd)) return resolve({ ...result, code: -1, err: `There is no folder ${cwd}.` })
    let child: ChildProcess
    try {
      child = spawn(file, args, {
        cwd: cwd || homedir(),
        env,
        // On Windows that would open a console window.
        detached: !IS_WIN,
        windowsHide: true,
        stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      })
    } catch (error) {
      return resolve({ ...result, code: -1, err: errorText(error) })
    }
    endWithUs(child)
    // A program may end without having read it all.
    child.stdin?.on('error', () => {}).end(input)

    for (const [name, stream] of [
      ['out', child.stdout!],
      ['err', child.stderr!],
    ] as const) {
      stream.setEncoding('utf8')
      stream.on('data', (text: string) => {
        if (result[name].length < MAX_OUTPUT) result[name] += text
      })
    }
    let drain: NodeJS.Timeout | undefined
    const end = (reason: string) => {
      result.killed = reason
      killTree(child, 'SIGKILL')
    }
    const stop = () => end('stopped')
    const timer = setTimeout(() => end(`timed out after ${Math.round(timeoutMs / 1000)} s`), timeoutMs)
    if (signal?.aborted) stop()
    else signal?.addEventListener('abort', stop, { once: true })

    const finish = (outcome: Partial<ShellResult>) => {
      clearTimeout(timer)
      clearTimeout(drain)
      signal?.removeEventListener('abort', stop)
      resolve({ ...result, ...outcome })
    }
    child.on('error', (error) => finish({ code: -1, err: errorText(error) }))
    child.on('close', (code) => finish({ code }))
    child.on('exit', () => {
      clearTimeout(timer)
      // What it has started may hold the streams open for ever. Whatever lies in them is read first.
      drain = setTimeout(() => setImmediate(() => [child.stdout!, child.stderr!].forEach(letGo)), DRAIN)
    })
  })
}

/** Stops reading an output. Whoever still writes to it would die without a reader, so it gets one that outlives us. */
function letGo(output: Readable): void {
  if (!IS_WIN && !output.destroyed) {
    spawn('cat', { detached: true, cwd: '/', env: childEnv(), stdio: [output, 'ignore', 'ignore'] })
      .on('error', () => {})
      .unref()
  }
  output.destroy()
}

/** Whether a process of that number lives, be it another user's. */
export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
