import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { createInterface } from 'node:readline'
import { withTimeout } from '../../../common/time.ts'
import { childEnv } from '../../../core/system/platform.ts'

/** The first answer waits until the helper has been compiled. */
const PATIENCE = 20_000
const KEPT_WORDS = 2000

export interface HelperCommand {
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
}

/** What the helper tells by itself; `gone` when it has ended. */
interface News {
  shown: []
  clicked: []
  menu: [id: string]
  notice: []
  pressed: [id: string]
  wake: []
  sessionEnd: []
  gone: []
}

type Word = string | number | boolean

/**
 * A program of the system's own that does for us what Node cannot, and ends when its input does. Both sides
 * speak in lines of percent-encoded words, so that no text is ever part of a script or depends on a code page:
 *
 *     7 pointer          a question with its number; an order has the number 0
 *     7 640 480          its answer; only the number when it failed
 *     0 menu quit        news
 */
export class Helper extends EventEmitter<News> {
  readonly #child
  readonly #waiting = new Map<number, (words: string[]) => void>()
  #last = 0
  #isGone = false

  constructor({ program, args, env }: HelperCommand) {
    super()
    this.#child = spawn(program, args, { env: childEnv(env), windowsHide: true })
    let complaint = ''
    this.#child.stderr.setEncoding('utf8').on('data', (text: string) => {
      complaint = (complaint + text).slice(-KEPT_WORDS)
    })
    this.#child.stdin.on('error', () => {})
    this.#child.on('error', (error) => this.#lose(error.message))
    this.#child.on('close', (code) => this.#lose(`exit ${code} ${complaint.trim()}`))
    createInterface({ input: this.#child.stdout }).on('line', (line) => this.#hear(line))
  }

  order(name: string, ...words: Word[]): void {
    this.#write([0, name, ...words])
  }

  /** Gives no words when the order failed, or when the helper has gone. */
  async ask(name: string, ...words: Word[]): Promise<string[]> {
    if (this.#isGone) return []
    const id = ++this.#last
    const answer = new Promise<string[]>((resolve) => this.#waiting.set(id, resolve))
    this.#write([id, name, ...words])
    return withTimeout(answer, PATIENCE)
      .catch(() => [])
      .finally(() => this.#waiting.delete(id))
  }

  end(): void {
    this.#isGone = true
    this.#child.stdin.end()
  }

  #write(words: Word[]): void {
    const encoded = words.map((word) => encodeURIComponent(String(word).toWellFormed()))
    if (!this.#isGone) this.#child.stdin.write(`${encoded.join(' ')}\n`)
  }

  #hear(line: string): void {
    // The system's programs print remarks of their own now and then.
    if (!/^\d+( |$)/.test(line)) return
    const [id, ...words] = line.split(' ').map(decodeURIComponent)
    if (Number(id)) this.#waiting.get(Number(id))?.(words)
    else this.emit(words[0] as 'menu', words[1])
  }

  #lose(reason: string): void {
    if (this.#isGone) return
    this.#isGone = true
    console.warn(`The tray, notices and shortcuts are off until the next start: ${reason}`)
    for (const answer of this.#waiting.values()) answer([])
    this.emit('gone')
  }
}
