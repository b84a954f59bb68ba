import { type DragEvent, useState } from 'react'
import { useAppStore } from '../../store/store.ts'
import { AttachmentChip } from '../chat/AttachmentChip.tsx'
import type { BarProps } from '../chat/registry/bars.ts'
import { useShownChat } from '../chat/shown.ts'
import { Hint } from './Hint.tsx'
import { PendingQuote } from './PendingQuote.tsx'
import { ComposerContext } from './state.ts'
import { TextBox } from './TextBox.tsx'
import { Toolbar } from './Toolbar.tsx'
import { useComposerState } from './use-composer-state.ts'

/**
 * The message box at the foot of every chat pane. Give it no `key`: it starts afresh with every other chat by
 * itself, but stays on as the composer of the chat that its first message creates.
 */
export function Composer({ chatId, paneIndex }: BarProps) {
  const startedChatId = useAppStore((state) => state.startedChatId)
  const [shown, setShown] = useState({ chatId, key: 0 })
  if (chatId !== shown.chatId) {
    const isSame = !shown.chatId && chatId === startedChatId
    setShown({ chatId, key: isSame ? shown.key : shown.key + 1 })
  }
  return <ChatComposer key={shown.key} chatId={chatId} paneIndex={paneIndex} />
}

function ChatComposer(place: BarProps) {
  const composer = useComposerState(place)
  const isPrivate = useShownChat(place.chatId, (chat) => chat.private)
  const [isDraggedOver, setDraggedOver] = useState(false)
  const { attachments, removeAttachment, uploadFiles } = composer

  function drop(event: DragEvent): void {
    setDraggedOver(false)
    const files = [...event.dataTransfer.files]
    if (!files.length) return
    event.preventDefault()
    void uploadFiles(files)
  }

  return (
    <ComposerContext value={composer}>
      <div className="foot">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: files can be chosen and pasted, too */}
        <div
          className={`composer ${isPrivate ? 'private' : ''} ${isDraggedOver ? 'dragged-over' : ''}`}
          data-drop-target="composer"
          onDragOver={(event) => {
            event.preventDefault()
            setDraggedOver(true)
          }}
          onDragLeave={(event) =>
            event.currentTarget.contains(event.relatedTarget as Node | null) || setDraggedOver(false)
          }
          onDrop={drop}
        >
          {attachments.length > 0 && (
            <div className="pending-files">
              {attachments.map((file) => (
                <AttachmentChip
                  key={file.tmpId}
                  attachment={file}
                  onRemove={() => removeAttachment(file.tmpId)}
                />
              ))}
            </div>
          )}
          <PendingQuote />
          <TextBox isDraggedOver={isDraggedOver} />
          <Toolbar />
        </div>
        <Hint />
      </div>
    </ComposerContext>
  )
}
