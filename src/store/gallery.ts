import { errorText } from '../../common/errors.ts'
import type { GenerationFilters, GenerationItem, GenerationPage } from '../../common/gallery/generations.ts'
import type { GalleryItem, GalleryUse } from '../../common/gallery/items.ts'
import { api } from '../api/client.ts'
import { joined } from './joined.ts'
import { keepSame } from './lists.ts'
import { type AppState, atStart, onEvents, type Slice } from './state.ts'

interface GallerySlice {
  /** The whole library, and the generations that fit the filters; null until the first load. */
  gallery: { library: GalleryItem[]; generations: GenerationItem[] } | null
  galleryError: string | null
  /** Keeps the filters of the last load unless it is given others. */
  refreshGallery(filters?: GenerationFilters): Promise<void>
  /** Asks for a change under `/api/gallery`, and reads the list again: members get no event of it. */
  changeGallery<Reply>(method: 'POST' | 'PATCH' | 'DELETE', path: string, body?: unknown): Promise<Reply>
  saveGalleryItem(item: { id?: string } & Record<string, unknown>): Promise<GalleryItem>
  publishGalleryItem(id: string, publish: boolean): Promise<GalleryItem>
  /** A library item can be restored for a minute, and a generation at any time. */
  deleteGalleryItem(id: string): Promise<void>
  takeGalleryItem(id: string): Promise<GalleryUse>
}

/** The gallery is not loaded while nobody looks: the first load reads every chat. */
async function reloadIfOpen({ ui, refreshGallery }: AppState): Promise<void> {
  if (ui.right === 'gallery') await refreshGallery().catch(() => {})
}

atStart({ load: reloadIfOpen })
onEvents({
  'gallery.updated': (_, __, get) => void reloadIfOpen(get()),
  'playbooks.updated': (_, __, get) => void reloadIfOpen(get()),
  'msg.done': (_, __, get) => void reloadIfOpen(get()),
})

export const gallery: Slice<GallerySlice> = (set, get) => {
  let filters: GenerationFilters = {}

  // Loads follow one another: the answer to an earlier keystroke cannot come after that to a later one.
  const load = joined(async () => {
    const { q, kind, sort, favourites } = filters
    const query = new URLSearchParams({
      ...(q && { q }),
      ...(kind && { kind }),
      ...(sort && { sort }),
      ...(favourites && { favourites: '1' }),
    })
    try {
      const page = await api<GenerationPage & { galleryItems: GalleryItem[] }>(`/api/gallery?${query}`)
      const loaded = { library: page.galleryItems, generations: page.items }
      set(({ gallery }) => ({ gallery: keepSame(gallery, loaded), galleryError: null }))
    } catch (error) {
      set({ galleryError: errorText(error) })
      throw error
    }
  })

  return {
    gallery: null,
    galleryError: null,

    refreshGallery(given = filters) {
      filters = given
      return load()
    },

    async changeGallery(method, path, body) {
      const reply = await api(`/api/gallery${path}`, { method, body })
      await load().catch(() => {})
      return reply
    },

    saveGalleryItem: ({ id, ...item }) =>
      id ? get().changeGallery('PATCH', `/${id}`, item) : get().changeGallery('POST', '', item),
    publishGalleryItem: (id, publish) => get().changeGallery('POST', `/${id}/publish`, { publish }),
    deleteGalleryItem: (id) => get().changeGallery('DELETE', `/${id}`),
    takeGalleryItem: (id) => get().changeGallery('POST', `/${id}/use`, {}),
  }
}
