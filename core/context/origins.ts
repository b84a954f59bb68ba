import type { ChatMessage } from '../../common/chats/messages.ts'
import type { ContentPart, ModelMessage } from '../../common/models/models.ts'

/** Where the messages of a conversation come from, as far as they do not say so themselves. */
const chatMessages = new WeakMap<ModelMessage, ChatMessage['id']>()
const notes = new WeakSet<ModelMessage>()

export function comesFrom(message: ModelMessage, chatMessageId: string): ModelMessage {
  chatMessages.set(message, chatMessageId)
  return message
}

/** The id of the chat message that this one was made of. */
export const originOf = (message: ModelMessage) => chatMessages.get(message)

/** A user message that the program writes itself: it begins no turn, and trimming may take it. */
export function ownNote(content: string | ContentPart[]): ModelMessage {
  const note: ModelMessage = { role: 'user', content }
  notes.add(note)
  return note
}

/** A message of the person, or the task of an agent. */
export const beginsTurn = (message: ModelMessage) => message.role === 'user' && !notes.has(message)
