import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { config } from '../config.ts'
import type { DataFile } from './data-file.ts'

/** For records that also live in memory: a full disk holds up nothing, the person is told, and it is tried again. */
export class RetriedFile<T> {
  #app: App
  #file: DataFile<T>
  #what: string
  /** What the last try could not write. */
  #unsaved?: T
  #retry?: NodeJS.Timeout

  /** `what` begins the sentence that the person reads: "Your to-dos". */
  constructor(app: App, file: DataFile<T>, what: string) {
    this.#app = app
    this.#file = file
    this.#what = what
  }

  read(): T {
    return this.#file.read()
  }

  write(content: T): void {
    clearTimeout(this.#retry)
    const isTold = this.#unsaved !== undefined
    this.#unsaved = content
    try {
      this.#file.write(content)
      this.#unsaved = undefined
    } catch (error) {
      console.error(`${this.#what} could not be saved.`, error)
      if (!isTold) {
        const text = `${this.#what} could not be saved and last only until you quit: ${errorText(error)}`
        this.#app.events.tellPerson({ kind: 'bad', text })
      }
      this.#retry = setTimeout(() => this.write(content), config.saveRetry).unref()
    }
  }

  /** A quit waits for no next try. Afterwards nothing is written any more on its own. */
  close(): void {
    if (this.#unsaved !== undefined) this.write(this.#unsaved)
    clearTimeout(this.#retry)
  }
}
