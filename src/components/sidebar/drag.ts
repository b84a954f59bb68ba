import type { DragEvent } from 'react'

/** How chats are dragged. The window handles every drop; the places only say who they are. */

declare global {
  /** The chat that is being dragged: a drag's data cannot be read before the drop. */
  var __brennicDraggingChatId: string | null | undefined
}

export const CHAT_DRAG_TYPE = 'application/x-brennic-chat-id'

export function startChatDrag({ dataTransfer }: DragEvent, chatId: string): void {
  for (const type of ['text/chat-id', 'text/plain', CHAT_DRAG_TYPE]) dataTransfer.setData(type, chatId)
  dataTransfer.effectAllowed = 'move'
  globalThis.__brennicDraggingChatId = chatId
}

export function endChatDrag(): void {
  globalThis.__brennicDraggingChatId = null
}
