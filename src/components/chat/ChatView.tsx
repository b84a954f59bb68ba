import { useCallback, useEffect } from 'react'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'
import { Composer, type ComposerProps } from '../composer/Composer.tsx'
import type { SetDraft } from '../composer/draft.ts'
import { ChatHeader } from './ChatHeader.tsx'
import { MessageList } from './MessageList.tsx'
import { type PaneControls, PaneHeader } from './PaneHeader.tsx'
import { type BarProps, bars } from './registry/bars.ts'
import { Entries } from './registry/Entries.tsx'
import { useShownChat } from './shown.ts'

export interface ChatViewProps extends PaneControls, Pick<ComposerProps, 'sendToAll' | 'onToggleSendToAll'> {
  /** Of a pane in split view; otherwise the open chat shows. */
  chatId?: string
  paneIndex?: number
  /** The focus came into the pane. */
  onFocus?(): void
}

/** One chat, from its title down to the message box. */
export function ChatView(props: ChatViewProps) {
  const { chatId: ownId, paneIndex = null, onFocus, sendToAll, onToggleSendToAll, ...controls } = props
  const openId = useAppStore((state) => state.chatId)
  const chatId = ownId ?? openId
  useMissingChat(chatId)
  const place = { chatId, paneIndex }
  return (
    <div className="chat" onFocusCapture={onFocus}>
      <Entries of={bars.notices} {...place} />
      {paneIndex === null ? (
        <ChatHeader chatId={chatId} />
      ) : (
        <PaneHeader chatId={chatId} pane={paneIndex} {...controls} />
      )}
      <Entries of={bars.facts} {...place} />
      <MessageList key={chatId ?? NO_CHAT} {...place} />
      <Entries of={bars.foot} {...place} />
      <MessageBox {...place} sendToAll={sendToAll} onToggleSendToAll={onToggleSendToAll} />
    </div>
  )
}

/** A pane's chat that could not be read when it came on the screen. */
function useMissingChat(chatId: string | null): void {
  const isMissing = useShownChat(chatId, () => true) === undefined
  const isConnected = useAppStore((state) => state.connection === 'open')
  useEffect(() => {
    if (chatId && isMissing && isConnected)
      useAppStore
        .getState()
        .loadPaneChat(chatId)
        .catch(() => {})
  }, [chatId, isMissing, isConnected])
}

/** Draws itself again with every key, and nothing else. */
function MessageBox({
  chatId,
  paneIndex,
  ...toAll
}: BarProps & Pick<ComposerProps, 'sendToAll' | 'onToggleSendToAll'>) {
  const id = chatId ?? NO_CHAT
  const draft = useAppStore((state) => state.drafts[id] ?? '')
  const setDraft = useCallback<SetDraft>(
    (text) => {
      const { drafts, setDraft } = useAppStore.getState()
      setDraft(id, typeof text === 'function' ? text(drafts[id] ?? '') : text)
    },
    [id],
  )

  const isFocused = useAppStore(({ split }) => paneIndex === null || split.focused === paneIndex)
  const handedOver = useAppStore((state) => state.pendingComposerText)
  useEffect(() => {
    if (handedOver === null || !isFocused) return
    setDraft(handedOver)
    useAppStore.getState().setPendingComposerText(null)
  }, [handedOver, isFocused, setDraft])

  return <Composer draft={draft} setDraft={setDraft} chatId={chatId} paneIndex={paneIndex} {...toAll} />
}
