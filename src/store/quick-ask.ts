import { errorText, StatusError } from '../../common/errors.ts'
import type { QuickAskInfo, QuickAskState } from '../../common/quick-ask.ts'
import { defaultTimezone } from '../../common/schedules/zones.ts'
import { api, post } from '../api/client.ts'
import { isSidePage } from '../api/launch.ts'
import { rereadChat, show } from './shown-chats.ts'
import { onEvents, type Slice } from './state.ts'

/** What Quick Ask holds, also while it is closed. */
interface QuickAskCard {
  /** The card shows over the page. In Quick Ask's own window it always does. */
  open: boolean
  question: string
  info: QuickAskInfo | null
  attachment: { id: string; name: string } | null
  sending: boolean
  /** Why the last question did not go out. */
  error: string
  offline: boolean
}

interface QuickAskSlice {
  quickAsk: QuickAskCard
  /** The chat that the next quick question goes to; null for a new one. Its messages are in `paneChats`. */
  quickChatId: string | null
  setQuickAsk(patch: Partial<QuickAskCard>): void
  /** Called at every opening: an untouched card gets the question and the chat of the last time. Never fails. */
  loadQuickAsk(): Promise<void>
  typeQuickQuestion(question: string): void
  pickQuickChat(id: string | null): void
  /** A failure shows in the card. */
  askQuickQuestion(): Promise<void>
}

const SAVE_AFTER = 600

/** What an event has said since the last load began: it is newer than the reply. */
let news: QuickAskState | undefined

onEvents({
  'quickask.state'(state, _set, get) {
    news = state
    const { info } = get().quickAsk
    if (info) get().setQuickAsk({ info: { ...info, state } })
  },
})

export const quickAsk: Slice<QuickAskSlice> = (set, get) => {
  let saveTimer: ReturnType<typeof setTimeout> | undefined
  let hasTyped = false
  let hasPicked = false

  const setQuickAsk = (patch: Partial<QuickAskCard>) =>
    set(({ quickAsk }) => ({ quickAsk: { ...quickAsk, ...patch } }))

  /** In Quick Ask's own window its chat is also the open one, which is kept nowhere. */
  function follow(quickChatId: string | null): void {
    set((state) => ({
      quickChatId,
      ...show({ ...state, quickChatId }, isSidePage ? { chatId: quickChatId } : {}),
    }))
    if (quickChatId && !get().paneChats[quickChatId]) void rereadChat(set, get, quickChatId)
  }

  function takeLastTime({ settings: { lastDraft, lastChatId }, recentChats }: QuickAskInfo): void {
    if (!hasTyped) setQuickAsk({ question: lastDraft })
    if (!hasPicked && recentChats.some(({ id }) => id === lastChatId)) follow(lastChatId)
  }

  return {
    quickAsk: {
      open: false,
      question: '',
      info: null,
      attachment: null,
      sending: false,
      error: '',
      offline: false,
    },
    quickChatId: null,
    setQuickAsk,

    async loadQuickAsk() {
      news = undefined
      // This window waited hidden, and names the model that answers now.
      void get().refreshStatus()
      const info = await api<QuickAskInfo>('/api/quickask').catch(() => null)
      if (!info) return setQuickAsk({ offline: true })
      takeLastTime(info)
      setQuickAsk({ info: { ...info, state: news ?? info.state }, offline: false })
    },

    typeQuickQuestion(question) {
      hasTyped = true
      setQuickAsk({ question })
      clearTimeout(saveTimer)
      const save = () => post('/api/quickask/settings', { lastDraft: question })
      saveTimer = setTimeout(() => save().catch(() => {}), SAVE_AFTER)
    },

    pickQuickChat(id) {
      hasPicked = true
      follow(id)
      const { chat, openChat } = get()
      // A private chat would end behind the card, unseen.
      if (id && !isSidePage && !chat?.private) openChat(id).catch(() => {})
    },

    async askQuickQuestion() {
      const { quickAsk, quickChatId, pickQuickChat, typeQuickQuestion, loadQuickAsk } = get()
      const { question, attachment, sending } = quickAsk
      if (!question.trim() || sending) return
      setQuickAsk({ sending: true, error: '' })
      try {
        const body = {
          text: question.trim(),
          screenshotId: attachment?.id ?? null,
          chatId: quickChatId,
          timezone: defaultTimezone(),
        }
        const { chatId } = await post<{ chatId: string }>('/api/quickask/ask', body)
        pickQuickChat(chatId)
        // The next question may be under way already.
        const now = get().quickAsk
        const rest = now.question.startsWith(question) ? now.question.slice(question.length) : now.question
        typeQuickQuestion(rest.trimStart())
        setQuickAsk({ offline: false, ...(now.attachment === attachment && { attachment: null }) })
        void loadQuickAsk()
      } catch (error) {
        setQuickAsk(error instanceof StatusError ? { error: errorText(error) } : { offline: true })
      }
      setQuickAsk({ sending: false })
    },
  }
}
