import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { focusMessageBox } from './focus-message-box.ts'

/** Makes a text the draft of a chat and goes there. Nothing is sent. */
export function putDraft(chatId: string | null, text: string): void {
  useAppStore.getState().setDraft(chatId ?? NO_CHAT, text)
  focusMessageBox()
}
