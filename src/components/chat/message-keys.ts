import { messageText } from '../../../common/chats/message-text.ts'
import type { ChatMessage } from '../../../common/chats/messages.ts'
import { plainLine } from '../../../common/markdown.ts'
import { cutEnd } from '../../../common/text.ts'

/** Moving through the messages with the keyboard, and what a screen reader says about each. */

export const firstIndex = (count: number) => (count > 0 ? 0 : -1)
export const lastIndex = (count: number) => (count > 0 ? count - 1 : -1)

/** The next index in that direction, going round at both ends; from nowhere it is the first on the way. */
export function cycleIndex(current: number | null | undefined, count: number, direction = 1): number {
  if (!(count > 0)) return -1
  const isBack = direction < 0
  if (current == null || !(current >= 0 && current < count)) return isBack ? count - 1 : 0
  return (current + (isBack ? -1 : 1) + count) % count
}

const MAX_LINE = 120
const ROLES: Record<string, string> = { user: 'User', assistant: 'Assistant' }

/** "Message 3 of 10, Assistant: Done." */
export function messageAriaLabel(message: ChatMessage, index: number, count = index + 1): string {
  const place = `Message ${index + 1} of ${Math.max(1, count)}, ${ROLES[message.role] ?? 'Message'}`
  const text = messageText(message).trim() || firstTool(message) || cardTitle(message)
  const line = plainLine(text.split('\n', 1)[0])
  if (!line) return place
  return `${place}: ${cutEnd(line, MAX_LINE)}`
}

function cardTitle(message: ChatMessage): string {
  const part = message.role === 'assistant' && message.parts[0]
  return part && part.type === 'document' ? (part.document?.title ?? '') : ''
}

function firstTool(message: ChatMessage): string {
  const tool = message.role === 'assistant' && message.parts.find((part) => part.type === 'tool')
  return (tool && (tool.label || tool.name)) || ''
}
