import type { Chat } from '../../common/chats/chats.ts'
import type { Store } from './store.ts'

/** For a feature that keeps something of its own beside chats. */
export interface ChatWatcher {
  /** Alone or among many. `wasPrivate`: a private chat has ended, and nothing of it may remain. */
  deleted?(chatId: string, wasPrivate: boolean): unknown
  /** A private chat has joined the history: what was kept in memory for it may be written now. */
  saved?(chat: Chat): unknown
}

/** A watcher that fails, at once or later, keeps nothing from the chat or from the others. */
export function tellWatchers(store: Store, tell: (watcher: ChatWatcher) => unknown): void {
  for (const watcher of store.chatWatchers) {
    Promise.try(tell, watcher).catch((error) =>
      console.error('What belongs to a chat was left behind:', error),
    )
  }
}
