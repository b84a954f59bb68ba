import type { FileMeta } from '../../common/files.ts'
import { errorText } from '../../common/text.ts'
import { uploadToServer } from '../api/client.ts'
import type { Slice } from './state.ts'

declare module './state.ts' {
  interface AppState extends ComposerSlice {}
}

/** A file that another screen hands to the next composer. */
export interface PendingFile {
  fileId: string
  name: string
  mime: string
  size: number
  kind: string
}

interface PendingAttachments {
  /** For the next composer that shows. */
  shared: PendingFile[]
  /** For the composer of one chat. */
  byChat: Record<string, FileMeta[]>
}

/** Texts and files that other screens hand to the composer. */
interface ComposerSlice {
  pendingAttachments: PendingAttachments
  /** Files that Find Files chose. */
  stagedAttachments: FileMeta[]
  /** A text to add to what is typed, each time the number rises. */
  externalDraft: string
  externalDraftNonce: number
  /** A text that takes the place of what is typed, once; whoever shows it clears it. */
  pendingComposerText: string | null
  /** Quoted above the message when it is sent. */
  pendingQuote: string | null

  /** Uploads one file after the other. A failed one is told in a toast and left out; an upload's record is taken as it is. */
  _uploadFiles(files: (File | FileMeta)[], options?: { private?: boolean }): Promise<FileMeta[]>
  /** Uploads the files, hands them to that chat's composer and opens the chat. */
  attachFilesToChat(chatId: string | null, files: (File | FileMeta)[]): Promise<void>
  /** Hands stored files to that chat's composer; `NO_CHAT` is the one of a new chat. */
  holdAttachments(chatId: string, files: FileMeta[]): void
  setPendingAttachments(files?: PendingFile[] | null): void
  consumePendingAttachments(chatId: string): void
  stageAttachments(files: FileMeta[]): void
  consumeStaged(): void
  setExternalDraft(text?: string | null): void
  setPendingComposerText(text: string | null): void
  setPendingQuote(text?: string | null): void
  clearPendingQuote(): void
}

const MAX_QUOTE = 4000

export const composer: Slice<ComposerSlice> = (set, get) => ({
  pendingAttachments: { shared: [], byChat: {} },
  stagedAttachments: [],
  externalDraft: '',
  externalDraftNonce: 0,
  pendingComposerText: null,
  pendingQuote: null,

  async _uploadFiles(files, options) {
    const records: FileMeta[] = []
    for (const file of files) {
      try {
        records.push('id' in file ? file : await uploadToServer(file, undefined, options))
      } catch (error) {
        get().toast(errorText(error), 'bad')
      }
    }
    return records
  },

  async attachFilesToChat(chatId, files) {
    if (!chatId || !files.length) return
    const records = await get()._uploadFiles(files, { private: get().paneChats[chatId]?.private })
    if (!records.length) return
    get().holdAttachments(chatId, records)
    await get().openChat(chatId)
  },

  holdAttachments: (chatId, files) =>
    set(({ pendingAttachments: { shared, byChat } }) => ({
      pendingAttachments: {
        shared,
        byChat: { ...byChat, [chatId]: [...(byChat[chatId] ?? []), ...files] },
      },
    })),

  setPendingAttachments: (files) => set({ pendingAttachments: { shared: files ?? [], byChat: {} } }),
  consumePendingAttachments: (chatId) =>
    set(({ pendingAttachments }) => ({
      pendingAttachments: withoutChatAttachments(pendingAttachments, chatId),
    })),
  stageAttachments: (files) =>
    set(({ stagedAttachments }) => ({ stagedAttachments: [...stagedAttachments, ...files] })),
  consumeStaged: () => set({ stagedAttachments: [] }),
  setExternalDraft: (text) =>
    set(({ externalDraftNonce }) => ({
      externalDraft: text ?? '',
      externalDraftNonce: externalDraftNonce + 1,
    })),
  setPendingComposerText: (text) => set({ pendingComposerText: text }),
  setPendingQuote: (text) => set({ pendingQuote: text?.slice(0, MAX_QUOTE) || null }),
  clearPendingQuote: () => set({ pendingQuote: null }),
})

function withoutChatAttachments({ shared, byChat }: PendingAttachments, chatId: string): PendingAttachments {
  const { [chatId]: _, ...others } = byChat
  return { shared, byChat: others }
}
