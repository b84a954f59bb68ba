import type { Chat } from '../../common/chats.ts'

const UNFINISHED = ['pending', 'running', 'awaiting_approval']

/** Closes the answers that a restart or a crash cut off, so that nothing seems to be at work for ever. */
export function closeInterrupted(chat: Chat): void {
  for (const message of chat.messages) {
    if (message.role !== 'assistant') continue
    if (message.status !== 'streaming' && message.status !== 'interrupted') continue
    message.status = 'interrupted'
    for (const part of message.parts) {
      if (part.type !== 'tool' || !UNFINISHED.includes(part.status)) continue
      part.status = 'error'
      part.result = 'Interrupted by an app update.'
    }
  }
}
