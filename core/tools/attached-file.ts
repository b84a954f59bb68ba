import type { ToolContext } from '../../common/tools.ts'

/** Small models give the name of an attached file in place of its id: the newest that the chat was given is meant. */
export function attachedId<T>(given: T, { app, chatId }: Pick<ToolContext, 'app' | 'chatId'>): T | string {
  const chat = chatId ? app.store.getChat(chatId) : undefined
  const files = chat?.messages.flatMap((message) => (message.role === 'user' ? message.attachments : []))
  return files?.findLast(({ name }) => name === given)?.id ?? given
}
