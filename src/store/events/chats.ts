import { upperFirst } from '../../../common/text.ts'
import { giveBackWords, offerEarlierAnswer } from '../earlier-answer.ts'
import { withMeta, withSummaries } from '../lists.ts'
import { changeChat, dropChats, isChatShown, rereadChat } from '../shown-chats.ts'
import { onEvents } from '../state.ts'
import { whenSeen } from '../when-seen.ts'

/** The chat list, and what happens to a chat as a whole. */
onEvents({
  'chat.busy': ({ chatId, busy }, set) => set((state) => ({ busy: { ...state.busy, [chatId]: busy } })),

  'chat.meta'(meta, set) {
    if (!meta) return
    set(({ chats }) => ({ chats: withSummaries(chats, [meta]) }))
    changeChat(set, meta.id, (chat) => withMeta(chat, meta))
  },

  'chat.deleted': ({ chatId }, set, get) => dropChats(set, get, [chatId]),

  'chats.bulk'({ metas, deleted }, set, get) {
    dropChats(set, get, deleted)
    set(({ chats }) => ({ chats: withSummaries(chats, metas) }))
    for (const meta of metas) changeChat(set, meta.id, (chat) => withMeta(chat, meta))
  },

  'chat.reload': ({ chatId }, set, get) => void rereadChat(set, get, chatId),

  'chat.restored'({ chatId, error }, set, get) {
    void rereadChat(set, get, chatId)
    const { chats, toast } = get()
    const words = giveBackWords(chatId, get)
    const isShown = isChatShown(get(), chatId)
    const title = chats.find(({ id }) => id === chatId)?.title
    const place = isShown || !title ? '' : ` in "${title}"`
    const told = `What was there before is back${place}.${words ? ' Your new words are in the message box.' : ''}`
    // No card stands for the failure, so this must be seen.
    if (error)
      void whenSeen((time) => toast(`No new answer came. ${told} ${upperFirst(error)}`, 'bad', { time }))
    else toast(`Stopped. ${told}`)
  },

  'chat.replaced'({ chatId, status }, _, get) {
    if (!isChatShown(get(), chatId)) return
    const tell = (time?: number) => offerEarlierAnswer(chatId, get, time)
    // Whoever has left the window to the model must not lose an answer to half a one.
    if (status === 'error') void whenSeen(tell)
    else tell()
  },

  'chat.compacted': (payload, set) =>
    set(({ contextByChat }) => ({ contextByChat: { ...contextByChat, [payload.chatId]: payload } })),
})
