import type { Chat, ChatMeta } from '../../common/chats/chats.ts'
import { normalizeTags } from '../../common/chats/tags.ts'
import { StatusError } from '../../common/errors.ts'
import { splitAt } from '../../common/text.ts'
import { breather } from '../system/breather.ts'
import { deleteChat, saveChange } from './chats.ts'
import type { Store } from './store.ts'

const MAX_CHATS = 500

type Change = (chat: Chat, value: unknown, now: number) => void

const CHANGES = {
  move: (chat, folderId) => {
    chat.folderId = typeof folderId === 'string' && folderId ? folderId : null
  },
  tag: (chat, tags) => {
    chat.tags = normalizeTags([...chat.tags, ...splitAt(',', tags)])
  },
  archive: (chat, _, now) => {
    chat.archived = true
    chat.archivedAt = now
  },
  unarchive: (chat) => {
    chat.archived = false
    chat.archivedAt = null
  },
  pin: (chat) => {
    chat.pinned = true
  },
  unpin: (chat) => {
    chat.pinned = false
  },
} satisfies Record<string, Change>

/** `action` is one of `CHANGES`, or "delete". */
export async function bulkPatchChats(
  store: Store,
  ids: unknown,
  action: unknown,
  value?: unknown,
): Promise<{ metas: ChatMeta[]; deleted: string[] }> {
  const change: Change | undefined = Object.entries(CHANGES).find(([name]) => name === action)?.[1]
  if (!change && action !== 'delete') throw new StatusError(400, 'Unknown bulk action.')
  const chosen = new Set(Array.isArray(ids) ? ids.filter((id) => id && typeof id === 'string') : [])
  const breathe = breather()
  const now = Date.now()
  const metas: ChatMeta[] = []
  const deleted: string[] = []
  for (const id of [...chosen].slice(0, MAX_CHATS)) {
    await breathe()
    if (!change) {
      if (deleteQuietly(store, id)) deleted.push(id)
      continue
    }
    const chat = store.getChat(id)
    if (!chat) continue
    change(chat, value, now)
    const meta = saveChange(store, chat, now)
    if (meta) metas.push(meta)
  }
  return { metas, deleted }
}

/** One chat that cannot be deleted now does not keep the others. */
function deleteQuietly(store: Store, id: string): boolean {
  try {
    return deleteChat(store, id)
  } catch (error) {
    console.error(`The chat ${id} could not be deleted.`, error)
    return false
  }
}

export async function unfileFolder(store: Store, folderId: string | null | undefined): Promise<ChatMeta[]> {
  if (!folderId) return []
  const breathe = breather()
  const now = Date.now()
  const changed: ChatMeta[] = []
  for (const { id } of [...store.index.values()].filter((meta) => meta.folderId === folderId)) {
    await breathe()
    const chat = store.getChat(id)
    if (!chat) continue
    chat.folderId = null
    const meta = saveChange(store, chat, now)
    if (meta) changed.push(meta)
  }
  return changed
}
