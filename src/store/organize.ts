import type { ChatMeta } from '../../common/chats/chats.ts'
import { api, post } from '../api/client.ts'
import { announceText } from './announcer.ts'
import { withMeta, withSummaries } from './lists.ts'
import { changeChat, dropChats } from './shown-chats.ts'
import type { Slice } from './state.ts'

export type ChatPatch = Partial<
  Pick<
    ChatMeta,
    'title' | 'pinned' | 'model' | 'language' | 'projectId' | 'tutorId' | 'folderId' | 'tags' | 'archived'
  >
>

type BulkAction = 'move' | 'tag' | 'archive' | 'unarchive' | 'pin' | 'unpin' | 'delete'

interface OrganizeSlice {
  pinChat(chatId: string): Promise<void>
  moveChatToProject(chatId: string | null, projectId: string | null): Promise<void>
  organizeChat(chatId: string, patch: ChatPatch): Promise<ChatMeta>
  deleteChat(chatId: string): Promise<void>
  /** `value` is the folder to move to, or the tags to add. */
  bulkChats(
    ids: string[],
    action: BulkAction,
    value?: unknown,
  ): Promise<{ metas: ChatMeta[]; deleted: string[] }>
  /** At most three tags that a model finds fitting. */
  suggestTags(chatId: string): Promise<{ tags: string[] }>
}

export const organize: Slice<OrganizeSlice> = (set, get) => ({
  async pinChat(chatId) {
    await get().organizeChat(chatId, { pinned: true })
  },

  async moveChatToProject(chatId, projectId) {
    if (!chatId || !projectId) return
    if (get().chats.find(({ id }) => id === chatId)?.projectId === projectId) return
    await get().organizeChat(chatId, { projectId })
  },

  async organizeChat(chatId, patch) {
    const meta = await api<ChatMeta>(`/api/chats/${chatId}`, { method: 'PATCH', body: patch })
    changeChat(set, chatId, (chat) => withMeta(chat, meta))
    // Private chats are in no list.
    if (!get().paneChats[chatId]?.private) set(({ chats }) => ({ chats: withSummaries(chats, [meta]) }))
    // All else that changes in a chat is in its name, or in a field.
    if (patch.pinned !== undefined) announceText(`Chat ${meta.pinned ? 'pinned' : 'unpinned'}`)
    if (patch.archived !== undefined)
      announceText(`Chat ${meta.archived ? 'archived' : 'taken out of the archive'}`)
    return meta
  },

  async deleteChat(chatId) {
    await api(`/api/chats/${chatId}`, { method: 'DELETE' })
    announceText('Chat deleted')
  },

  async bulkChats(ids, action, value) {
    const body = { ids, action, value }
    const reply = await post<{ metas: ChatMeta[]; deleted: string[] }>('/api/chats/bulk', body)
    dropChats(set, get, reply.deleted)
    set(({ chats }) => ({ chats: withSummaries(chats, reply.metas) }))
    return reply
  },

  suggestTags: (chatId) => post(`/api/chats/${chatId}/suggest-tags`),
})
