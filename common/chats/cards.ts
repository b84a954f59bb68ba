import type { ChatMessage } from './messages.ts'

/** The card of a document or a story is a message of its own behind the answer that made it, and no answer itself. */
export const isCard = ({ source }: ChatMessage) => source === 'document' || source === 'story'

/** The newest message that is no card. */
export const lastSaid = (messages: ChatMessage[] = []) => messages.findLast((message) => !isCard(message))
