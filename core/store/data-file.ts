/**
 * A feature's own file in the data folder.
 *
 *     const file = listFile<Project>(app.store, 'projects.json', is.record({ id: is.required(is.id) }))
 *     file.write([project, ...file.read()])
 *
 * It is replaced whole or not at all, and never written over while it holds what could not be read: such a
 * file is set aside as `<name>.broken-<ms>`, and the person is told. The shape need only name the fields
 * without which the feature would fail.
 */
import { copyFileSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { hasShape, is, type Shape } from '../../common/shape.ts'
import { asideName, type JsonOptions, readJson, setAside, writeJsonAtomic } from './json.ts'
import type { Store } from './store.ts'

/** These faults stay, and the file can still be moved. Others may pass, and fail the reading. */
const UNREADABLE = new Set<unknown>(['EACCES', 'EISDIR', 'ERR_STRING_TOO_LONG'])

export interface DataFile<T> {
  path: string
  /** From the disk, each time. */
  read(): T
  write(content: T): void
}

/** `name` may lead into a folder, which is made with the first write. A missing file reads as `empty()`. */
export function dataFile<T>(
  store: Store,
  name: string,
  shape: Shape,
  empty: () => T,
  options?: JsonOptions,
): DataFile<T> {
  const path = join(store.dir, name)
  return {
    path,
    read() {
      try {
        return readData<T>(store, path, shape) ?? empty()
      } catch (error) {
        if (!UNREADABLE.has((error as NodeJS.ErrnoException).code)) throw error
        store.tellDamage({ path, aside: setAside(path) })
        return empty()
      }
    },
    write(content) {
      mkdirSync(dirname(path), { recursive: true })
      writeJsonAtomic(path, content, options)
    },
  }
}

interface ListOptions extends JsonOptions {
  /** Older files hold the list in this field of a record. They are read, and written back as a bare list. */
  wrappedIn?: string
}

/** A list of records. One bad entry does not cost the others: they stay, and a copy of all is set aside. */
export function listFile<T>(
  store: Store,
  name: string,
  entry: Shape,
  options: ListOptions = {},
): DataFile<T[]> {
  const { wrappedIn = '', ...writing } = options
  const list = is.list(is.anything)
  const shape = wrappedIn ? is.either(list, is.record({ [wrappedIn]: is.required(list) })) : list
  const file = dataFile<T[] | Record<string, T[]>>(store, name, shape, () => [], writing)
  return {
    ...file,
    read() {
      const content = file.read()
      const all = Array.isArray(content) ? content : content[wrappedIn]
      const sound = all.filter((item) => hasShape(entry, item))
      if (sound.length < all.length) repair(store, file.path, () => file.write(sound))
      return sound
    },
  }
}

/** The content of a file; nothing when there is none, or when it was damaged. Fails when it cannot be read. */
export function readData<T>(store: Store, path: string, shape: Shape): T | undefined {
  const onSetAside = (aside: string) => store.tellDamage({ path, aside })
  return readJson<T | undefined>(path, undefined, { shape, onSetAside })
}

/** For a file of which a part is still good: keeps a copy as it is, then has that part written. */
export function repair(store: Store, path: string, write: () => void): void {
  const aside = asideName(path)
  try {
    copyFileSync(path, aside)
    write()
    store.tellDamage({ path, aside, repaired: true })
  } catch (error) {
    console.error(`${path} is damaged in part, and could not be repaired.`, error)
  }
}
