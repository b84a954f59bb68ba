import type { ChatMessage } from '../../common/chats/messages.ts'
import { documentFileName } from '../../common/documents.ts'
import type { ToolContext } from '../../common/tools.ts'

/**
 * Small models give the name of a file in place of its id: the newest of the chat is meant, attached or made there. Some
 * leave out the extension.
 */
export function attachedId<T>(given: T, { app, chatId }: Pick<ToolContext, 'app' | 'chatId'>): T | string {
  const chat = given && chatId ? app.store.getChat(chatId) : undefined
  const files = chat?.messages.flatMap(filesIn).reverse() ?? []
  const named =
    files.find(({ name }) => name === given) ?? files.find(({ name }) => name.startsWith(`${given}.`))
  return named?.id ?? given
}

function filesIn(message: ChatMessage): { id: string; name: string }[] {
  if (message.role === 'user') return message.attachments
  return message.parts.flatMap((part) => {
    if (part.type === 'media') return part.file
    // An upload that was changed goes by its own id still.
    if (part.type !== 'document' || (part.document.takenOver && !part.document.path)) return []
    return { id: part.document.id, name: documentFileName(part.document) }
  })
}
