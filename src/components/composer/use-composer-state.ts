import { useRef, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import type { BarProps } from '../chat/registry/bars.ts'
import { useIsBusy, useIsFocusedPane } from '../chat/shown.ts'
import { isSettled, isUploaded, useAttachments } from './attachments.ts'
import { useDraft } from './draft.ts'
import { sendMessage } from './send.ts'
import { type AnswerOptions, type ComposerState, useOwnChoice } from './state.ts'

export function useComposerState({ chatId, paneIndex }: BarProps): ComposerState {
  const isFocused = useIsFocusedPane(paneIndex)
  const isAnswering = useIsBusy(chatId)
  const quote = useAppStore((state) => (isFocused ? state.pendingQuote : null))

  const box = useRef<HTMLTextAreaElement>(null)
  const [text, setText] = useDraft(chatId, isFocused)
  const { clearAttachments, ...files } = useAttachments(chatId, isFocused)
  const [toolsOn, setToolsOn] = useOwnChoice(useAppStore((state) => state.settings?.toolsEnabled ?? true))
  const [wishes, setWishes] = useState<AnswerOptions>({})
  const options = { ...wishes, toolsOn }

  const uploaded = files.attachments.filter(isUploaded)
  const canSend = !!(text.trim() || quote || uploaded.length) && files.attachments.every(isSettled)

  function send(): void {
    if (!canSend) return
    const { sendToAll, clearPendingQuote } = useAppStore.getState()
    box.current?.focus()
    setText('')
    clearAttachments()
    if (quote) clearPendingQuote()
    void sendMessage({
      chatId,
      text: text.trim(),
      quote,
      files: uploaded,
      options,
      toAll: sendToAll && paneIndex !== null,
    })
  }

  return {
    ...files,
    chatId,
    paneIndex,
    isFocused,
    isAnswering,
    text,
    setText,
    box,
    options,
    setOptions({ toolsOn: tools, ...others }) {
      if (tools !== undefined) setToolsOn(tools)
      setWishes({ ...wishes, ...others })
    },
    canSend,
    send,
  }
}
