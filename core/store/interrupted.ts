import type { Chat } from '../../common/chats/chats.ts'
import {
  type AssistantMessage,
  type ChatMessage,
  isQueued,
  type MessagePart,
} from '../../common/chats/messages.ts'
import { CLOSED_ANSWER } from '../../common/recovery-rules.ts'

const UNFINISHED = ['pending', 'running', 'awaiting_approval']

const CLOSED_STEP = 'Interrupted when the app was closed.'
const UPDATED_STEP = 'Interrupted by an app update.'

/** Closes what a restart or a crash cut off, so that nothing seems to be at work or to wait for ever. */
export function closeInterrupted(chat: Chat): void {
  for (const message of chat.messages) {
    if (isQueued(message)) Object.assign(message, { unanswered: true })
    release(message)
    if (message.role !== 'assistant') continue
    if (message.status !== 'streaming' && message.status !== 'interrupted') continue
    if (message.status === 'streaming') markClosed(message)
    closeSteps(message.parts, wasClosed(message) ? CLOSED_STEP : UPDATED_STEP)
  }
}

/** The program ends under this answer. One that an update pauses is interrupted without an error. */
export function markClosed(answer: AssistantMessage): void {
  answer.status = 'interrupted'
  answer.error = CLOSED_ANSWER
}

export const wasClosed = (answer: AssistantMessage | undefined) => answer?.error === CLOSED_ANSWER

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
