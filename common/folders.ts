/** A folder that chats are filed in. A chat names its folder itself, in `folderId`. */
export interface FolderRecord {
  id: string
  /** Unique among the same owner's folders in the same parent, whatever the case. */
  name: string
  /** The folder around this one; null at the top level. */
  parentId: string | null
  owner: string | null
  /** The folder's place among its siblings; lower first. */
  order: number
  createdAt: number
  updatedAt: number
}
