import type { App } from '../../../common/app.ts'
import { filterBookmarks } from '../../../common/chats/bookmarks.ts'
import type { BookmarkRow } from '../../../common/chats/chats.ts'
import { found } from '../../../common/errors.ts'
import type { ServerEvents } from '../../../common/events.ts'
import { dayAndTime } from '../../../common/schedules/zones.ts'
import { is } from '../../../common/shape.ts'
import type { Routes } from '../route.ts'

const BOOKMARK = {
  saved: is.anything,
  pinned: is.anything,
  note: is.plain,
  tags: is.either(is.plain, is.list(is.plain)),
}

export function registerBookmarkRoutes({ open }: Routes, app: App): void {
  const { store, events } = app

  const changed = (chatId: string, msgId: string, bookmark: ServerEvents['bookmark.updated']['bookmark']) => {
    const owner = store.chatOwner(chatId)
    return { chatId, msgId, bookmark, ...(owner && { owner }) }
  }

  open('PATCH', '/api/chats/:id/message/:msgId/bookmark', BOOKMARK, ({ params: { id, msgId }, body }) => {
    const done = found(store.setMessageBookmark(id, msgId, body))
    const change = changed(id, msgId, done.bookmark)
    events.emit('bookmark.updated', change)
    events.emit('chat.bookmark', change)
    return { bookmark: done.bookmark }
  })

  open(
    'POST',
    '/api/chats/:id/message/:msgId/highlight',
    { text: is.plain },
    ({ params: { id, msgId }, body }) => {
      const done = found(store.addMessageHighlight(id, msgId, String(body.text ?? '')))
      if (!done.highlight) throw new Error('Highlight text is required.')
      events.emit('bookmark.updated', changed(id, msgId, done.bookmark))
      return { bookmark: done.bookmark, highlight: done.highlight }
    },
  )

  open('GET', '/api/bookmarks', async ({ query, owner }) => {
    const rows = await store.listBookmarks({ owner })
    return { bookmarks: filterBookmarks(rows, query.get('q') ?? '', query.get('tag') ?? '') }
  })

  open('POST', '/api/bookmarks/export', { chatId: is.plain, timezone: is.plain }, async ({ body, owner }) => {
    const rows = await store.listBookmarks({ owner })
    const chosen = body.chatId ? rows.filter((row) => row.chatId === body.chatId) : rows
    return {
      raw: bookmarksMarkdown(chosen, body.timezone),
      type: 'text/markdown; charset=utf-8',
      __json: true,
    }
  })
}

function bookmarksMarkdown(rows: BookmarkRow[], timezone: unknown): string {
  const lines = ['# Saved messages', '', `Exported from Brennic AI, ${dayAndTime(Date.now(), timezone)}`, '']
  rows.forEach((row, index) => {
    const { chatId, chatTitle, role, text, bookmark } = row
    if (chatId !== rows[index - 1]?.chatId) lines.push(`## ${chatTitle}`, '')
    const author = role === 'user' ? 'You' : 'Assistant'
    lines.push(`### ${author}${bookmark.pinned ? ' (pinned)' : ''}`, '', text, '')
    if (bookmark.note) lines.push(`> Note: ${bookmark.note}`, '')
    if (bookmark.tags.length) lines.push(`Tags: ${bookmark.tags.join(', ')}`, '')
    if (bookmark.highlights.length) {
      lines.push(`Highlights: ${bookmark.highlights.map(({ text }) => `"${text}"`).join('; ')}`, '')
    }
  })
  return lines.join('\n')
}
