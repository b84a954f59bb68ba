import type { App } from '../../common/app.ts'
import type { MessagePart } from '../../common/chats/messages.ts'
import { mediaMaker } from '../../common/media/messages.ts'
import { is } from '../../common/shape.ts'
import { postAtOnce } from '../chats/notes.ts'
import { config } from '../config.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { didNotWork, replaceParts, said } from './replies.ts'

/** What a chat is told if the program ends before a request does. */
interface LastWord {
  chatId: string
  /** The reply that takes the parts; without one they are a new message from `maker`. */
  messageId?: string
  maker?: string
  parts: MessagePart[]
}

const LAST_WORD = is.record({ chatId: is.required(is.id), parts: is.required(is.list(is.record({}))) })

/** The last word of a request that is still being made. */
export const cutShort = (what: string) =>
  said(didNotWork(what, 'Brennic AI was closed before it was finished.'))

/**
 * The photos, videos and edits that chats wait for. None goes on after a restart, and no chat may wait for ever:
 * each leaves a last word, which is said at the quit, or after a kill at the next start.
 */
export class MediaRequests {
  #app: App
  #file: DataFile<LastWord[]>
  #open = new Set<LastWord>()
  #retry?: NodeJS.Timeout
  #quit = new AbortController()
  /** Fires at the quit: from then on a request says nothing more. */
  signal = this.#quit.signal

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, 'media-unfinished.json', LAST_WORD)
  }

  /** `using _ = requests.leave(…)`: holds until the request has told its own end. */
  leave(word: LastWord): Disposable {
    this.#open.add(word)
    this.#write()
    return { [Symbol.dispose]: () => this.#open.delete(word) && this.#write() }
  }

  /** At the start: for requests that a kill has cut off. */
  closeLeftovers(): void {
    const left = this.#file.read()
    for (const word of left) this.#say(word)
    if (left.length) this.#write()
  }

  /** At the quit. */
  closeAll(): void {
    this.#quit.abort()
    if (!this.#open.size && !this.#retry) return
    for (const word of this.#open) this.#say(word)
    this.#open.clear()
    this.#file.write([])
  }

  #say({ chatId, messageId, maker = '', parts }: LastWord): void {
    const app = this.#app
    const chat = app.store.getChat(chatId)
    if (messageId) replaceParts(app, { chatId, messageId }, parts)
    else if (chat) postAtOnce(app, chat, parts, { model: mediaMaker(maker), source: 'media' })
  }

  #write(): void {
    if (this.signal.aborted) return
    const { store } = this.#app
    clearTimeout(this.#retry)
    this.#retry = undefined
    try {
      this.#file.write([...this.#open].filter(({ chatId }) => !store.leavesNoTrace(chatId)))
    } catch (error) {
      console.error('Could not note the unfinished photos and videos:', error)
      // The old note would take a finished picture back at the next start.
      this.#retry = setTimeout(() => this.#write(), config.saveRetry).unref()
    }
  }
}
