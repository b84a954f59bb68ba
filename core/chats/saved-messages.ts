import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ChatMessage, MessageBookmark } from '../../common/chats/messages.ts'
import { buildChatExport } from '../export/chat-export.ts'
import type { ChatManager } from './chat-manager.ts'

const SNIPPET = 240

/** A chat as Markdown, with its saved messages behind it. */
export async function exportMarkdown({ app }: ChatManager, chatId: string): Promise<string> {
  const chat = app.store.getChat(chatId)
  if (!chat) return ''
  const { markdown } = await buildChatExport(chat, app.store)
  return withSavedMessages(markdown, chat)
}

function withSavedMessages(markdown: string, chat: Chat): string {
  const saved = chat.messages.filter((message) => message.bookmark)
  if (!saved.length || (markdown.includes('## Saved messages') && markdown.includes('> Bookmark')))
    return markdown
  return [
    markdown,
    ...saved.flatMap((message) => bookmarkLines(message.bookmark!)),
    '## Saved messages',
    '',
    ...saved.flatMap(messageLines),
    '',
  ].join('\n')
}

function bookmarkLines({ pinned, note, tags, highlights }: MessageBookmark): string[] {
  const lines = ['', `> Bookmark${pinned ? ' (pinned)' : ''}${note ? `: ${note}` : ''}`]
  if (tags.length) lines.push(`> Tags: ${tags.join(', ')}`)
  if (highlights.length) lines.push(`> Highlights: ${highlights.map(({ text }) => `"${text}"`).join('; ')}`)
  return lines
}

function messageLines(message: ChatMessage): string[] {
  const { pinned, note } = message.bookmark!
  const who = message.role === 'user' ? 'You' : 'Assistant'
  const line = `- ${who}${pinned ? ' (pinned)' : ''}: ${messageText(message).replace(/\s+/g, ' ').slice(0, SNIPPET)}`
  return note ? [line, `  Note: ${note}`] : [line]
}
