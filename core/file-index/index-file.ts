import { join } from 'node:path'
import type { FileIndexEntry } from '../../common/file-index.ts'
import { hasShape, is, type TypeOf } from '../../common/shape.ts'
import { dataFile } from '../store/data-file.ts'
import { readLongRecord, writeLongFile } from '../store/long-file.ts'
import type { Store } from '../store/store.ts'

const NAME = 'fileindex.json'
const VERSION = 1
const NEVER = new AbortController().signal

const TEXT = is.required(is.text)
const ENTRY = is.record({ path: TEXT, name: TEXT, lower: TEXT, mtime: is.required(is.number) })
const SAVED = is.record({
  savedAt: is.orNull(is.number),
  roots: is.list(is.text),
  excludes: is.list(is.text),
  capped: is.flag,
  entries: is.list(is.anything),
})

type SavedIndex = Omit<TypeOf<typeof SAVED>, 'entries'> & { entries?: FileIndexEntry[] }

/** A damaged file is set aside. The list can be built again; what the person chose is saved from its first line. */
export async function readIndex(store: Store): Promise<SavedIndex> {
  const { head, entries } = await readLongRecord<FileIndexEntry>(join(store.dir, NAME), ENTRY)
  const known = hasShape(SAVED, head) ? head : undefined
  if (known && entries) return { ...known, entries }
  // The file may only be laid out in another way.
  const whole = dataFile<SavedIndex | null>(store, NAME, SAVED, () => null).read()
  if (whole) return { ...whole, entries: whole.entries?.filter((entry) => hasShape(ENTRY, entry)) }
  return { excludes: known?.excludes }
}

export const writeIndex = (store: Store, { entries = [], ...head }: SavedIndex): Promise<void> =>
  writeLongFile(join(store.dir, NAME), VERSION, entries, NEVER, head)
