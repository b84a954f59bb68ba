import type { Chat } from '../../common/chats/chats.ts'
import { errorText } from '../../common/errors.ts'
import type { FileMeta } from '../../common/files.ts'
import { post } from '../api/client.ts'
import { onTheWay, saveDraft } from './drafts.ts'
import { addSummary, createChat, discardPrivate, kept, splitWithOpened, takeTurn } from './opening.ts'
import { show } from './shown-chats.ts'
import type { Slice } from './state.ts'
import { LAST_CHAT, remember } from './storage.ts'

interface NewChatsSlice {
  /** Shows an empty chat; it is made with its first message. */
  newChat(): Promise<void>
  newPrivateChat(): Promise<string>
  closePrivateChat(): Promise<void>
  /** Moves the open private chat to the history; null when the open chat is not private. */
  savePrivateChat(): Promise<Chat | null>
  newChatWithFiles(projectId: string | null, files: (File | FileMeta)[]): Promise<string>
  newChatWithText(text?: string | null, projectId?: string | null): Promise<string>
  newChatInProject(projectId: string): Promise<string>
  /** Copies a chat up to and including that message. Shows its own failures and then gives null. */
  forkChat(chatId?: string | null, msgId?: string): Promise<Chat | null>
}

export const newChats: Slice<NewChatsSlice> = (set, get) => ({
  async newChat() {
    takeTurn()
    const left = get().chat
    set((state) => show(state, { chatId: null }))
    remember(LAST_CHAT, null)
    await discardPrivate(left)
  },

  async newPrivateChat() {
    const isNewest = takeTurn()
    const left = get().chat
    const body = { model: get().currentModel(), private: true }
    const making = post<Chat>('/api/chats', body).then((chat) => {
      if (isNewest()) set((state) => show(state, { chatId: chat.id, loaded: [chat] }))
      return chat
    })
    const chat = await onTheWay(set, get, making)
    if (isNewest()) remember(LAST_CHAT, null)
    await discardPrivate(isNewest() ? left : chat)
    return chat.id
  },

  async closePrivateChat() {
    if (get().chat?.private) await get().newChat()
  },

  async savePrivateChat() {
    const { chat } = get()
    if (!chat?.private) return null
    kept.add(chat.id)
    const saving = post<Chat>(`/api/chats/${chat.id}/save`)
    saving.catch(() => kept.delete(chat.id))
    const saved = await saving
    addSummary(set, saved)
    saveDraft(saved.id, get().drafts[saved.id] ?? '')
    if (get().chatId !== saved.id) return saved
    set((state) => {
      const isSplit = state.split.chatIds.length > 1
      // An answer may have gone on since the reply was written.
      const { messages } = state.chat ?? saved
      return show(state, {
        split: isSplit ? state.split : splitWithOpened(state.split, saved.id),
        loaded: [{ ...saved, messages }],
      })
    })
    get().saveSplit()
    remember(LAST_CHAT, saved.id)
    return saved
  },

  async newChatWithFiles(projectId, files) {
    const { id } = await createChat(set, get, { projectId })
    await get().attachFilesToChat(id, files)
    return id
  },

  async newChatWithText(text, projectId) {
    const { id } = await createChat(set, get, {
      projectId,
      also: ({ externalDraftNonce }) => ({
        externalDraft: text ?? '',
        externalDraftNonce: externalDraftNonce + 1,
      }),
    })
    return id
  },

  newChatInProject: async (projectId) => (await createChat(set, get, { projectId })).id,

  async forkChat(chatId, msgId) {
    const id = chatId ?? get().chatId
    if (!id) return null
    // The branch would be private, too, and opening it would end this one.
    if (get().paneChats[id]?.private) {
      get().toast('Save this private chat to the history to branch it.', 'bad')
      return null
    }
    try {
      const making = post<Chat>(`/api/chats/${id}/fork`, { msgId })
      await get().openChat(making.then((fork) => addSummary(set, fork)))
      const fork = await making
      get().toast('Branched. Original unchanged.', 'ok')
      return fork
    } catch (error) {
      get().toast(errorText(error), 'bad')
      return null
    }
  },
})
