/** Questions to the list of folders. A file that was edited by hand may hold a loop of parents: every walk ends. */
import type { FolderRecord } from '../../common/folders.ts'

/** The folder itself and those that it lies in, outwards. Their number is its depth. */
export function pathOf(folders: FolderRecord[], folder: FolderRecord): FolderRecord[] {
  const path = new Set([folder])
  for (const { parentId } of path) {
    const parent = folders.find(({ id }) => id === parentId)
    if (parent) path.add(parent)
  }
  return [...path]
}

/** The levels that a folder and its subfolders take. */
export function heightOf(folders: FolderRecord[], folder: FolderRecord, above: string[] = []): number {
  const path = [...above, folder.id]
  const below = folders.filter(({ id, parentId }) => parentId === folder.id && !path.includes(id))
  return 1 + Math.max(0, ...below.map((subfolder) => heightOf(folders, subfolder, path)))
}

type Place = Pick<FolderRecord, 'id' | 'parentId' | 'owner'>

export const siblingsOf = (folders: FolderRecord[], { id, parentId, owner }: Place): FolderRecord[] =>
  folders.filter((other) => other.id !== id && other.parentId === parentId && other.owner === owner)

/** The name, or the name with the first number that makes it differ from every sibling's. */
export function freeName(folders: FolderRecord[], place: Place, name: string): string {
  const taken = new Set(siblingsOf(folders, place).map((sibling) => sibling.name.toLowerCase()))
  let free = name
  for (let number = 1; taken.has(free.toLowerCase()); number++) free = `${name} ${number}`
  return free
}
