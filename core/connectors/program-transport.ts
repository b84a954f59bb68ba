import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import {
  type JSONRPCMessage,
  ReadBuffer,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client'
import { spawn } from 'cross-spawn'
import type { McpServerConfig } from '../../common/connectors.ts'
import { childEnv, endWithUs, IS_WIN, killTree } from '../system/platform.ts'
import { missingProgramText } from './runtimes.ts'

/** A program ends when its input does. One that does not is asked, then made to; all within a quit's time. */
const ENDINGS: [NodeJS.Signals, ms: number][] = [
  ['SIGTERM', 500],
  ['SIGKILL', 1500],
]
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
  /** Why the program is gone, when it went by itself. */
  failure?: string
  private readonly entry: McpServerConfig
  private child?: ChildProcess
  private ended = Promise.resolve()

  constructor(entry: McpServerConfig) {
    this.entry = entry
  }

  get pid() {
    return this.child?.pid
  }

  async start(): Promise<void> {
    const { command = '', args = [], env } = this.entry
    if (!command) throw new Error('This connector names no command. Remove it and add it again.')
    const child = spawn(command, args, {
      env: childEnv(env),
      detached: !IS_WIN,
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    this.child = child
    endWithUs(child)
    this.read(child)
    // That it no longer reads shows in its end.
    child.stdin!.on('error', () => {})
    child.on('error', (error: NodeJS.ErrnoException) => {
      this.failure = error.code === 'ENOENT' ? missingProgramText(command) : error.message
    })
    child.once('exit', (code, signal) => {
      this.failure ??= `The program "${command}" ended (${signal ?? `exit code ${code}`}) before it answered.`
      // What it left behind would hold its output open.
      if (!IS_WIN) killTree(child, 'SIGKILL')
    })
    this.ended = new Promise<void>((resolve) => child.once('close', () => resolve())).then(() => {
      this.child = undefined
      this.onclose?.()
    })
    await once(child, 'spawn')
  }

  private read(child: ChildProcess): void {
    const buffer = new ReadBuffer({ maxBufferSize: MAX_MESSAGE })
    child.stdout!.on('data', (bytes: Buffer) => {
      try {
        buffer.append(bytes)
      } catch {
        this.failure = 'The program sent an answer that is too large.'
        return void this.close()
      }
      for (;;) {
        try {
          const message = buffer.readMessage()
          if (!message) return
          this.onmessage?.(message)
        } catch (error) {
          // Some programs log between their messages.
          this.onerror?.(error as Error)
        }
      }
    })
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.child) throw new Error('Not connected')
    this.child.stdin!.write(serializeMessage(message))
  }

  async close(): Promise<void> {
    const { child } = this
    if (!child) return
    child.stdin!.end()
    const end = (signal: NodeJS.Signals) => {
      killTree(child, signal)
      // A process that has left the group cannot be reached, and must not be waited for.
      if (signal === 'SIGKILL') child.stdout!.destroy()
    }
    const timers = ENDINGS.map(([signal, ms]) => setTimeout(end, ms, signal))
    await this.ended
    for (const timer of timers) clearTimeout(timer)
  }
}
