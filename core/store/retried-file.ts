import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { config } from '../config.ts'
import type { DataFile } from './data-file.ts'

/** For records that also live in memory: a full disk holds up nothing, the person is told, and it is tried again. */
export class RetriedFile<T> {
  #app: App
  #file: DataFile<T>
  #what: string
  #isTold = false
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
    try {
      this.#file.write(content)
      this.#isTold = false
    } catch (error) {
      console.error(`${this.#what} could not be saved.`, error)
      if (!this.#isTold) {
        const text = `${this.#what} could not be saved and last only until you quit: ${errorText(error)}`
        this.#app.events.tellPerson({ kind: 'bad', text })
      }
      this.#isTold = true
      this.#retry = setTimeout(() => this.write(content), config.saveRetry).unref()
    }
  }

  /** Nothing is written any more on its own. */
  close(): void {
    clearTimeout(this.#retry)
  }
}
