import { type ChildProcess, spawn } from 'node:child_process'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import { redactText } from '../../common/recovery.ts'
import type { AccountStatus } from '../../common/state.ts'
import { config } from '../config.ts'
import { announceStatus } from '../status.ts'
import { childEnv, endWithUs, IS_WIN } from '../system/platform.ts'
import { forgetClientToken, githubAuth } from './github-token.ts'
import { notReached } from './requests.ts'

const HOST = 'github.com'
const REPORT_AGE = 300_000
const FAILURE_AGE = 30_000
const REPORT_TIMEOUT = 8000
/** "… one-time code: AB12-CD34", or "One-time code (AB12-CD34) copied to clipboard". */
const ONE_TIME_CODE = /one-time code[:\s(]*([a-z0-9]{4}-[a-z0-9]{4})/i
/** Without a terminal the client opens no browser. */
const ASKS_TO_OPEN = /open this url/i

const SIGN_IN = `auth login --hostname ${HOST} --git-protocol https --web`
/** Older clients, such as Debian's, refuse these. */
const NEWER_FLAGS = ['--clipboard', '--skip-ssh-key']
const DEVICE_PAGE = `https://${HOST}/login/device`

/** Signs this PC in to the code host with a one-time code, and knows who is signed in. */
export class GitHubAuth {
  app: App
  /** The sign-in under way. */
  proc: ChildProcess | null = null
  code = ''
  /** The last answer of `whoami`; whoever changes a secret drops it. */
  user: { at: number; v: Promise<AccountStatus> } | null = null

  constructor(app: App) {
    this.app = app
  }

  /** The code and the outcome come as `auth.github` events. */
  start(): { started: true } | { running: true } {
    if (this.proc) {
      // Whoever asks again no longer sees the code: the page was loaded anew.
      if (this.code) this.showCode()
      return { running: true }
    }
    this.runClient(NEWER_FLAGS)
    return { started: true }
  }

  runClient(flags: string[]): void {
    // The client must not ask anything: nobody sees its terminal.
    const env = childEnv({ GH_PROMPT_DISABLED: '' })
    const proc = spawn('gh', [...SIGN_IN.split(' '), ...flags], { env, windowsHide: true, detached: !IS_WIN })
    this.proc = proc
    endWithUs(proc)

    let output = ''
    const listen = (text: string) => {
      const wasAsked = ASKS_TO_OPEN.test(output)
      output += text
      const code = !this.code && ONE_TIME_CODE.exec(output)?.[1]
      if (code) {
        this.code = code
        this.showCode()
        proc.stdin.write('\n')
      }
      if (!wasAsked && ASKS_TO_OPEN.test(output)) this.openPage()
    }
    proc.stdout.setEncoding('utf8').on('data', listen)
    proc.stderr.setEncoding('utf8').on('data', listen)
    // The client may end before it has read the line break.
    proc.stdin.on('error', () => {})
    proc.on('error', (error) => this.finish(whyNotStarted(error)))
    proc.on('close', (code) => {
      if (code && flags.length && output.includes('unknown flag')) this.runClient([])
      else this.finish(code === 0 ? undefined : lastLines(output))
    })
  }

  showCode(): void {
    this.app.events.emit('auth.github', { stage: 'code', code: this.code, url: DEVICE_PAGE })
  }

  /** The window shows the link and the code too, for a PC where this comes to nothing. */
  async openPage(): Promise<void> {
    const { bridge } = this.app
    const copy = async () => bridge.clipboardWrite(this.code)
    await Promise.allSettled([copy(), bridge.openExternal(DEVICE_PAGE)])
  }

  finish(error?: string): void {
    // A client that could not be started reports both an error and its end.
    if (!this.proc) return
    this.proc = null
    this.code = ''
    this.user = null
    forgetClientToken()
    this.app.events.emit('auth.github', error === undefined ? { stage: 'done' } : { stage: 'error', error })
    announceStatus(this.app)
  }

  /** Never fails. */
  whoami(): Promise<AccountStatus> {
    if (!this.user || Date.now() - this.user.at >= REPORT_AGE) {
      const user = { at: Date.now(), v: askWho(this.app) }
      this.user = user
      void user.v.then(({ connected, error }) => {
        if (connected && error) user.at -= REPORT_AGE - FAILURE_AGE
      })
    }
    return this.user.v
  }
}

function whyNotStarted(error: NodeJS.ErrnoException): string {
  return error.code === 'ENOENT' ? 'The GitHub client "gh" is not installed on this PC.' : error.message
}

function lastLines(output: string): string {
  const lines = output.split(/\r?\n/).filter((line) => line.trim())
  return lines.slice(-2).join(' ')
}

/**
 * A failure names the source of the token that it is about; without one there is no token yet. Only a 401 says
 * that the token is not accepted.
 */
async function askWho(app: App): Promise<AccountStatus> {
  let source: string | undefined
  try {
    const auth = await githubAuth(app)
    source = auth.source
    const reply = await fetch(`${config.githubApi}/user`, {
      headers: { Authorization: `Bearer ${auth.token}`, 'User-Agent': 'Brennic-AI' },
      signal: AbortSignal.timeout(REPORT_TIMEOUT),
    })
    // A front end that stands before the code host answers in HTML.
    const { login, message } = safeJson<{ login?: string; message?: string }>(await reply.text(), {})
    if (reply.ok) return { connected: true, login, source }
    return { connected: reply.status !== 401, source, error: message || `GitHub answered ${reply.status}` }
  } catch (error) {
    return {
      connected: !!source,
      source,
      error: redactText(source ? notReached('GitHub', error).message : errorText(error)),
    }
  }
}
