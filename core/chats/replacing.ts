import type { App } from '../../common/app.ts'
import type { Chat } from '../../common/chats/chats.ts'
import type { AssistantMessage } from '../../common/chats/messages.ts'
import { MINUTE } from '../../common/time.ts'
import { hasGoneOn, hasNewAnswer, takeBack } from '../store/replaced.ts'
import { dropResults, partsOf } from '../store/results.ts'

/**
 * Ends a new answer in the place of another. With nothing in it, the old one is back. Else that can be had back until
 * the person writes on, and after a whole answer for a minute.
 */
export function settleReplaced(
  app: App,
  chat: Chat,
  { status }: AssistantMessage,
): 'restored' | 'replaced' | undefined {
  const { replaced } = chat
  if (!replaced) return
  const tried = hasNewAnswer(chat) ? undefined : takeBack(chat)
  if (tried) {
    dropResults(app.store, partsOf({ messages: tried }))
    return 'restored'
  }
  if (hasGoneOn(chat)) {
    forgetReplaced(app, chat)
    return
  }
  const forget = () => {
    if (chat.replaced !== replaced || app.chats.isBusy(chat.id)) return
    forgetReplaced(app, chat)
    app.store.saveChat(chat)
  }
  if (status === 'done') setTimeout(forget, MINUTE).unref()
  return 'replaced'
}

function forgetReplaced({ store }: App, chat: Chat): void {
  dropResults(store, partsOf({ messages: [], replaced: chat.replaced }))
  delete chat.replaced
}
