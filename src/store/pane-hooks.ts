import type { Chat } from '../../common/chats/chats.ts'
import { useAppStore } from './store.ts'

/**
 * A part of a chat that is on the screen, or undefined while it is being read. Select the smallest thing that
 * you draw; a new list or record made in `select` draws without end.
 */
export const useShownChat = <Part>(chatId: string | null, select: (chat: Chat) => Part): Part | undefined =>
  useAppStore(({ paneChats }) => {
    const chat = chatId ? paneChats[chatId] : undefined
    return chat && select(chat)
  })

/** Whether the pane belongs to the keyboard and to the rest of the window; outside of split view it always does. */
export const useIsFocusedPane = (paneIndex: number | null): boolean =>
  useAppStore(({ split }) => paneIndex === null || split.focused === paneIndex)

export const useIsBusy = (chatId: string | null): boolean =>
  useAppStore((state) => !!chatId && !!state.busy[chatId])
