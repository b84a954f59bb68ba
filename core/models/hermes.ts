import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { createWriteStream, existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { DEFAULT_MODEL } from '../../common/models/default-model.ts'
import { sleep } from '../../common/time.ts'
import { announceStatus } from '../status.ts'
import { childEnv, endWithUs, findProgram, IS_WIN, killTree } from '../system/platform.ts'
import { bearer } from './providers.ts'

const DEFAULT_PORT = '8642'
const KEY_BYTES = 24
const LOG_LINES = 300
const SHOWN_LINES = 8
const MAX_OUTPUT = 200
const HEALTH_TIMEOUT = 1500
const CONFIG_TIMEOUT = 60_000
const START_CHECKS = 60
const STOPPED = 'Hermes was stopped before it was up.'

/** Finds, configures, starts and stops the gateway of the local agent server. */
export class HermesService {
  app: App
  exe = findGateway()
  /** The gateway that this service started. */
  proc: ChildProcess | null = null
  /** A start is on its way. */
  starting = false
  /** Stopped since the last start, perhaps before there was a process. */
  stopped = false
  /** The last lines of the gateway. */
  log: string[] = []
  /** Milliseconds between two looks at a starting gateway. */
  checkEvery = 1000

  constructor(app: App) {
    this.app = app
  }

  installed(): boolean {
    if (!existsSync(this.exe)) this.exe = findGateway()
    return existsSync(this.exe)
  }

  /** The key that the gateway asks of its callers. */
  key(): string {
    return this.app.store.ownSecret('hermesKey', () => randomBytes(KEY_BYTES).toString('base64url'))
  }

  async health(): Promise<boolean> {
    const { settings } = this.app.store
    try {
      const reply = await fetch(`${settings.hermes.baseUrl.replace(/\/$/, '')}/health`, {
        headers: bearer(this.app.store.getSecret('hermesKey')),
        signal: AbortSignal.timeout(HEALTH_TIMEOUT),
      })
      return reply.ok
    } catch {
      return false
    }
  }

  push(line: string): void {
    this.log.push(line)
    if (this.log.length > LOG_LINES) this.log.shift()
  }

  /** Gives the gateway the model that agents use. */
  async configure(): Promise<void> {
    const { store, events, models } = this.app
    const { agentModel } = store.settings
    // The gateway reaches only the model router.
    const { id } = await models.resolve(agentModel.provider === 'openrouter' ? agentModel : DEFAULT_MODEL)
    const options = { timeout: CONFIG_TIMEOUT, windowsHide: true, env: childEnv() }
    for (const [key, value] of [
      ['model.default', id],
      ['model.provider', 'openrouter'],
    ]) {
      const { stdout } = await promisify(execFile)(this.exe, ['config', 'set', key, value], options)
      this.push(`config set ${key} ${value}: ${stdout.trim().slice(0, MAX_OUTPUT)}`)
    }
    store.saveSettings({ hermes: { ...store.settings.hermes, configured: true } })
    events.emit('settings', store.settings)
  }

  async start(): Promise<{ running: true } | { starting: true }> {
    if (!this.installed()) throw new Error('Hermes Agent is not installed on this PC.')
    if (await this.health()) return { running: true }
    if (this.proc || this.starting) return { starting: true }
    this.starting = true
    this.stopped = false
    try {
      await this.launch()
      return { running: true }
    } finally {
      this.starting = false
    }
  }

  async launch(): Promise<void> {
    const { store } = this.app
    const routerKey = store.getSecret('openrouterKey')
    if (!routerKey) {
      throw new Error('Sign in with OpenRouter first; Hermes uses the same free Crouton model.')
    }
    if (!store.settings.hermes.configured) await this.configure()
    if (this.stopped) throw new Error(STOPPED)
    const proc = this.run({
      API_SERVER_KEY: this.key(),
      API_SERVER_PORT: new URL(store.settings.hermes.baseUrl).port || DEFAULT_PORT,
      API_SERVER_HOST: '127.0.0.1',
      OPENROUTER_API_KEY: routerKey,
      PYTHONIOENCODING: 'utf-8',
    })
    for (let check = 0; check < START_CHECKS && this.proc === proc; check++) {
      await sleep(this.checkEvery)
      if (!(await this.health())) continue
      announceStatus(this.app)
      return
    }
    if (this.stopped) throw new Error(STOPPED)
    const lines = this.log.slice(-SHOWN_LINES).join('\n')
    throw new Error(`Hermes gateway did not come up. Last log lines:\n${lines}`)
  }

  run(env: NodeJS.ProcessEnv): ChildProcess {
    const file = createWriteStream(join(this.app.store.dir, 'hermes-gateway.log'), { flags: 'a' })
    file.on('error', (error) => this.push(errorText(error)))
    const proc = spawn(this.exe, ['gateway', 'run'], {
      env: childEnv(env),
      windowsHide: true,
      detached: !IS_WIN,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    this.proc = proc
    endWithUs(proc)
    const keep = (chunk: Buffer) => {
      file.write(chunk)
      for (const line of chunk.toString().split(/\r?\n/)) if (line.trim()) this.push(line)
    }
    proc.stdout.on('data', keep)
    proc.stderr.on('data', keep)
    const end = (reason: unknown) => {
      if (this.proc !== proc) return
      this.push(`gateway exited (${reason})`)
      this.proc = null
      file.end()
      announceStatus(this.app)
    }
    proc.on('error', (error) => end(errorText(error)))
    proc.on('close', end)
    return proc
  }

  /** Ends the gateway that this service started, and whatever that started. */
  stop(): void {
    this.stopped = true
    if (this.proc) killTree(this.proc)
  }
}

function findGateway(): string {
  if (IS_WIN) return join(process.env.LOCALAPPDATA ?? '', 'hermes', 'bin', 'hermes.exe')
  const usual = join(homedir(), '.local/bin/hermes')
  return findProgram([usual, join(homedir(), '.hermes/bin/hermes'), 'hermes']) ?? usual
}
