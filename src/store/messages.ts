import type { Feedback } from '../../common/chats/messages.ts'
import { isDefaultModel } from '../../common/models/default-model.ts'
import type { ModelRef, ReasoningEffort } from '../../common/models/models.ts'
import { defaultTimezone } from '../../common/schedules/zones.ts'
import { api, post } from '../api/client.ts'
import { turnOptions } from './composer-options.ts'
import { withField } from './lists.ts'
import { lacksDefaultModel } from './model-reach.ts'
import { changeChat, rereadChat } from './shown-chats.ts'
import { isLimitedWebUser } from './start.ts'
import type { Slice } from './state.ts'

interface SendOptions {
  /** The chat to send to, where it is not the open one. */
  chatId?: string | null
  model?: ModelRef | null
  /** The project of a chat that has to be made first. */
  projectId?: string | null
  toolsOn?: boolean
  reasoningEffort?: ReasoningEffort
  verify?: boolean
  /** The sender's own id: a message sent twice arrives once. */
  clientId?: string
}

/** A sent message shows when its event arrives. */
interface MessagesSlice {
  /** The chat that a message is on its way to. */
  sendingTo: string | null
  /** Sends to the open chat or to a new one; gives the chat's id. */
  send(text: string, attachmentIds?: string[], options?: SendOptions): Promise<string>
  sendToChat(
    chatId: string | null,
    text: string,
    attachmentIds?: string[],
    options?: SendOptions,
  ): Promise<string>
  /** Sends to both panes at once; fails as soon as one fails. */
  sendToAllMessages(text: string, attachmentIds?: string[], options?: SendOptions): Promise<void>
  /** Without a chat, sets the model of new ones, for good where the person may set that. */
  setModelForChat(chatId: string | null, model: ModelRef): Promise<void>
  setModel(model: ModelRef, chatId?: string | null): Promise<void>
  /** Null takes the rating back. */
  setFeedback(
    chatId: string,
    msgId: string,
    rating: Feedback['rating'] | null,
    note?: string,
  ): Promise<Feedback | null>
}

export const messages: Slice<MessagesSlice> = (set, get) => ({
  sendingTo: null,

  send: (text, attachmentIds = [], options = {}) =>
    get().sendToChat(options.chatId ?? get().chatId, text, attachmentIds, options),

  async sendToChat(chatId, text, attachmentIds = [], options = {}) {
    const { chatId: _, projectId, model, ...wishes } = options
    const { ensureChat, currentModel } = get()
    const id = chatId ?? (await ensureChat(model ?? currentModel(), projectId))
    const body = {
      ...turnOptions(get(), id),
      ...wishes,
      text,
      attachmentIds,
      timezone: defaultTimezone(),
      model: model ?? get().currentModel(id),
    }
    set({ sendingTo: id })
    try {
      await post(`/api/chats/${id}/send`, body)
    } finally {
      set(({ sendingTo }) => ({ sendingTo: sendingTo === id ? null : sendingTo }))
    }
    // Without events it would seem lost, and be sent again.
    if (get().connection !== 'open') void rereadChat(set, get, id)
    return id
  },

  async sendToAllMessages(text, attachmentIds, options) {
    const { split, sendToChat } = get()
    const chatIds = split.chatIds.length ? split.chatIds : [null]
    await Promise.all(
      chatIds.map((id) => {
        // A pane that says "Tools off" gets none.
        const toolsOn = options?.toolsOn !== false && turnOptions(get(), id).toolsOn
        return sendToChat(id, text, attachmentIds, { ...options, toolsOn })
      }),
    )
  },

  async setModelForChat(chatId, model) {
    if (!chatId) {
      set({ draftModel: model })
      if (isLimitedWebUser(get().web)) return
      await get().saveSettings({ chatModel: model })
      // Another one may have been picked meanwhile.
      return set((state) => (state.draftModel === model ? { draftModel: null } : state))
    }
    await api(`/api/chats/${chatId}`, { method: 'PATCH', body: { model } })
    changeChat(set, chatId, (chat) => ({ ...chat, model }))
    // Titles, agents and studies then have a model, too, and so has the next new chat.
    const { settings, saveSettings } = get()
    const beginsInVain = settings && isDefaultModel(settings.chatModel) && lacksDefaultModel(get())
    if (model.provider === 'local' && beginsInVain) await saveSettings({ chatModel: model })
  },

  setModel: (model, chatId) => get().setModelForChat(chatId ?? get().chatId, model),

  async setFeedback(chatId, msgId, rating, note = '') {
    const url = `/api/chats/${chatId}/messages/${msgId}/feedback`
    const { feedback } = await post<{ feedback?: Feedback | null }>(url, { rating, note })
    changeChat(set, chatId, (chat) => withField(chat, msgId, 'feedback', feedback))
    return feedback ?? null
  },
})
