import { Limiter } from '../../../common/limits.ts'
import type { Engine } from './engine.ts'

/** An engine without pages is worth its memory for so long. */
const REST = 60_000

/** One engine for whoever asks: it starts with the first, and anew when it has gone. Starting and ending take turns. */
export class KeptEngine<Kept extends Engine = Engine> {
  current?: Kept
  /** Pages that are open, or being opened. */
  users = 0
  readonly #turns = new Limiter(1)
  #rest?: NodeJS.Timeout

  running(start: () => Promise<Kept>): Promise<Kept> {
    return this.#turns.run(async () => {
      if (!this.current || this.current.connection.closed) this.current = await start()
      return this.current
    })
  }

  /** Pages come or go. The engine ends when it has had none for a while. */
  count(change: number): void {
    this.users += change
    clearTimeout(this.#rest)
    if (!this.users) this.#rest = setTimeout(() => this.end(), REST).unref()
  }

  /** What is done `afterwards` is over before the next one can start. */
  end(afterwards?: () => Promise<unknown>): Promise<void> {
    return this.#turns.run(async () => {
      await this.current?.end()
      this.current = undefined
      await afterwards?.()
    })
  }
}
