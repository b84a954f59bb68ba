import type { DragEvent } from 'react'

/** How chats are dragged. The window handles every drop; the places only say who they are. */

declare global {
  /** The chat that is being dragged: a drag's data cannot be read before the drop. */
  var __brennicDraggingChatId: string | null | undefined
}

const CHAT_TYPES = ['text/chat-id', 'text/plain', 'application/x-brennic-chat-id']

export function startChatDrag({ dataTransfer }: DragEvent, chatId: string): void {
  for (const type of CHAT_TYPES) dataTransfer.setData(type, chatId)
  dataTransfer.effectAllowed = 'move'
  globalThis.__brennicDraggingChatId = chatId
}

export function endChatDrag(): void {
  globalThis.__brennicDraggingChatId = null
}

const mark = ({ currentTarget }: DragEvent, isOver: boolean) =>
  currentTarget.toggleAttribute('data-drop-over', isOver)

/** For a place that takes drops: it shows itself while something is over it. */
export const dropPlace = {
  onDragOver(event: DragEvent) {
    event.preventDefault()
    mark(event, true)
  },
  onDragLeave(event: DragEvent) {
    const { currentTarget, relatedTarget } = event
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) mark(event, false)
  },
  onDrop(event: DragEvent) {
    event.preventDefault()
    mark(event, false)
  },
}
