import type { BookmarkRow } from '../../common/chats/chats.ts'
import type { Highlight, MessageBookmark } from '../../common/chats/messages.ts'
import { defaultTimezone } from '../../common/schedules/zones.ts'
import { api, post } from '../api/client.ts'
import { listRefresher } from './joined.ts'
import { withField } from './lists.ts'
import { changeChat } from './shown-chats.ts'
import { atStart, type GetState, onEvents, type Slice } from './state.ts'

type Saved = MessageBookmark | null

interface BookmarksSlice {
  /** Saved messages of all chats, pinned ones first. */
  bookmarks: BookmarkRow[]
  refreshBookmarks(): Promise<void>
  /** Saves the message, or removes its bookmark. */
  toggleBookmark(chatId: string, msgId: string): Promise<Saved>
  setBookmarkPinned(chatId: string, msgId: string, pinned: boolean): Promise<Saved>
  updateBookmark(
    chatId: string,
    msgId: string,
    fields: Partial<Pick<MessageBookmark, 'note' | 'tags'>>,
  ): Promise<Saved>
  removeBookmark(chatId: string, msgId: string): Promise<null>
  addHighlight(chatId: string, msgId: string, text: string): Promise<Highlight>
  /** All saved messages as Markdown. */
  exportBookmarks(): Promise<string>
}

atStart({ load: (state) => state.refreshBookmarks() })

function refreshIf(get: GetState, isOutdated: (rows: BookmarkRow[]) => boolean): void {
  if (isOutdated(get().bookmarks)) void get().refreshBookmarks()
}

// Saved messages also go with their chat, take its new title, and are cut off by an edit.
onEvents({
  'chat.deleted': ({ chatId }, _, get) => refreshIf(get, (rows) => rows.some((row) => row.chatId === chatId)),
  'chats.bulk': ({ deleted }, _, get) =>
    refreshIf(get, (rows) => rows.some((row) => deleted.includes(row.chatId))),
  'chat.meta': (meta, _, get) =>
    refreshIf(get, (rows) => {
      const own = rows.filter((row) => row.chatId === meta?.id)
      return !!meta && (own.length !== meta.bookmarkCount || own.some((row) => row.chatTitle !== meta.title))
    }),
})

export const bookmarks: Slice<BookmarksSlice> = (set, get) => {
  function take(chatId: string, msgId: string, bookmark: Saved): void {
    changeChat(set, chatId, (chat) => withField(chat, msgId, 'bookmark', bookmark))
    void get().refreshBookmarks()
  }

  async function save(chatId: string, msgId: string, body: Record<string, unknown>): Promise<Saved> {
    const url = `/api/chats/${chatId}/message/${msgId}/bookmark`
    const { bookmark } = await api<{ bookmark: Saved }>(url, { method: 'PATCH', body })
    take(chatId, msgId, bookmark)
    return bookmark
  }

  return {
    bookmarks: [],

    refreshBookmarks: listRefresher(set, 'bookmarks'),

    toggleBookmark(chatId, msgId) {
      const message = get().paneChats[chatId]?.messages.find(({ id }) => id === msgId)
      return save(chatId, msgId, { saved: !message?.bookmark })
    },
    setBookmarkPinned: (chatId, msgId, pinned) => save(chatId, msgId, { saved: true, pinned }),
    updateBookmark: (chatId, msgId, fields) => save(chatId, msgId, { saved: true, ...fields }),
    async removeBookmark(chatId, msgId) {
      await save(chatId, msgId, { saved: false })
      get().offerUndo('Bookmark removed', () => save(chatId, msgId, { saved: true }))
      return null
    },

    async addHighlight(chatId, msgId, text) {
      const url = `/api/chats/${chatId}/message/${msgId}/highlight`
      const { bookmark, highlight } = await post<{ bookmark: MessageBookmark; highlight: Highlight }>(url, {
        text,
      })
      take(chatId, msgId, bookmark)
      return highlight
    },

    async exportBookmarks() {
      const reply = await post<string | { raw?: string }>('/api/bookmarks/export', {
        timezone: defaultTimezone(),
      })
      return typeof reply === 'string' ? reply : (reply.raw ?? '')
    },
  }
}
