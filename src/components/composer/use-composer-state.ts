import { useEffect, useRef, useState } from 'react'
import type { FileMeta } from '../../../common/files.ts'
import { useAppStore } from '../../store/store.ts'
import { isSettled, isUploaded, useAttachments } from './attachments.ts'
import type { ComposerProps } from './Composer.tsx'
import type { SetDraft } from './draft.ts'
import { sendMessage } from './send.ts'
import { type AnswerOptions, type ComposerState, useFollowing } from './state.ts'

export function useComposerState(props: ComposerProps): ComposerState {
  const { draft: text, setDraft: setText, paneIndex, sendToAll = false, onToggleSendToAll } = props
  const openChatId = useAppStore((state) => state.chatId)
  const chatId = props.chatId || openChatId
  const pane = paneIndex ?? null
  const isFocused = useAppStore((state) => pane === null || pane === state.split.focused)
  const isAnswering = useAppStore((state) => !!chatId && !!state.busy[chatId])
  const quote = useAppStore((state) => (isFocused ? state.pendingQuote : null))

  const box = useRef<HTMLTextAreaElement>(null)
  const [toolsOn, setToolsOn] = useFollowing(useAppStore((state) => state.settings?.toolsEnabled ?? true))
  const [wishes, setWishes] = useState<AnswerOptions>({})
  const { clearAttachments, ...files } = useAttachments(chatId, isFocused)
  useOutsideText(isFocused, setText)

  const uploaded = files.attachments.filter(isUploaded)
  const canSend = !!(text.trim() || quote || uploaded.length) && files.attachments.every(isSettled)

  function send(): void {
    if (!canSend) return
    box.current?.focus()
    setText('')
    clearAttachments()
    if (quote) useAppStore.getState().clearPendingQuote()
    void sendMessage({
      chatId,
      text: text.trim(),
      quote,
      files: uploaded as unknown as FileMeta[],
      options: { ...wishes, toolsOn },
      toAll: sendToAll && pane !== null,
    })
  }

  return {
    ...files,
    chatId,
    pane,
    isFocused,
    isAnswering,
    text,
    setText,
    box,
    options: { ...wishes, toolsOn },
    setOptions({ toolsOn: tools, ...others }) {
      if (tools !== undefined) setToolsOn(tools)
      setWishes({ ...wishes, ...others })
    },
    canSend,
    send,
    sendToAll,
    onToggleSendToAll,
  }
}

/** The number of the last text that a composer took; the store keeps the text itself. */
let taken = 0

/** Adds what other places in the window hand over, once. */
function useOutsideText(isFocused: boolean, setText: SetDraft): void {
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
