import { rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { App } from '../../common/app.ts'
import type { Deck, NewDeck } from '../../common/decks.ts'
import { type FileMeta, fileNameOf } from '../../common/files.ts'
import { isId, uid } from '../../common/ids.ts'
import { maySee, visible } from '../../common/owners.ts'
import { MIME } from '../documents/write/package.ts'
import { loadFormulas } from '../documents/write/word-formula.ts'
import { dataFile } from '../store/data-file.ts'
import { maybe } from '../store/form.ts'
import { ID, TIMES } from '../store/forms.ts'
import { Removed } from '../store/removed.ts'
import { breather } from '../system/breather.ts'
import { saveUpload } from '../uploads/uploads.ts'
import { type DeckRequest, generateDeck } from './generate.ts'
import { validateDeck } from './model.ts'

type Owner = string | null | undefined

const FOLDER = 'decks'

const SLIDE = { id: '', title: '', bullets: [''], notes: '', layout: 'title-content' }
const RECORD = { id: ID, title: '', audience: '', goal: '', theme: maybe(''), slides: [SLIDE], ...TIMES }

/** Deck Studio: one file for each deck. Somebody else's deck is as absent as one that does not exist. */
export class Decks {
  #app: App
  #removed = new Removed<Deck>()

  constructor(app: App) {
    this.#app = app
  }

  /** The last changed first. */
  async list(owner?: Owner): Promise<Deck[]> {
    const breathe = breather()
    const decks: Deck[] = []
    for (const name of await readdir(join(this.#app.store.dir, FOLDER)).catch(() => [])) {
      const deck = name.endsWith('.json') && this.get(name.slice(0, -'.json'.length), owner)
      if (deck) decks.push(deck)
      await breathe()
    }
    return decks.sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
  }

  get(id: string, owner?: Owner): Deck | null {
    const deck = isId(id) && this.#file(id).read()
    // A file that was copied by hand goes by its new name, or saving it would replace the other one.
    return deck && maySee(deck, owner) ? { ...deck, id } : null
  }

  create(data: unknown, owner?: Owner): Deck {
    const at = Date.now()
    const content = validateDeck(data)
    return this.#save({ id: uid('d_'), ...content, owner: owner ?? null, createdAt: at, updatedAt: at })
  }

  async generate(request: DeckRequest, owner?: Owner, signal?: AbortSignal): Promise<NewDeck> {
    const { deck, note } = await generateDeck(this.#app, request, owner, signal)
    return { ...this.create(deck, owner), ...(note && { note }) }
  }

  /** The patch may be the whole deck: its id, owner and times are passed over. */
  update(id: string, patch: object, owner?: Owner): Deck | null {
    const deck = this.get(id, owner)
    return deck && this.#save({ ...deck, ...validateDeck({ ...deck, ...patch }), updatedAt: Date.now() })
  }

  /** For a moment it can be had back. */
  remove(id: string, owner?: Owner): boolean {
    const deck = this.get(id, owner)
    if (!deck) return false
    rmSync(this.#file(id).path)
    this.#removed.keep(id, deck)
    return true
  }

  bringBack(id: string, owner?: Owner): Deck {
    const deck = this.#save(visible(this.#removed.get(id), owner))
    this.#removed.release(id)
    return deck
  }

  /** Writes the presentation and keeps it as an upload. */
  async exportFile(deck: Deck, owner?: Owner): Promise<{ meta: FileMeta; buffer: Uint8Array }> {
    const { buildPptx } = await import('./pptx.ts')
    await loadFormulas(deck.slides)
    const buffer = buildPptx(deck)
    const name = `${fileNameOf(deck.title, 'deck')}.pptx`
    return { meta: await saveUpload(this.#app.store, name, MIME.pptx, buffer, owner), buffer }
  }

  #file(id: string) {
    return dataFile<Deck | null>(this.#app.store, join(FOLDER, `${id}.json`), RECORD, () => null)
  }

  #save(deck: Deck): Deck {
    this.#file(deck.id).write(deck)
    return deck
  }
}
