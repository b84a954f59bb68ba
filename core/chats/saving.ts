import type { App } from '../../common/app.ts'
import type { Chat, ChatMeta } from '../../common/chats/chats.ts'

/** Saves the chat at once and gives its entry as chat lists show it: none for private and archived chats. */
export function saveListed(app: App, chat: Chat): ChatMeta | null {
  const meta = app.store.saveChat(chat, true)
  return chat.private || chat.archived ? null : meta
}
