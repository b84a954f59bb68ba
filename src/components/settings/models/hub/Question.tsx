import { ActionButton } from '../../../widgets/buttons.tsx'
import { ModalDialog } from '../../../widgets/ModalDialog.tsx'

interface QuestionProps {
  title: string
  text: string
  /** The word on the button that goes ahead. */
  verb: string
  onYes(): void
  onClose(): void
}

export function Question({ title, text, verb, onYes, onClose }: QuestionProps) {
  return (
    <ModalDialog open title={title} onClose={onClose}>
      <p className="wrap-anywhere">{text}</p>
      <div className="actions">
        <ActionButton
          variant="danger"
          onClick={() => {
            onClose()
            onYes()
          }}
        >
          {verb}
        </ActionButton>
        <ActionButton variant="ghost" autoFocus onClick={onClose}>
          Cancel
        </ActionButton>
      </div>
    </ModalDialog>
  )
}
