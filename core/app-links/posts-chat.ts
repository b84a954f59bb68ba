/** The one chat in which the person reads what the linked apps have sent, and what became of it. */
import type { App } from '../../common/app.ts'
import { DEFAULT_APP } from '../../common/app-links.ts'
import type { AppLinks } from './app-links.ts'

/** Made when there is none, or none any more. */
export function postsChatId({ store, events }: App): string {
  const { appLinkChatId, chatModel } = store.settings
  if (appLinkChatId && store.getChat(appLinkChatId)) return appLinkChatId
  const chat = store.createChat(chatModel)
  chat.title = `Posts from ${DEFAULT_APP}`
  const listed = store.saveChat(chat, true)
  store.saveSettings({ appLinkChatId: chat.id })
  events.emit('chat.meta', listed)
  return chat.id
}

/** Waits while the chat is answering. Never fails. */
export async function note({ app, signal }: AppLinks, text: string): Promise<void> {
  try {
    if (!signal.aborted) await app.chats.postNote(postsChatId(app), text, { source: 'app-link', signal })
  } catch (error) {
    console.error('Could not post the note of a linked app:', error)
  }
}
