/** A reply about a picture is `done` from the start, and shows its progress by getting other parts. */
import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage, MessagePart } from '../../common/chats/messages.ts'
import { errorText } from '../../common/errors.ts'
import { saveNews } from '../chats/saving.ts'
import { hideSecrets } from '../system/hide-secrets.ts'

const MAX_REASON = 300
/** From here on, in seconds, a time is told in minutes. */
const LONG = 120

export const KEEP_THE_LABEL = "It's AI-made, so keep the AI label on if you post it."

export interface ReplyPlace {
  chatId: string
  messageId: string
}

export const said = (text: string): MessagePart[] => [{ type: 'text', text }]

export const reasonOf = (app: App, error: unknown) => hideSecrets(app, errorText(error)).slice(0, MAX_REASON)
export const didNotWork = (what: string, reason: string) => `The ${what} didn't work: ${reason}`

export function timeSince(start: number): string {
  const seconds = Math.round((Date.now() - start) / 1000)
  return seconds < LONG ? `${seconds} s` : `${Math.round(seconds / 60)} min`
}

export function openChat({ store }: App, chatId: string | null | undefined): Chat {
  const chat = chatId ? store.getChat(chatId) : undefined
  if (!chat) throw new Error('Open a chat first.')
  return chat
}

export const replyIn = (chat: Chat | undefined, messageId: string) =>
  chat?.messages.find(
    (message): message is AssistantMessage => message.id === messageId && 'parts' in message,
  )

/** Looks the reply up anew each time: its chat may be gone, or cut back to before it. */
export function changeReply(app: App, place: ReplyPlace, change: (reply: AssistantMessage) => void): void {
  const chat = app.store.getChat(place.chatId)
  const reply = replyIn(chat, place.messageId)
  if (!chat || !reply) return
  change(reply)
  saveNews(app, chat)
}

export function replaceParts(app: App, place: ReplyPlace, parts: MessagePart[]): void {
  changeReply(app, place, (reply) => {
    // Windows cannot drop a part; an empty one shows nothing.
    const shown = [...parts, ...reply.parts.slice(parts.length).flatMap(() => said(''))]
    Object.assign(reply, { parts, endedAt: Date.now() })
    for (const [index, part] of shown.entries())
      app.events.emit('msg.part', { chatId: place.chatId, msgId: reply.id, index, part })
  })
}
