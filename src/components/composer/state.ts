import { createContext, type RefObject, useContext, useState } from 'react'
import type { SendOptions } from '../../store/messages.ts'
import type { Attachments } from './attachments.ts'
import type { SetDraft } from './draft.ts'

/** How the next message wants to be answered. */
export type AnswerOptions = Pick<SendOptions, 'toolsOn' | 'reasoningEffort' | 'verify'>

/** One message box with everything around it, as its controls see it. */
export interface ComposerState extends Attachments {
  /** The chat that it writes to; null while that one does not exist yet. */
  chatId: string | null
  /** In split view. */
  paneIndex: number | null
  /** It is the one that belongs to the keyboard and to the rest of the window. */
  isFocused: boolean
  isAnswering: boolean
  text: string
  setText: SetDraft
  /** The text area. */
  box: RefObject<HTMLTextAreaElement | null>
  options: AnswerOptions
  setOptions(change: AnswerOptions): void
  canSend: boolean
  send(): void
}

export const ComposerContext = createContext<ComposerState | null>(null)

/** For everything that stands in a composer. */
export const useComposer = (): ComposerState => useContext(ComposerContext)!

/** A choice that lasts until the saved one, with which it began, changes. */
export function useOwnChoice<T>(saved: T): [value: T, choose: (value: T) => void] {
  const [chosen, setChosen] = useState({ saved, value: saved })
  const value = chosen.saved === saved ? chosen.value : saved
  return [value, (value) => setChosen({ saved, value })]
}
