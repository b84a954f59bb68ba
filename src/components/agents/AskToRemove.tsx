import type { LucideIcon } from 'lucide-react'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Popover } from '../widgets/Popover.tsx'

interface AskToRemoveProps {
  icon: LucideIcon
  label: string
  question: string
  onRemove(): void
}

/** A button that asks before agents go: their reports cannot be had back. */
export function AskToRemove({ icon, label, question, onRemove }: AskToRemoveProps) {
  const remove = (close: () => void) => {
    close()
    onRemove()
  }
  return (
    <Popover label={question} button={<IconButton icon={icon} label={label} />}>
      {(close) => (
        <>
          <p className="p-1.5">{question}</p>
          <div className="actions end">
            <ActionButton size="sm" autoFocus onClick={close}>
              Keep
            </ActionButton>
            <ActionButton size="sm" variant="danger" onClick={() => remove(close)}>
              Remove
            </ActionButton>
          </div>
        </>
      )}
    </Popover>
  )
}
