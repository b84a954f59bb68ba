import type { App } from '../../common/app.ts'
import {
  type CurationEntry,
  filterGenerations,
  type GenerationFilters,
  type GenerationItem,
  type GenerationPage,
} from '../../common/gallery/generations.ts'
import { clamp } from '../../common/numbers.ts'
import { maySee } from '../../common/owners.ts'
import { splitAt } from '../../common/text.ts'
import type { DataFile } from '../store/data-file.ts'
import type { GalleryState } from './gallery-file.ts'
import { GenerationIndex, type Indexed } from './generation-index.ts'

const PAGE_MAX = 1000
const MAX_TAGS = 20

type Order = (a: GenerationItem, b: GenerationItem) => number
const newest: Order = (a, b) => b.createdAt - a.createdAt
const ORDERS = new Map<string | undefined, Order>([
  ['oldest', (a, b) => newest(b, a)],
  ['largest', (a, b) => b.size - a.size || newest(a, b)],
])

interface PageOptions extends GenerationFilters {
  limit?: number
  offset?: number
}

/**
 * The photos, videos and sounds of one application. Deleting only hides an entry: its file stays. What the
 * caller may not see, and what is hidden, is answered with nothing.
 */
export class Generations {
  #app: App
  #file: DataFile<GalleryState>
  #index: GenerationIndex

  constructor(app: App, file: DataFile<GalleryState>) {
    this.#app = app
    this.#file = file
    this.#index = new GenerationIndex(app.store)
  }

  async list(options: PageOptions, owner?: string): Promise<GenerationPage> {
    const shown = (await this.#all(owner)).filter(({ deletedAt }) => !deletedAt)
    const items = filterGenerations(shown, options).sort(ORDERS.get(options.sort) ?? newest)
    const limit = clamp(options.limit || PAGE_MAX, 1, PAGE_MAX)
    const offset = Math.max(options.offset || 0, 0)
    return { items: items.slice(offset, offset + limit), total: items.length, limit, offset }
  }

  async get(fileId: string, owner?: string): Promise<GenerationItem | undefined> {
    return unlessDeleted(await this.#find(fileId, owner))
  }

  async setFavourite(fileId: string, favourite: boolean, owner?: string) {
    return unlessDeleted(await this.#curate(fileId, { favourite }, owner))
  }

  async setTags(fileId: string, given: unknown, owner?: string) {
    const tags = [...new Set(splitAt(',', given).map((tag) => tag.toLowerCase()))].slice(0, MAX_TAGS)
    return unlessDeleted(await this.#curate(fileId, { tags }, owner))
  }

  remove(fileId: string, owner?: string) {
    return this.#curate(fileId, { deletedAt: Date.now() }, owner)
  }

  restore(fileId: string, owner?: string) {
    return this.#curate(fileId, { deletedAt: undefined }, owner)
  }

  /** What the message box needs to attach the file. */
  async reuse(fileId: string, owner?: string) {
    const item = await this.get(fileId, owner)
    if (!item || item.missing) return undefined
    const { prompt, name, kind, mime, size } = item
    return { fileId, prompt, name, kind, mime, size }
  }

  async #all(owner?: string): Promise<GenerationItem[]> {
    const indexed = await this.#index.buildIndex()
    const { curation } = this.#file.read()
    return indexed
      .filter((item) => maySee(item, owner, !item.owner))
      .map((item) => curated(item, curation[item.fileId]))
  }

  async #find(fileId: string, owner?: string): Promise<GenerationItem | undefined> {
    return (await this.#all(owner)).find((item) => item.fileId === fileId)
  }

  async #curate(fileId: string, change: Partial<CurationEntry>, owner?: string) {
    const item = await this.#find(fileId, owner)
    if (!item) return undefined
    const state = this.#file.read()
    const entry = { favourite: false, tags: [], ...state.curation[fileId], ...change }
    state.curation[fileId] = entry.favourite || entry.tags.length || entry.deletedAt ? entry : undefined
    this.#file.write(state)
    this.#app.events.emit('gallery.updated', { at: Date.now() })
    return curated(item, entry)
  }
}

const curated = (item: Indexed, entry?: Partial<CurationEntry>): GenerationItem => ({
  ...item,
  favourite: !!entry?.favourite,
  tags: entry?.tags ?? [],
  deletedAt: entry?.deletedAt ?? null,
})

const unlessDeleted = (item?: GenerationItem) => (item?.deletedAt ? undefined : item)
