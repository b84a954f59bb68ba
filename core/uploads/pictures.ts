/** One copy of each picture, made once: models, exports and edits take it. The original stays for the person. */
import { readFile } from 'node:fs/promises'
import { writeJsonAtomic } from '../store/json.ts'
import type { Store } from '../store/store.ts'
import { readInWorker } from '../system/reader.ts'
import type { PictureCopy } from './reader/picture.ts'
import { PICTURE_COPY } from './reader-tasks.ts'

export const COPY_MIME = 'image/jpeg'

/** What a person and a model read of a picture that has no copy. */
export const UNSEEN_PICTURE =
  "Models can't see this picture: it is damaged, or of a kind such as HEIC. Save it as PNG or JPEG and use that."

/** Where uploads lie: on the disk, or in memory. */
export type FilesStore = Pick<Store, 'filePath' | 'getPrivateFile'>

/** A picture's copy; nothing for what cannot be opened as a picture. */
export async function pictureCopy(store: FilesStore, id: string): Promise<PictureCopy | undefined> {
  const held = store.getPrivateFile(id)
  if (held) return (held.picture ??= makeCopy(held.buffer))
  const file = store.filePath(id)
  const kept = await readCopy(file)
  if (kept) return kept
  const made = await makeCopy(file)
  if (made) keepCopy(file, made)
  return made
}

/** On a full disk the next message merely takes longer. */
function keepCopy(file: string, copy: PictureCopy): void {
  try {
    writeJsonAtomic(copyPath(file), copy.isFile ? { isFile: true } : copy, { indent: 0 })
  } catch {}
}

export const copyPath = (file: string) => `${file}.copy.json`

const makeCopy = (source: string | Uint8Array) => readInWorker(PICTURE_COPY, source).catch(() => undefined)

/** A broken copy is simply made again. */
async function readCopy(file: string): Promise<PictureCopy | undefined> {
  try {
    const copy: PictureCopy = JSON.parse(await readFile(copyPath(file), 'utf8'))
    if (copy.isFile) return { whole: await readFile(file, 'base64') }
    if (copy.whole) return copy
  } catch {}
}

const pictureAddress = (data: string) => `data:${COPY_MIME};base64,${data}`

/** As a model is shown it: a long picture piece by piece, a scan page by page. */
export const picturesOf = (copy?: PictureCopy): string[] =>
  copy ? (copy.pieces ?? [copy.whole]).map(pictureAddress) : []

export const shownPictures = async (store: FilesStore, id: string): Promise<string[]> =>
  picturesOf(await pictureCopy(store, id))
