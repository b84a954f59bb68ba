import { useCallback, useEffect } from 'react'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'

/** Replaces what is typed, by another text or by what a function makes of the newest one. */
export type SetDraft = (text: string | ((text: string) => string)) => void

/** What is typed for a chat. In the focused composer, other places in the window can write, too. */
export function useDraft(chatId: string | null, isFocused: boolean): [text: string, setText: SetDraft] {
  const id = chatId ?? NO_CHAT
  const text = useAppStore((state) => state.drafts[id] ?? '')
  const setText = useCallback<SetDraft>(
    (text) => {
      const { drafts, setDraft } = useAppStore.getState()
      setDraft(id, typeof text === 'function' ? text(drafts[id] ?? '') : text)
    },
    [id],
  )
  useAddedText(isFocused, setText)
  useReplacingText(isFocused, setText)
  return [text, setText]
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
