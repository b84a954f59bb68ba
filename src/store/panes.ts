import type { SplitView } from '../../common/settings.ts'
import { isSidePage } from '../api/launch.ts'
import { refresher } from './joined.ts'
import { discardPrivate, takeTurn } from './opening.ts'
import { isSplitShown, show } from './shown-chats.ts'
import {
  EMPTY_SPLIT,
  focusSplitPane,
  normalizeSplit,
  type Pane,
  removeSplitPane,
  sameSplit,
  swapSplitPanes,
  withSplitRatio,
} from './split.ts'
import type { Slice } from './state.ts'
import { LAST_CHAT, recall, remember, SEND_TO_ALL } from './storage.ts'

interface PanesSlice {
  /** The chats in panes; `isSplitShown` says whether both show. */
  split: SplitView
  /** With two panes, every message goes to both. */
  sendToAll: boolean

  /** Shows a chat, or the latest other one, beside the open one. Fails beside a private chat. */
  splitWith(id?: string): Promise<void>
  toggleSplit(): Promise<void>
  openInPane(id: string, pane: number): Promise<void>
  closePane(pane: Pane): void
  swapPanes(): void
  /** While the divider is dragged nothing is saved. */
  setSplitRatio(ratio: number, save?: boolean): void
  setFocusedPane(pane: Pane): void
  setSendToAll(on: boolean): void
  /** Keeps the split view for the next start, when it has changed. */
  saveSplit(): void
}

const ALONE = 'A private chat stands alone. Save it to the history to show another one beside it.'

export const panes: Slice<PanesSlice> = (set, get) => {
  /** Changes the split view; its focused chat becomes the open one. */
  function arrange(split: SplitView): void {
    takeTurn()
    const left = get().chat
    const chatId = split.chatIds[split.focused] ?? null
    set((state) => show(state, { split, chatId }))
    get().saveSplit()
    if (left?.id !== chatId) void discardPrivate(left)
  }

  return {
    split: EMPTY_SPLIT,
    sendToAll: recall(SEND_TO_ALL) === '1',

    async splitWith(id) {
      const { split, chat, chatId, chats, openInPane, openChat } = get()
      // A second chat would end the private one, which nobody expects of a split view.
      if (chat?.private) throw new Error(ALONE)
      if (split.chatIds.length > 1) return id ? openInPane(id, 1 - split.focused) : arrange(split)
      // Over a new chat, with no pane from before, it shows the first two of the list.
      const listed = chats.filter(({ archived }) => !archived)
      const first = chatId ?? split.chatIds[0] ?? (id ? undefined : listed[0]?.id)
      const second = id && id !== first ? id : listed.find((chat) => chat.id !== first)?.id
      if (!first || !second) return id ? openChat(id) : undefined
      set((state) => show(state, { split: { ...state.split, chatIds: [first], focused: 0 } }))
      await openChat(second, 'right')
    },

    async toggleSplit() {
      const { closePane, splitWith } = get()
      if (isSplitShown(get())) closePane(1)
      else await splitWith()
    },

    openInPane: (id, pane) => get().openChat(id, pane),

    closePane(pane) {
      const split = removeSplitPane(get().split, pane)
      if (!sameSplit(split, get().split)) arrange(split)
    },

    swapPanes: () => arrange(swapSplitPanes(get().split)),

    setSplitRatio(ratio, save = true) {
      set(({ split }) => ({ split: withSplitRatio(split, ratio) }))
      if (save) get().saveSplit()
    },

    setFocusedPane(pane) {
      const split = focusSplitPane(get().split, pane)
      const focused = split.chatIds[split.focused]
      if (!focused || focused === get().chatId) return
      arrange(split)
      remember(LAST_CHAT, focused)
    },

    setSendToAll(on) {
      set({ sendToAll: on })
      remember(SEND_TO_ALL, on ? '1' : '0')
    },

    // Saves follow one another: two at once may arrive in the wrong order, and the older one would stay.
    saveSplit: refresher(async () => {
      const { split, settings, saveSettings } = get()
      if (!isSidePage && !sameSplit(split, normalizeSplit(settings?.split))) await saveSettings({ split })
    }),
  }
}
