import { isCard } from '../../../common/chats/cards.ts'
import type { Chat } from '../../../common/chats/chats.ts'
import { messageText } from '../../../common/chats/message-text.ts'
import type { AssistantMessage, ChatMessage, MessagePart, ToolPart } from '../../../common/chats/messages.ts'
import { isQueued } from '../../../common/chats/messages.ts'
import type { RecoveryCard } from '../../../common/recovery.ts'
import { isBackgroundNote } from '../../../common/tray.ts'
import { isSidePage } from '../../api/launch.ts'
import { announceEnd } from '../announcer.ts'
import { continued, patchMessage, patchPart, withField, withMeta, withSummaries } from '../lists.ts'
import { notify } from '../notices.ts'
import { changeChat, isChatShown, rereadChat, wasMidway } from '../shown-chats.ts'
import { speakOnce } from '../speech.ts'
import { type AppState, onEvents } from '../state.ts'
import { changesOf } from '../undos.ts'

/** What happens inside a chat. Only shown chats have messages here. */
onEvents({
  'chat.message'({ chatId, message, meta }, set, get) {
    if (isBackgroundNote(message)) {
      const body = messageText(message) || 'A swarm finished'
      const hasFailed = message.role === 'assistant' && message.failed
      const title = `Background work ${hasFailed ? 'failed' : 'finished'}`
      const kind = hasFailed ? 'error' : 'finished'
      notify(get(), { tag: message.id, kind, title, body, target: { chatId } })
    }
    if (meta) set(({ chats }) => ({ chats: withSummaries(chats, [meta]) }))
    changeChat(set, chatId, (chat) => placeMessage(meta ? withMeta(chat, meta) : chat, message))
    if (message.role === 'assistant' && message.status === 'done' && !isCard(message))
      announceReply(get(), chatId, message.status, message)
  },

  'msg.part': ({ chatId, msgId, index, part }, set) =>
    changeChat(set, chatId, (chat) => changePart(chat, msgId, index, () => part)),

  'msg.delta'({ chatId, msgId, index, text, at }, set, get) {
    const missed = () => void rereadChat(set, get, chatId)
    changeChat(set, chatId, (chat) =>
      changePart(chat, msgId, index, (part) => continued(part, text, at, missed)),
    )
  },

  'msg.update': ({ chatId, msgId, index, patch }, set) =>
    changeChat(set, chatId, (chat) =>
      changePart(chat, msgId, index, (part) => ({ ...part, ...patch }) as MessagePart),
    ),

  'msg.retry': ({ chatId, msgId, retry }, set) =>
    changeChat(set, chatId, (chat) => withField(chat, msgId, 'retry', retry)),

  'msg.done'({ chatId, msgId, ...end }, set, get) {
    const news = { tag: msgId, target: { chatId } }
    if (end.status === 'done') {
      const body = 'Your chat answer is ready.'
      notify(get(), { ...news, kind: 'finished', title: 'Chat answer finished', body })
    }
    if (end.status === 'error') {
      const body = end.error || 'Something went wrong'
      notify(get(), { ...news, kind: 'error', title: 'Chat answer failed', body })
    }
    changeChat(set, chatId, (chat) =>
      patchMessage(chat, msgId, (message) => ({ ...message, ...end }) as AssistantMessage),
    )
    if (wasMidway(msgId)) void rereadChat(set, get, chatId)
    if (!isChatShown(get(), chatId)) return
    // Hidden, Quick Ask's window still follows its chat; nobody could stop what it read aloud.
    if (isSidePage && !get().quickAsk.info?.state.open) return
    const message = get().paneChats[chatId]?.messages.find(({ id }) => id === msgId)
    announceReply(get(), chatId, end.status, message)
    if (end.status !== 'done') return
    // A voice conversation reads the reply that it waits for by itself.
    if (chatId === get().chatId && get().settings?.speakReplies && get().voice.state !== 'thinking') {
      void speakOnce(msgId, messageText(message))
    }
  },

  'recovery.explained'({ chatId, msgId, partId, recovery }, set) {
    if (!chatId || !msgId) return
    changeChat(set, chatId, (chat) =>
      patchMessage(chat, msgId, (message) =>
        message.role === 'assistant' ? withCard(message, partId ?? undefined, recovery) : message,
      ),
    )
  },

  'chat.feedback': ({ chatId, msgId, feedback }, set) =>
    changeChat(set, chatId, (chat) => withField(chat, msgId, 'feedback', feedback)),

  'chat.structured': ({ chatId, msgId, partIndex, blockId, state }, set) =>
    changeChat(set, chatId, (chat) =>
      patchMessage(chat, msgId, (message) => {
        const part = message.role === 'assistant' && message.parts[partIndex]
        if (!part) return message
        return patchPart(message, partIndex, (part) => {
          const structuredState = 'structuredState' in part ? part.structuredState : {}
          return { ...part, structuredState: { ...structuredState, [blockId]: state } } as MessagePart
        })
      }),
    ),

  'bookmark.updated'({ chatId, msgId, bookmark }, set, get) {
    changeChat(set, chatId, (chat) => withField(chat, msgId, 'bookmark', bookmark))
    void get().refreshBookmarks()
  },
})

const changePart = (chat: Chat, msgId: string, index: number, change: (part: MessagePart) => MessagePart) =>
  patchMessage(chat, msgId, (message) =>
    message.role === 'assistant' ? patchPart(message, index, change) : message,
  )

/** The card belongs to one step, or to the whole answer. */
function withCard(message: AssistantMessage, partId: string | undefined, recovery: RecoveryCard) {
  const index = message.parts.findIndex((part) => part.type === 'tool' && part.id === partId)
  if (index < 0) return { ...message, recovery }
  return patchPart(message, index, (part) => {
    const step = part as ToolPart
    return { ...step, meta: { ...step.meta, recovery } }
  })
}

/** A known message stays in its place, but for one that waited: it is sent now, after what came before. */
function placeMessage(chat: Chat, message: ChatMessage): Chat {
  const { messages } = chat
  const at = messages.findLastIndex(({ id }) => id === message.id)
  if (at < 0) return { ...chat, messages: [...messages, message] }
  const isSent = isQueued(messages[at]) && !isQueued(message)
  return {
    ...chat,
    messages: isSent ? [...messages.toSpliced(at, 1), message] : messages.with(at, message),
  }
}

function announceReply(state: AppState, chatId: string, status: string, message?: ChatMessage): void {
  const { title } = state.paneChats[chatId] ?? state.chats.find(({ id }) => id === chatId) ?? {}
  const changes = message?.role === 'assistant' ? changesOf(message, state.undos) : []
  const open = changes.filter(({ isOpen }) => isOpen).map(({ changed }) => changed)
  const told = open.length > 1 ? `${open.length} changes` : open[0]
  const undo = told ? `. Can be undone: ${told}` : ''
  announceEnd('Reply', status, ` in ${title || 'chat'}${undo}`)
}
