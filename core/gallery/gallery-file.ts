import type { App } from '../../common/app.ts'
import type { CurationEntry } from '../../common/gallery/generations.ts'
import type { GalleryItem } from '../../common/gallery/items.ts'
import { isRecord } from '../../common/records.ts'
import { is } from '../../common/shape.ts'
import { type DataFile, dataFile } from '../store/data-file.ts'

export interface GalleryState {
  items: GalleryItem[]
  /** By the id of an upload. */
  curation: Record<string, Partial<CurationEntry> | undefined>
}

/** The host and every organisation share this file, so each change reads it first and writes it at once. */
export function galleryFile(app: App): DataFile<GalleryState> {
  const shape = is.either(is.record({}), is.list(is.anything))
  const file = dataFile<object>((app.host ?? app).store, 'gallery.json', shape, () => [])
  return { ...file, read: () => stateOf(file.read()) }
}

/** Older files hold only the items, or only the curation. */
function stateOf(content: object): GalleryState {
  const stored: { items?: unknown; curation?: unknown } = Array.isArray(content)
    ? { items: content }
    : content
  if (!Array.isArray(stored.items)) return { items: [], curation: content as GalleryState['curation'] }
  return {
    items: stored.items.filter((item) => item?.id && item.kind).map(completeItem),
    curation: (isRecord(stored.curation) ? stored.curation : {}) as GalleryState['curation'],
  }
}

const completeItem = (item: GalleryItem): GalleryItem => ({
  ...item,
  description: item.description ?? '',
  tags: Array.isArray(item.tags) ? item.tags : [],
  owner: item.owner ?? null,
  version: item.version ?? 1,
  uses: item.uses ?? 0,
  updatedAt: item.updatedAt ?? 0,
})
