import { statSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ChatMeta } from '../../common/chats/chats.ts'
import type { Store } from '../store/store.ts'
import { breather } from '../system/breather.ts'
import {
  type Generation,
  generationOf,
  type Sighting,
  sightingOfUpload,
  sightingsIn,
  type UploadRecord,
} from './sightings.ts'

const RECORD = '.meta.json'

export type Indexed = Generation & { missing: boolean }

/** Finds the made files among chats and uploads. It is built at every call, from what has changed since the last. */
export class GenerationIndex {
  #store: Store
  /** A chat gets a new list entry with every save, and the old one takes what was found with it. */
  #sightings = new WeakMap<ChatMeta, Sighting[]>()
  #records = new Map<string, { stamp: string; record: UploadRecord | undefined }>()

  constructor(store: Store) {
    this.#store = store
  }

  /** A file that is shown in several places has the entry of the first. */
  async buildIndex(): Promise<Indexed[]> {
    const breathe = breather()
    const names = new Set(await readdir(this.#store.filesDir).catch(() => []))
    const records = new Map<string, UploadRecord | undefined>()
    for (const name of names) {
      const id = name.slice(0, -RECORD.length)
      if (name.endsWith(RECORD)) records.set(id, this.#record(id))
      await breathe()
    }

    const found = new Map<string, Indexed>()
    function add(sighting: Sighting): void {
      const { fileId, source } = sighting
      const record = records.get(fileId)
      if (found.has(fileId) || (source === 'tool' && !record)) return
      found.set(fileId, { ...generationOf(sighting, record), missing: !names.has(fileId) })
    }
    for (const meta of this.#store.listChats()) {
      this.#sightingsOf(meta).forEach(add)
      await breathe()
    }
    for (const [fileId, record] of records) {
      if (record?.ai || record?.generated === true)
        add(sightingOfUpload(fileId, this.#store.index.get(record.chatId ?? '')))
      await breathe()
    }
    return [...found.values()]
  }

  #sightingsOf(meta: ChatMeta): Sighting[] {
    try {
      if (!this.#sightings.has(meta)) {
        const chat = this.#store.getChat(meta.id)
        this.#sightings.set(meta, chat ? sightingsIn(chat) : [])
      }
      return this.#sightings.get(meta)!
    } catch {
      return []
    }
  }

  /** A record is written again when its file gets an owner or a prompt. */
  #record(id: string): UploadRecord | undefined {
    try {
      const { mtimeMs, size } = statSync(join(this.#store.filesDir, id + RECORD))
      const stamp = `${mtimeMs} ${size}`
      if (this.#records.get(id)?.stamp !== stamp)
        this.#records.set(id, { stamp, record: this.#store.fileMeta(id) })
      return this.#records.get(id)!.record
    } catch {
      return undefined
    }
  }
}
