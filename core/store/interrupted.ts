import type { Chat } from '../../common/chats/chats.ts'
import type { ChatMessage, MessagePart } from '../../common/chats/messages.ts'

const UNFINISHED = ['pending', 'running', 'awaiting_approval']

/** Closes what a restart or a crash cut off, so that nothing seems to be at work or to wait for ever. */
export function closeInterrupted(chat: Chat): void {
  for (const message of chat.messages) {
    release(message)
    if (message.role !== 'assistant') continue
    if (message.status !== 'streaming' && message.status !== 'interrupted') continue
    message.status = 'interrupted'
    closeSteps(message.parts, 'Interrupted by an app update.')
  }
}

/** Ends the tool steps that nobody works on any more. */
export function closeSteps(parts: MessagePart[], result: string): void {
  for (const part of parts) {
    if (part.type === 'tool' && UNFINISHED.includes(part.status))
      Object.assign(part, { status: 'error', result })
  }
}

/** A message that waited for an answer to end waits no more. */
export function release(message: ChatMessage): void {
  if (message.role !== 'user') return
  delete message.queued
  delete message.queueOpts
}
