/** Library items as files. */
import { fileNameOf } from '../../../common/files.ts'
import type { GalleryItem } from '../../../common/gallery/items.ts'
import { api } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { download } from '../widgets/download.ts'

/** "Q3 plan: draft!" is called "Q3 plan draft". */
const PUNCTUATION = /[^\p{L}\p{M}\p{N}_ -]/gu

export async function exportItem({ id, title }: GalleryItem): Promise<void> {
  const exported = await api(`/api/gallery/${id}/export`)
  const name = `${fileNameOf(title.replace(PUNCTUATION, ''), 'gallery-item')}.brennic-gallery.json`
  download(name, JSON.stringify(exported, null, 1), 'application/json')
}

export async function importFile(file: File): Promise<void> {
  const { changeGallery, toast } = useAppStore.getState()
  const content = JSON.parse(await file.text())
  const body = { item: content?.item ?? content }
  const { item, duplicate } = await changeGallery<{ item: GalleryItem; duplicate: boolean }>(
    'POST',
    '/import',
    body,
  )
  if (duplicate) toast('That item is already in the Gallery, so it was not added twice', 'info')
  else toast(`Imported "${item.title}"`, 'ok')
}
