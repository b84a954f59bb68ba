import type { Chat } from '../../common/chats/chats.ts'
import { post } from '../api/client.ts'
import { takeResent } from './resent.ts'
import type { GetState } from './state.ts'

/** Puts the new words of an edited message into the message box, when the old ones are back in the chat. */
export function giveBackWords(chatId: string, get: GetState): string | undefined {
  const { drafts, setDraft } = get()
  const words = takeResent(chatId)
  const draft = drafts[chatId] ?? ''
  if (words) setDraft(chatId, words.includes(draft) ? words : `${draft}\n\n${words}`)
  return words
}

/** Tells that a new answer stands where another was, and lets the person have that one back. */
export function offerEarlierAnswer(chatId: string, get: GetState, time?: number): void {
  const run = async () => {
    await post(`/api/chats/${chatId}/restore-earlier`)
    giveBackWords(chatId, get)
  }
  get().offerUndo('What was there before has been replaced.', run, { time })
}

/** Whether half an answer took the place of another while nobody saw it, as when the program was killed. */
export const isHalfReplaced = ({ messages, replaced }: Chat): boolean => {
  const last = messages.findLast((message) => message.role === 'assistant')
  return !!replaced && (last?.status === 'interrupted' || last?.status === 'error')
}
