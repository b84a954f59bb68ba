import type { Chat } from '../../common/chats/chats.ts'
import { messageText } from '../../common/chats/message-text.ts'
import type { ChatMessage } from '../../common/chats/messages.ts'
import { plainLine } from '../../common/markdown.ts'
import type { CardData } from './cards.ts'

const TITLE_LENGTH = 60

export interface PinRequest extends Pick<CardData, 'title' | 'x' | 'y'> {
  messageId?: unknown
}

export function wordsOf(message: ChatMessage): string {
  return messageText(message).trim()
}

/** The pinned card that is made of a message. */
export function highlightOf(chat: Chat | undefined, { messageId, title, x, y }: PinRequest): CardData {
  if (!chat) throw new Error('Chat not found')
  const message = chat.messages.find(({ id }) => id === messageId)
  if (!message) throw new Error('Message not found')
  const body = wordsOf(message)
  if (!body) throw new Error('That message has no text to pin')
  return {
    type: 'highlight',
    title: title || plainLine(body).slice(0, TITLE_LENGTH),
    body,
    x,
    y,
    pinned: true,
    sourceMessageId: message.id,
    sourceAt: message.createdAt || Date.now(),
  }
}
