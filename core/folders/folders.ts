import type { App } from '../../common/app.ts'
import type { ChatMeta } from '../../common/chats/chats.ts'
import { notFound, StatusError } from '../../common/errors.ts'
import type { FolderRecord } from '../../common/folders.ts'
import { uid } from '../../common/ids.ts'
import { isOwnIn } from '../../common/owners.ts'
import { is, type RecordOf } from '../../common/shape.ts'
import type { WebUser } from '../../common/state.ts'
import { cleanLine } from '../../common/text.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { maybe } from '../store/form.ts'
import { TEXT } from '../store/forms.ts'
import { freeName, heightOf, pathOf, siblingsOf } from './tree.ts'

const MAX_FOLDER_DEPTH = 3
const MAX_NAME = 80

const STORED = { id: TEXT, name: TEXT, parentId: maybe(''), order: maybe(0) }

export const FOLDER_INPUT = { name: is.plain, parentId: is.plain, order: is.plain, owner: is.orNull(is.text) }
type FolderInput = RecordOf<typeof FOLDER_INPUT>

/** The tree of folders. The file is its only state: every operation reads it first. */
export class Folders {
  #app: App
  #file: DataFile<FolderRecord[]>

  constructor(app: App) {
    this.#app = app
    this.#file = listFile(app.store, 'folders.json', STORED, { indent: 2, wrappedIn: ['folders'] })
  }

  list(who?: WebUser): FolderRecord[] {
    return this.#read()
      .filter((folder) => isOwnIn(this.#app, folder, who?.user))
      .sort((a, b) => a.order - b.order || a.name.localeCompare(b.name) || a.createdAt - b.createdAt)
  }

  assertVisible(id: string, who?: WebUser): FolderRecord {
    return this.#find(this.#read(), id, who)
  }

  create(who: WebUser | undefined, body: FolderInput): FolderRecord {
    const name = cleanFolderName(body.name)
    const folders = this.#read()
    const parent = body.parentId ? this.#find(folders, String(body.parentId), who) : null
    if (parent) assertRoom(folders, parent, 1)
    const owner = (this.#app.tenant ? who?.user : body.owner) || null
    const place = { id: uid('f_'), parentId: parent?.id ?? null, owner }
    const now = Date.now()
    const folder = {
      id: place.id,
      name: freeName(folders, place, name),
      parentId: place.parentId,
      owner,
      order: typeof body.order === 'number' ? body.order : siblingsOf(folders, place).length,
      createdAt: now,
      updatedAt: now,
    }
    this.#file.write([...folders, folder])
    return folder
  }

  update(id: string, who: WebUser | undefined, patch: FolderInput): FolderRecord {
    const folders = this.#read()
    const folder = this.#find(folders, id, who)
    const before = JSON.stringify(folder)
    if ('parentId' in patch) this.#move(folders, folder, patch.parentId ? String(patch.parentId) : null, who)
    if ('name' in patch) folder.name = freeName(folders, folder, cleanFolderName(patch.name))
    if (typeof patch.order === 'number') folder.order = patch.order
    if (JSON.stringify(folder) !== before) folder.updatedAt = Date.now()
    this.#file.write(folders)
    return folder
  }

  /** Nothing in the folder is lost: its subfolders move up a level, and its chats are in no folder any more. */
  async remove(id: string, who?: WebUser): Promise<{ id: string; unfiled: ChatMeta[] }> {
    const folders = this.#read()
    const { parentId } = this.#find(folders, id, who)
    const lifted = (folder: FolderRecord) =>
      folder.parentId === id ? { ...folder, parentId, updatedAt: Date.now() } : folder
    this.#file.write(folders.filter((folder) => folder.id !== id).map(lifted))
    return { id, unfiled: await this.#app.store.unfileFolder(id) }
  }

  #move(folders: FolderRecord[], folder: FolderRecord, parentId: string | null, who?: WebUser): void {
    if (parentId === folder.parentId) return
    if (parentId === folder.id) throw new StatusError(400, 'A folder cannot be moved into itself.')
    if (parentId) {
      const parent = this.#find(folders, parentId, who)
      if (pathOf(folders, parent).includes(folder))
        throw new StatusError(400, 'A folder cannot be moved into one of its own subfolders.')
      assertRoom(folders, parent, heightOf(folders, folder))
    }
    folder.parentId = parentId
    folder.name = freeName(folders, folder, folder.name)
  }

  #find(folders: FolderRecord[], id: string, who?: WebUser): FolderRecord {
    const folder = folders.find((folder) => folder.id === id)
    if (!folder || !isOwnIn(this.#app, folder, who?.user)) throw notFound()
    return folder
  }

  #read(): FolderRecord[] {
    return this.#file.read().map((folder) => ({
      ...folder,
      parentId: folder.parentId || null,
      owner: folder.owner || null,
      order: folder.order ?? 0,
    }))
  }
}

function cleanFolderName(value: unknown): string {
  const name = cleanLine(value, MAX_NAME)
  if (!name) throw new StatusError(400, 'Give the folder a name.')
  return name
}

/** Fails unless `levels` more fit below the folder. */
function assertRoom(folders: FolderRecord[], parent: FolderRecord, levels: number): void {
  if (pathOf(folders, parent).length + levels > MAX_FOLDER_DEPTH)
    throw new StatusError(400, `Folders can be nested ${MAX_FOLDER_DEPTH} levels deep.`)
}
