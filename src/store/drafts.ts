import { keptByChat } from './kept-by-chat.ts'
import type { AppState, Slice } from './state.ts'
import { DRAFTS } from './storage.ts'

declare module './state.ts' {
  interface AppState extends DraftsSlice {}
}

interface DraftsSlice {
  /** What is typed in the single chat view: the open chat's draft. */
  draft: string
  /** Texts not yet sent, by chat id. They survive a restart, but for those of private chats. */
  drafts: Record<string, string>
  /** Sets the open chat's draft; with two arguments, that of a pane's chat. */
  setDraft(text: string): void
  setDraft(chatId: string | null, text: string): void
}

/** The key of what is typed while no chat is open. */
export const NO_CHAT = 'new'

const kept = keptByChat(
  DRAFTS,
  (text) => (text && typeof text === 'string' ? text : undefined),
  (drafts) => ({ draft: drafts[NO_CHAT] ?? '', drafts }),
)

export const saveDraft = (id: string, text: string) => kept.save(id, text || undefined)

/** What waits in a private chat is kept nowhere, and of one that has ended nothing is known any more. */
export const keepsDraft = ({ paneChats, chats }: AppState, id: string): boolean =>
  id === NO_CHAT || (paneChats[id] ? !paneChats[id].private : chats.some((chat) => chat.id === id))

export const draftOf = ({ drafts }: DraftsSlice, chatId: string | null): string =>
  drafts[chatId ?? NO_CHAT] ?? ''

export const drafts: Slice<DraftsSlice> = (set, get) => ({
  draft: kept.load()[NO_CHAT] ?? '',
  drafts: kept.load(),

  setDraft(...given: [string] | [string | null, string]) {
    const { chatId } = get()
    const [id, text] = given.length === 1 ? [chatId ?? NO_CHAT, given[0]] : given
    if (!id) return
    set(({ drafts }) => ({
      drafts: withDraft(drafts, id, text),
      ...(id === (chatId ?? NO_CHAT) && { draft: text }),
    }))
    if (keepsDraft(get(), id)) saveDraft(id, text)
  },
})

/** An emptied draft leaves no entry. */
function withDraft(drafts: Record<string, string>, id: string, text: string): Record<string, string> {
  if (text) return { ...drafts, [id]: text }
  const { [id]: _, ...others } = drafts
  return others
}
