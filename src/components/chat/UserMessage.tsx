import { Pencil } from 'lucide-react'
import { memo, useState } from 'react'
import { api } from '../../api/client.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { telling } from '../widgets/telling.ts'
import { AttachmentChip } from './AttachmentChip.tsx'
import { BranchButton } from './BranchButton.tsx'
import { CopyButton } from './CopyButton.tsx'
import { HighlightedText } from './HighlightedText.tsx'
import { MessageEditor } from './MessageEditor.tsx'
import { Entries } from './registry/Entries.tsx'
import { type QuestionProps, questionActions } from './registry/messages.ts'
import { SavedButtons } from './SavedButtons.tsx'
import { useIsBusy } from './shown.ts'

/** What the person wrote. */
export const UserMessage = memo(function UserMessage({ message, chatId }: QuestionProps) {
  const { id, text, attachments, queued, bookmark } = message
  const [isEditing, setEditing] = useState(false)
  return (
    <div className="question">
      {attachments?.length > 0 && (
        <div className="attachments">
          {attachments.map((attachment) => (
            <AttachmentChip key={attachment.id} attachment={attachment} />
          ))}
        </div>
      )}
      {isEditing ? (
        <MessageEditor message={message} chatId={chatId} onClose={() => setEditing(false)} />
      ) : (
        text && (
          <p className="bubble" dir="auto" data-queued={queued || undefined}>
            <HighlightedText text={text} highlights={bookmark?.highlights} />
          </p>
        )
      )}
      {queued && <Waiting chatId={chatId} msgId={id} />}
      {!isEditing && (
        <div className="message-actions">
          <CopyButton label="Copy message" text={text} />
          <SavedButtons message={message} chatId={chatId} />
          <BranchButton chatId={chatId} msgId={id} />
          <EditButton chatId={chatId} onClick={() => setEditing(true)} />
          <Entries of={questionActions} message={message} chatId={chatId} />
        </div>
      )}
    </div>
  )
})

function EditButton({ chatId, onClick }: { chatId: string; onClick(): void }) {
  return useIsBusy(chatId) ? null : <IconButton icon={Pencil} label="Edit message" onClick={onClick} />
}

function Waiting({ chatId, msgId }: { chatId: string; msgId: string }) {
  const takeBack = () => telling(api(`/api/chats/${chatId}/unqueue`, { method: 'POST', body: { msgId } }))
  return (
    <p className="waiting">
      Waiting; sends when the current answer finishes
      <button type="button" className="link" aria-label="Remove waiting message" onClick={takeBack}>
        Remove
      </button>
    </p>
  )
}
