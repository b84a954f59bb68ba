import { post } from '../api/client.ts'
import { turnOptions } from './composer-options.ts'
import { resent } from './resent.ts'
import { useAppStore } from './store.ts'

/** Answers anew from here on; the model hears the note once. */
export function regenerate(chatId: string, msgId: string, note?: string): Promise<unknown> {
  resent.delete(chatId)
  return answerAgain(chatId, 'regenerate', { msgId, note })
}

/** Puts other words into a sent message, and answers those. */
export async function resend(chatId: string, msgId: string, text: string): Promise<void> {
  const { paneChats } = useAppStore.getState()
  const before = paneChats[chatId]?.messages.find(({ id }) => id === msgId)
  if (before?.role === 'user' && before.text !== text) resent.set(chatId, text)
  else resent.delete(chatId)
  try {
    await answerAgain(chatId, 'edit', { msgId, text })
  } catch (error) {
    // Whoever typed the new words has them still.
    resent.delete(chatId)
    throw error
  }
}

/** Ends the answer that is being written; messages that wait go out. */
export const stopAnswer = (chatId: string) => post(`/api/chats/${chatId}/stop`)

/** What is switched under the message box holds for these answers, too. */
function answerAgain(chatId: string, way: string, fields: object): Promise<unknown> {
  const body = { ...turnOptions(useAppStore.getState(), chatId), ...fields }
  return post(`/api/chats/${chatId}/${way}`, body)
}
