/**
 * What stands around the messages of a chat pane, by place, from top to bottom. To add something, write a
 * component that takes `BarProps`, let it draw nothing while it has nothing to say, and enter it here.
 *
 * Select only what you draw (`useShownChat` in ../shown.ts): the chat's record is a new one with every word
 * of an answer.
 */
import type { ComponentType } from 'react'
import { ConnectionBar } from '../ConnectionBar.tsx'
import { ContextUsageBar } from '../ContextUsageBar.tsx'
import { EmptyChat } from '../EmptyChat.tsx'
import { PinnedMessages } from '../PinnedMessages.tsx'
import { PrivateBar } from '../PrivateBar.tsx'

export interface BarProps {
  /** Null for a chat that is made with its first message. */
  chatId: string | null
  /** In split view. */
  paneIndex: number | null
}

type Bars = ComponentType<BarProps>[]

export const bars = {
  /** Above the title. */
  notices: [PrivateBar, ConnectionBar] as Bars,
  /** Between the title and the messages. */
  facts: [ContextUsageBar] as Bars,
  /** In front of the first message; scrolls with the messages. */
  beforeMessages: [PinnedMessages] as Bars,
  /** In place of the messages while there are none. */
  emptyChat: [EmptyChat] as Bars,
  /** Between the messages and the message box. */
  foot: [] as Bars,
}
