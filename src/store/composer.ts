import { clipSelection } from '../../common/chats/selection.ts'
import type { Slice } from './state.ts'

/** Texts that other screens hand to the composer. */
interface ComposerSlice {
  /** A text to add to what is typed, each time the number rises. */
  externalDraft: string
  externalDraftNonce: number
  /** A text that takes the place of what is typed, once; whoever shows it clears it. */
  pendingComposerText: string | null
  /** A text that will be quoted above the message when that is sent. */
  pendingQuote: string | null

  setExternalDraft(text?: string | null): void
  setPendingComposerText(text: string | null): void
  setPendingQuote(text?: string | null): void
  clearPendingQuote(): void
}

export const composer: Slice<ComposerSlice> = (set) => ({
  externalDraft: '',
  externalDraftNonce: 0,
  pendingComposerText: null,
  pendingQuote: null,

  setExternalDraft: (text) =>
    set(({ externalDraftNonce }) => ({
      externalDraft: text ?? '',
      externalDraftNonce: externalDraftNonce + 1,
    })),
  setPendingComposerText: (text) => set({ pendingComposerText: text }),
  setPendingQuote: (text) => set({ pendingQuote: clipSelection(text ?? '') || null }),
  clearPendingQuote: () => set({ pendingQuote: null }),
})
