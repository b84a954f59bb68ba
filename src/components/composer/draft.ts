import { useCallback, useEffect, useRef } from 'react'
import type { ComposerState } from '../../slots/composer-state.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'

type SetDraft = ComposerState['setText']

/** Writes what is typed for a chat. In the focused composer, other places in the window can write, too. */
export function useSetDraft(chatId: string | null, isFocused: boolean): SetDraft {
  // What is written late still reaches the chat that the empty one has become meanwhile.
  const id = useRef(NO_CHAT)
  id.current = chatId ?? NO_CHAT
  const setText = useCallback<SetDraft>((text) => {
    const { drafts, setDraft } = useAppStore.getState()
    setDraft(id.current, typeof text === 'function' ? text(drafts[id.current] ?? '') : text)
  }, [])
  useAddedText(isFocused, setText)
  useReplacingText(isFocused, setText)
  return setText
}

/** The number of the last text that a composer took; the store keeps the text itself. */
let taken = 0

function useAddedText(isFocused: boolean, setText: SetDraft): void {
  const given = useAppStore((state) => state.externalDraftNonce)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text is the only reason to look
  useEffect(() => {
    if (!isFocused || given === taken) return
    taken = given
    const { externalDraft } = useAppStore.getState()
    if (externalDraft)
      setText((text) => (text.trim() ? `${text.trimEnd()}\n\n${externalDraft}` : externalDraft))
  }, [given, isFocused])
}

function useReplacingText(isFocused: boolean, setText: SetDraft): void {
  const given = useAppStore((state) => state.pendingComposerText)
  useEffect(() => {
    if (given === null || !isFocused) return
    setText(given)
    useAppStore.getState().setPendingComposerText(null)
  }, [given, isFocused, setText])
}
