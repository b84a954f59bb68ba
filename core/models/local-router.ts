import { execFile, spawn } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { App } from '../../common/app.ts'
import { sleep } from '../../common/time.ts'
import { childEnv, IS_WIN, LLM_DIR } from '../system/platform.ts'

const CHECKS = 40
const CHECK_EVERY = 1000
const SERVICE_TIMEOUT = 30_000

const LOG_DIR = join(LLM_DIR, 'logs')
const LOG = join(LOG_DIR, 'router.log')

/** Starts the local model server of this PC unless one answers; true once a model is listed. */
export async function startLocalRouter(app: App): Promise<true> {
  if ((await app.models.listLocal()).length) return true
  const start = app.store.settings.localServers.find((server) => server.start)?.start
  if (!IS_WIN) return startLocalPosix(app, start)

  if (!start || !existsSync(start)) {
    const place = start ? `: ${start}` : ''
    throw new Error(
      `No start script found${place}. The Zoziv service restarts itself; check it in Windows Services.`,
    )
  }
  mkdirSync(LOG_DIR, { recursive: true })
  spawn('cmd.exe', ['/c', `"${start}" > "${LOG}" 2>&1`], {
    detached: true,
    windowsHide: true,
    windowsVerbatimArguments: true,
    stdio: 'ignore',
  }).unref()
  return waitForModels(app)
}

/** `start` names a service of this user (`systemd:…`, `launchd:…`) or a script. */
async function startLocalPosix(app: App, start?: string): Promise<true> {
  const [, manager, service] = /^(systemd|launchd):(.+)$/.exec(start ?? '') ?? []
  if (manager === 'systemd') await runService('systemctl', ['--user', 'start', '--', service])
  else if (manager === 'launchd')
    await runService('launchctl', ['kickstart', `gui/${process.getuid?.()}/${service}`])
  else if (start && existsSync(start)) runScript(start)
  else {
    const problem = start ? `No start script found: ${start}.` : 'No local model server has a start script.'
    throw new Error(`${problem} Start the server yourself, or set one in Settings > Models.`)
  }
  return waitForModels(app)
}

async function runService(program: string, args: string[]): Promise<void> {
  try {
    await promisify(execFile)(program, args, { timeout: SERVICE_TIMEOUT, env: childEnv() })
  } catch (error) {
    const { stderr, message } = error as { stderr?: string; message: string }
    throw new Error(`The local model service did not start: ${stderr?.trim() || message}`)
  }
}

/** The server outlives this program. */
function runScript(file: string): void {
  mkdirSync(LOG_DIR, { recursive: true })
  const log = openSync(LOG, 'w')
  const child = spawn(file, { detached: true, stdio: ['ignore', log, log], env: childEnv() })
  child.on('error', (error) => console.error(`${file} could not be started:`, error))
  child.unref()
  closeSync(log)
}

async function waitForModels(app: App): Promise<true> {
  for (let check = 0; check < CHECKS; check++) {
    if ((await app.models.listLocal()).length) return true
    await sleep(CHECK_EVERY)
  }
  throw new Error(`The local router did not answer within ${CHECKS} s. Check ${LOG}.`)
}
