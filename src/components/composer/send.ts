import type { FileMeta } from '../../../common/files.ts'
import { uid } from '../../../common/ids.ts'
import { errorText } from '../../../common/text.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { quoteSelection } from './quote.ts'
import type { AnswerOptions } from './state.ts'

/** A message on its way. The composer may be gone before it has arrived. */
export interface Outgoing {
  /** Null makes a chat first. */
  chatId: string | null
  text: string
  quote: string | null
  files: FileMeta[]
  options: AnswerOptions
  toAll: boolean
}

/** What goes out: the quote above the words. */
export const wordsOf = ({ text, quote }: Pick<Outgoing, 'text' | 'quote'>): string =>
  [quote && quoteSelection(quote), text].filter(Boolean).join('\n\n')

/** Sends a message. When that fails, everything goes back to where it was written. */
export async function sendMessage(message: Outgoing): Promise<void> {
  const { ensureChat, currentModel, toast } = useAppStore.getState()
  let { chatId } = message
  try {
    chatId ??= await ensureChat(currentModel())
    await deliver({ ...message, chatId })
  } catch (error) {
    toast(errorText(error), 'bad')
    giveBack({ ...message, chatId })
  }
}

async function deliver(message: Outgoing & { chatId: string }): Promise<void> {
  const { chatId, files, options, toAll } = message
  const { online, paneChats, enqueueOutbox, sendToChat, sendToAllMessages, toast } = useAppStore.getState()
  const text = wordsOf(message)
  const ids = files.map((file) => file.id)

  // What waits is kept in a file, where nothing private may stand.
  if (!online && !paneChats[chatId]?.private) {
    const { toolsOn, verify } = options
    await enqueueOutbox('chat-send', chatId, { text, attachmentIds: ids, toolsOn, verify })
    return toast('Queued. It will send when you are back online.', 'ok')
  }
  const clientId = clientIdFor(message)
  if (toAll) await sendToAllMessages(text, ids, { ...options, clientId })
  else await sendToChat(chatId, text, ids, { ...options, clientId })
  failed.delete(chatId)
}

/**
 * The ids of messages that seemed to fail, by chat. Perhaps only the reply was lost: sent again unchanged,
 * such a message keeps its id and arrives once.
 */
const failed = new Map<string, { content: string; clientId: string }>()

function clientIdFor(message: Outgoing & { chatId: string }): string {
  const content = JSON.stringify([wordsOf(message), message.files.map((file) => file.id)])
  const earlier = failed.get(message.chatId)
  const clientId = earlier?.content === content ? earlier.clientId : uid('c_')
  failed.set(message.chatId, { content, clientId })
  return clientId
}

/** Another chat may be open by now, and something new may have been typed. */
function giveBack(message: Outgoing): void {
  const { chatId, text, quote, files } = message
  const state = useAppStore.getState()
  const key = chatId ?? NO_CHAT
  const canQuote = key === (state.chatId ?? NO_CHAT) && !state.pendingQuote
  if (quote && canQuote) state.setPendingQuote(quote)
  const lost = canQuote ? text : wordsOf(message)
  state.setDraft(key, [lost, state.drafts[key]].filter(Boolean).join('\n\n'))
  state.holdAttachments(key, files)
}
