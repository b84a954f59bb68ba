import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage, ChatMessage, UserMessage } from '../../common/chats/messages.ts'
import { uid } from '../../common/ids.ts'

/** Begins what the program sends by itself, to go on with an answer that was cut off. */
export const AUTOMATIC = '[Automatic message from Brennic AI]'

/**
 * Takes the end of a chat away, for a new answer to take its place, and keeps it until that one stands. `question`
 * is the message that is answered, as it was before the person changed it. Gives what is of no more use.
 */
export function setAside(chat: Chat, at: number, question?: UserMessage): ChatMessage[] {
  const earlier = chat.replaced
  const isTriedAgain = earlier && earlier.at >= at && !hasNewAnswer(chat)
  const removed = chat.messages.splice(at)
  if (isTriedAgain) {
    // A try that came to nothing gives way to the next one: what stood before both is kept.
    const tried = removed.splice(earlier.at - at)
    const before = removed.map((message) =>
      message.id === earlier.question?.id ? earlier.question : message,
    )
    const first = question?.id === earlier.question?.id ? earlier.question : question
    chat.replaced = { ...earlier, at, messages: [...before, ...earlier.messages], question: first }
    return tried
  }
  const isWorthIt = removed.some((message) => message.role === 'user' || stands(message))
  if (isWorthIt) {
    chat.replaced = { at, messages: removed, question, ...(earlier && { earlier }) }
    return []
  }
  delete chat.replaced
  return [...(earlier?.messages ?? []), ...removed]
}

const isTry = (message: ChatMessage) =>
  message.role === 'user' ? message.text.startsWith(AUTOMATIC) : !message.source

const since = ({ messages, replaced }: Chat) => messages.slice(replaced?.at ?? messages.length)

/** Whether the person has written on since something was set aside. */
export const hasGoneOn = (chat: Chat): boolean =>
  since(chat).some((message) => message.role === 'user' && !isTry(message))

/** Whether an answer stands in the place of what was set aside. */
export const hasNewAnswer = (chat: Chat): boolean =>
  since(chat).some((message) => message.role === 'assistant' && isTry(message) && stands(message))

/**
 * Puts back what a new answer was to replace, and gives what was tried in its place. Nothing when there is nothing to
 * put back, or when the person has gone on since.
 */
export function takeBack(chat: Chat): ChatMessage[] | undefined {
  const { replaced } = chat
  if (!replaced) return
  const tried = since(chat).filter(isTry)
  const later = since(chat).filter((message) => !isTry(message))
  if (later.some((message) => message.role === 'user' && !message.queued)) return
  chat.messages.splice(replaced.at, Infinity, ...replaced.messages, ...later)
  const { question } = replaced
  const asked = chat.messages.findIndex(({ id }) => id === question?.id)
  if (question && asked >= 0) chat.messages[asked] = question
  if (replaced.earlier) chat.replaced = replaced.earlier
  else delete chat.replaced
  return tried
}

/**
 * Settles what a kill cut off: without a word of the new answer, the old one comes back. An edited question is kept
 * behind it, with its empty answer, from which it can be asked again.
 */
export function takeBackAfterKill(chat: Chat): void {
  const { replaced } = chat
  if (!replaced || hasNewAnswer(chat)) return
  const edited = chat.messages.find(({ id }) => id === replaced.question?.id) as UserMessage | undefined
  const tried = takeBack(chat)
  if (!tried || !edited || edited.text === replaced.question?.text) return
  const asked = { ...edited, id: uid('m_'), bookmark: undefined }
  chat.messages.splice(replaced.at + replaced.messages.length, 0, asked, ...tried.slice(-1))
}

/** Whether an answer has words or a finished step, however it ended. */
const stands = ({ parts }: AssistantMessage): boolean =>
  parts.some((part) => {
    if (part.type === 'text') return !!part.text.trim()
    return part.type === 'tool' ? part.status === 'done' : part.type !== 'reasoning'
  })
