import type { App } from '../../common/app.ts'
import type { CurationEntry } from '../../common/gallery/generations.ts'
import type { GalleryItem } from '../../common/gallery/items.ts'
import { type DataFile, dataFile } from '../store/data-file.ts'
import { EACH, optional } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'

export interface GalleryState {
  items: GalleryItem[]
  /** By the id of an upload. */
  curation: Record<string, Partial<CurationEntry> | undefined>
}

const ITEM = {
  id: TEXT,
  kind: TEXT,
  title: '',
  description: '',
  tags: [''],
  body: {},
  owner: null,
  version: 1,
  uses: 0,
  updatedAt: 0,
}
const CURATION = { [EACH]: { tags: optional(['']) } }

/** Older files hold only the items, or only the curation. */
const formOf = (content: { items?: unknown } | null) =>
  Array.isArray(content) ? [ITEM] : content?.items ? { items: [ITEM], curation: CURATION } : CURATION

/** The host and every organisation share this file, so each change reads it first and writes it at once. */
export function galleryFile(app: App): DataFile<GalleryState> {
  const file = dataFile<object>((app.host ?? app).store, 'gallery.json', formOf, () => [])
  return { ...file, read: () => stateOf(file.read()) }
}

function stateOf(content: object): GalleryState {
  if (Array.isArray(content)) return { items: content, curation: {} }
  return ('items' in content ? content : { items: [], curation: content }) as GalleryState
}
