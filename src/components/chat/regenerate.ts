import { api } from '../../api/client.ts'

/** Answers anew from here on; the model hears the note once. */
export const regenerate = (chatId: string, msgId: string, note?: string): Promise<unknown> =>
  api(`/api/chats/${chatId}/regenerate`, { method: 'POST', body: { msgId, note } })
