import { spawn } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import { sleep } from '../../common/time.ts'
import { DEFAULT_SETTINGS } from '../store/default-settings.ts'
import { childEnv, findProgram, IS_WIN, LLM_DIR, runProgram } from '../system/platform.ts'
import { isLocalUp } from './local-list.ts'
import { OLLAMA_PORT } from './ollama.ts'
import { isNear } from './server-faults.ts'

const CHECKS = 40
const CHECK_EVERY = 1000
const SERVICE_TIMEOUT = 30_000

const LOG_DIR = join(LLM_DIR, 'logs')
const LOG = join(LOG_DIR, 'router.log')

const OLLAMA_SERVICE = 'ollama.service'
const OLLAMA = ['ollama', '/Applications/Ollama.app/Contents/Resources/ollama']
const OLLAMA_ON_WINDOWS = join(process.env.LOCALAPPDATA ?? '', 'Programs', 'Ollama', 'ollama.exe')

/** Starts a model server of this PC unless one answers; true once one does. */
export async function startLocalRouter(app: App): Promise<true> {
  if (await answers(app)) return true
  const { localServers } = app.store.settings
  const start = localServers.find((server) => server.start)?.start
  // Most PCs have nothing of what the default settings name.
  const isOwn = !DEFAULT_SETTINGS.localServers.some((server) => server.start === start)
  const problem = start ? await runStart(start) : 'none is set up'
  if (problem && start && isOwn) throw new Error(`The local model server did not start: ${problem}`)

  const expectsOllama = localServers.some(({ url }) => isNear(url) && url.includes(OLLAMA_PORT))
  if (problem && !(expectsOllama && (await startOllama())))
    throw new Error('Open Ollama, LM Studio or your model server, then try again.')
  for (let check = 0; check < CHECKS; check++) {
    if (await answers(app)) return true
    await sleep(CHECK_EVERY)
  }
  throw new Error(`The local model server did not answer within ${CHECKS} s. Check ${LOG}.`)
}

async function answers({ models }: App): Promise<boolean> {
  await models.listLocal()
  return isLocalUp(models)
}

/** `start` names a service of this user (`systemd:…`, `launchd:…`) or a script. Gives what went wrong. */
async function runStart(start: string): Promise<string | undefined> {
  const [, manager, service] = /^(systemd|launchd):(.+)$/.exec(start) ?? []
  if (manager === 'systemd') return runService('systemctl', ['--user', 'start', '--', service])
  if (manager === 'launchd')
    return runService('launchctl', ['kickstart', `gui/${process.getuid?.()}/${service}`])
  if (!existsSync(start)) return `there is no script ${start}.`
  // It takes the outer quotes off, and then the path may hold anything, as in "Tom & Anna (old)".
  if (IS_WIN) launch('cmd.exe', ['/s', '/c', `""${start}""`])
  else launch(start, [])
}

async function runService(program: string, args: string[]): Promise<string | undefined> {
  const { code, err, killed } = await runProgram(program, args, { timeoutMs: SERVICE_TIMEOUT })
  if (code !== 0) return err.trim() || killed || `${program} ended with ${code}.`
}

/** False where there is none. */
async function startOllama(): Promise<boolean> {
  // As a service Ollama has a folder of its own for its models. Started by hand, it would have none of them.
  const hasService = !IS_WIN && !(await runService('systemctl', ['cat', OLLAMA_SERVICE]))
  if (hasService) {
    if (!(await runService('systemctl', ['start', OLLAMA_SERVICE]))) return true
    throw new Error('Ollama is installed, but may only be started by you: sudo systemctl start ollama')
  }
  const program = IS_WIN ? existsSync(OLLAMA_ON_WINDOWS) && OLLAMA_ON_WINDOWS : findProgram(OLLAMA)
  if (program) launch(program, ['serve'])
  return !!program
}

/** The server outlives this program. */
function launch(file: string, args: string[]): void {
  mkdirSync(LOG_DIR, { recursive: true })
  const log = openSync(LOG, 'w')
  const child = spawn(file, args, {
    detached: true,
    windowsHide: true,
    // Only the command line of `cmd.exe` brings its own quotes.
    windowsVerbatimArguments: file === 'cmd.exe',
    stdio: ['ignore', log, log],
    env: childEnv(),
  })
  child.on('error', (error) => console.error(`${file} could not be started:`, error))
  child.unref()
  closeSync(log)
}
