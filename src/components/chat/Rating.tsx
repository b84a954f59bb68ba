import { ThumbsDown, ThumbsUp } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { AssistantMessage, Feedback } from '../../../common/chats/messages.ts'
import { useUiText } from '../../i18n/language.ts'
import { offers } from '../../slots/messages.ts'
import { regenerate } from '../../store/regenerate.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { useEscape } from '../widgets/layers.ts'
import { useWork } from '../widgets/work.ts'
import { LaterMessagesWarning } from './LaterMessagesWarning.tsx'

const MAX_NOTE = 500
const QUESTION = 'What was wrong, or what should change?'

interface RatingProps {
  message: AssistantMessage
  chatId: string
  /** The buttons that stand in the same line. */
  children: ReactNode
}

/** Rates an answer, with a note that can lead to a better one. */
export function Rating({ message, chatId, children }: RatingProps) {
  const { id, feedback } = message
  /** What the person opened the note for. */
  const [opened, setOpened] = useState<'rating' | 'regenerating'>()
  const { busy, run } = useWork()
  const isSaving = !!busy
  const canRegenerate = offers(message, 'regenerate')
  const { setFeedback } = useAppStore.getState()

  const save = (rating: Feedback['rating'] | null, note = '', again = false) =>
    run('save', async () => {
      await setFeedback(chatId, id, rating, note)
      setOpened(undefined)
      if (again) await regenerate(chatId, id, note)
    })
  const openNote = () => setOpened('rating')

  return (
    <>
      <div className="chat-message-actions note">
        {children}
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset does not flow with the line */}
        <span role="group" aria-label="Rate this answer">
          <IconButton
            icon={ThumbsUp}
            label="Rate this answer helpful"
            aria-pressed={feedback?.rating === 'up'}
            disabled={isSaving}
            onClick={() => save('up')}
          />
          <IconButton
            icon={ThumbsDown}
            label="Rate this answer not helpful"
            aria-pressed={feedback?.rating === 'down'}
            disabled={isSaving}
            onClick={openNote}
          />
          {canRegenerate && (
            <button
              type="button"
              className="link"
              disabled={isSaving}
              onClick={() => setOpened('regenerating')}
            >
              Regenerate with a note
            </button>
          )}
        </span>
      </div>
      {feedback && !opened && (
        <p className="chat-thanks">
          Thanks for the feedback
          {feedback.note && <q>{feedback.note}</q>}
          <button type="button" className="link" aria-label="Edit feedback" onClick={openNote}>
            Edit
          </button>
          <button type="button" className="link" aria-label="Clear feedback" onClick={() => save(null)}>
            Clear
          </button>
        </p>
      )}
      {opened && (
        <NoteForm
          chatId={chatId}
          msgId={id}
          saved={feedback?.note}
          isSaving={isSaving}
          canRegenerate={canRegenerate}
          isForAnswer={opened === 'regenerating'}
          onSave={(note, again) => save('down', note, again)}
          onClose={() => setOpened(undefined)}
        />
      )}
    </>
  )
}

interface NoteFormProps {
  chatId: string
  msgId: string
  /** The note of the last time. */
  saved?: string
  isSaving: boolean
  canRegenerate: boolean
  /** A new answer is what the person came for. */
  isForAnswer: boolean
  /** Gives whether saving succeeded. */
  onSave(note: string, again: boolean): Promise<boolean>
  onClose(): void
}

function NoteForm(props: NoteFormProps) {
  const { chatId, msgId, saved = '', isSaving, canRegenerate, isForAnswer, onSave, onClose } = props
  const t = useUiText()
  const id = `feedback-note-${msgId}`
  const [note, setNote, forget] = useKeptState(`feedback ${chatId} ${msgId}`, saved)
  useEscape(true, onClose)
  const save = async (again: boolean) => (await onSave(note, again)) && forget()
  const cancel = () => {
    forget()
    onClose()
  }
  return (
    <div className="chat-note-form">
      <label htmlFor={id}>{QUESTION}</label>
      <textarea
        autoFocus
        id={id}
        {...textInput(note, setNote)}
        aria-label="Feedback note"
        placeholder={QUESTION}
        rows={2}
        maxLength={MAX_NOTE}
      />
      {canRegenerate && <LaterMessagesWarning chatId={chatId} msgId={msgId} />}
      <div className="actions">
        <ActionButton
          size="sm"
          variant={isForAnswer ? 'default' : 'primary'}
          disabled={isSaving}
          onClick={() => save(false)}
        >
          Save feedback
        </ActionButton>
        {canRegenerate && (
          <ActionButton
            size="sm"
            variant={isForAnswer ? 'primary' : 'default'}
            disabled={isSaving}
            onClick={() => save(true)}
          >
            Save and regenerate
          </ActionButton>
        )}
        <ActionButton size="sm" variant="ghost" onClick={cancel}>
          {t('cancel')}
        </ActionButton>
      </div>
    </div>
  )
}
