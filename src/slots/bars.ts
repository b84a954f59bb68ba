/**
 * What stands around the messages of a chat pane, by place, from top to bottom. To add something, write a
 * component that takes `BarProps`, let it draw nothing while it has nothing to say, and enter it:
 *
 *     bars.facts.add(300, PlanBar)
 *
 * Select only what you draw (`useShownChat` in store/pane-hooks.ts): the chat's record is a new one with every word
 * of an answer.
 */
import type { ComponentType } from 'react'
import { slot } from './slot.ts'

export interface BarProps {
  /** Null for a chat that is made with its first message. */
  chatId: string | null
  /** Null outside split view. */
  paneIndex: number | null
}

type Bar = ComponentType<BarProps>

export const bars = {
  /** Above the title. */
  notices: slot<Bar>(),
  /** Between the title and the messages. */
  facts: slot<Bar>(),
  /** Links in the line that says how full the context is. */
  besideContext: slot<Bar>(),
  /** In place of the messages while there are none. */
  emptyChat: slot<Bar>(),
}
