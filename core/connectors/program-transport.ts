import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import {
  type JSONRPCMessage,
  ReadBuffer,
  SdkError,
  SdkErrorCode,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client'
import { spawn } from 'cross-spawn'
import type { McpServerConfig } from '../../common/connectors.ts'
import { withTimeout } from '../../common/time.ts'
import { config } from '../config.ts'
import { childEnv, endWithUs, IS_WIN, killTree, runProgram } from '../system/platform.ts'
import { commandLine } from './command-line.ts'
import { LastWords } from './last-words.ts'
import { isLauncher, LAUNCHER_ENV, missingProgramText } from './runtimes.ts'

/** A program ends when its input does. One that does not is asked, then made to; all within a quit's time. */
const ENDINGS: [NodeJS.Signals, ms: number][] = [
  ['SIGTERM', 500],
  ['SIGKILL', 1500],
]
/** A program may also close its input and live on. */
const END_PATIENCE = 5000
const MAX_MESSAGE = 64 * 1024 * 1024

/**
 * Speaks to a program over its standard input and output. The library's own transport ends only the process
 * that it started, which is usually a launcher such as npx; this one ends the server behind it too.
 */
export class ProgramTransport implements Transport {
  onmessage?: Transport['onmessage']
  onclose?: () => void
  onerror?: (error: Error) => void
  /** By this and `pid` the library knows a local program, whose silence is no network fault. */
  readonly stderr = null
  #reason?: string
  readonly #lastWords = new LastWords()
  readonly #entry: McpServerConfig
  #child?: ChildProcess
  #hasAnswered = false
  #patience?: NodeJS.Timeout
  #ended = Promise.resolve()

  constructor(entry: McpServerConfig) {
    this.#entry = entry
  }

  get pid() {
    return this.#child?.pid
  }

  /** Why the program is gone, when it went by itself. */
  get failure(): string | undefined {
    return this.#reason && [this.#reason, this.#lastWords.text].filter(Boolean).join(' It said: ')
  }

  /** What it writes beside its answers. */
  get said(): string {
    return this.#lastWords.text
  }

  get lacksNetwork(): boolean {
    return !!this.#reason && this.#lastWords.tellOfNoNetwork
  }

  get needsOlderLibrary(): boolean {
    return !!this.#reason && this.#lastWords.wantOlderLibrary
  }

  async start(): Promise<void> {
    const { command = '', args = [], env } = this.#entry
    if (!command) throw new Error('This connector names no command. Remove it and add it again.')
    const [program, ...words] = commandLine(command, args)
    const child = spawn(program, words, {
      // Our own folder may be "/", or hold packages that a launcher would take for the person's.
      cwd: existsSync(homedir()) ? homedir() : undefined,
      env: childEnv({ ...LAUNCHER_ENV, ...env }),
      detached: !IS_WIN,
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe'],
    })
    this.#child = child
    endWithUs(child)
    this.#read(child)
    child.stderr!.setEncoding('utf8').on('data', (text: string) => this.#hear(text))
    // That a program no longer reads shows in its end.
    child.stdin!.on('error', () => {})
    child.on('error', (error: NodeJS.ErrnoException) => {
      this.#reason = error.code === 'ENOENT' ? missingProgramText(command) : error.message
    })
    child.once('exit', (code, signal) => {
      this.#reason ??= `The program "${command}" ended (${signal ?? `exit code ${code}`}) before it answered.`
      // Processes that the program left behind would hold its output open.
      if (!IS_WIN) killTree(child, 'SIGKILL')
    })
    this.#ended = new Promise<void>((resolve) => child.once('close', () => resolve())).then(() => {
      clearTimeout(this.#patience)
      this.#child = undefined
      this.onclose?.()
    })
    await once(child, 'spawn')
    this.#waitForAnswer()
  }

  #hear(text: string): void {
    this.#lastWords.add(text)
    if (isLauncher(this.#entry.command)) this.#waitForAnswer()
  }

  #waitForAnswer(): void {
    clearTimeout(this.#patience)
    if (!this.#hasAnswered) this.#patience = setTimeout(() => this.#giveUp(), config.connectorStart.silence)
  }

  /** A server that was started to serve the web, say, runs on and never answers here. */
  async #giveUp(): Promise<void> {
    const { command } = this.#entry
    const isDownloading = isLauncher(command) && !this.said && !(await hasChildren(this.pid))
    if (this.#hasAnswered || !this.#child) return
    if (isDownloading) return this.#waitForAnswer()
    this.#reason = `The program "${command}" timed out: it runs, but does not answer. It may need an argument such as "stdio".`
    await this.close()
  }

  #read(child: ChildProcess): void {
    const buffer = new ReadBuffer({ maxBufferSize: MAX_MESSAGE })
    child.stdout!.on('data', (bytes: Buffer) => {
      try {
        buffer.append(bytes)
      } catch {
        this.#reason = 'The program sent an answer that is too large.'
        return void this.close()
      }
      this.#takeMessages(buffer)
      if (!this.#hasAnswered) this.#hear(String(bytes))
    })
  }

  #takeMessages(buffer: ReadBuffer): void {
    for (;;) {
      try {
        const message = buffer.readMessage()
        if (!message) return
        this.#hasAnswered = true
        clearTimeout(this.#patience)
        this.onmessage?.(message)
      } catch (error) {
        // Some programs log between their messages.
        this.onerror?.(error as Error)
      }
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#child?.stdin
    if (!input) throw new SdkError(SdkErrorCode.NotConnected, 'Not connected')
    const error = await new Promise<NodeJS.ErrnoException | null | undefined>((written) =>
      input.write(serializeMessage(message), written),
    )
    // Only a broken pipe proves that nobody will ever read the message. Of other ends the closing tells.
    if (error?.code !== 'EPIPE') return
    // Why the program no longer reads is known once it has ended.
    await withTimeout(this.#ended, END_PATIENCE).catch(() => {})
    this.#reason ??= `The program "${this.#entry.command}" ended its input before it answered.`
    throw new SdkError(SdkErrorCode.NotConnected, 'Not connected')
  }

  async close(): Promise<void> {
    const child = this.#child
    if (!child) return
    child.stdin!.end()
    const end = (signal: NodeJS.Signals) => {
      killTree(child, signal)
      // A process that has left the group cannot be reached, and must not be waited for.
      if (signal === 'SIGKILL') for (const output of [child.stdout!, child.stderr!]) output.destroy()
    }
    const timers = ENDINGS.map(([signal, ms]) => setTimeout(end, ms, signal))
    await this.#ended
    for (const timer of timers) clearTimeout(timer)
  }
}

/** A launcher that is still downloading the server has none. Windows does not tell. */
const hasChildren = async (pid?: number) => (await runProgram('pgrep', ['-P', `${pid}`])).code === 0
