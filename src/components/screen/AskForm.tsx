import { useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { Spinner } from '../widgets/marks.tsx'

interface AskFormProps {
  /** What was opened, and in which chat: a question typed in a private one stays there. */
  about: string
  /** Something is shown that can be asked about. */
  isReady: boolean
  placeholder: string
  onAsk(question: string): Promise<void>
  /** Hears why asking failed; an empty text when it is tried anew. */
  onError(text: string): void
  onClose(): void
}

/** The last row of a viewer. */
export function AskForm({ about, isReady, placeholder, onAsk, onError, onClose }: AskFormProps) {
  const [question, setQuestion, forget] = useKeptState(`question about ${about}`, '')
  const [isAsking, setAsking] = useState(false)
  const canAsk = isReady && !!question.trim() && !isAsking

  async function ask() {
    if (!canAsk) return
    onError('')
    setAsking(true)
    await onAsk(question.trim()).then(forget, (error) => onError(errorText(error)))
    setAsking(false)
  }

  return (
    <form className="screen-ask" onSubmit={ask}>
      <Field label="Ask about this">
        <input {...textInput(question, setQuestion)} dir="auto" autoFocus placeholder={placeholder} />
      </Field>
      <ActionButton type="submit" variant="primary" disabled={!canAsk}>
        {isAsking && <Spinner />}
        {isAsking ? 'Asking…' : 'Ask about this'}
      </ActionButton>
      <ActionButton aria-label="Close screen viewer" onClick={onClose}>
        Close
      </ActionButton>
    </form>
  )
}
