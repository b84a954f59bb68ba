import type { LucideIcon } from 'lucide-react'
import { ActionButton } from './buttons.tsx'

interface ResultCardProps {
  icon: LucideIcon
  title: string
  /** A few words below the title. */
  facts?: string
  /** Where the button leads. */
  action: string
  onOpen(): void
}

/** The card below a step that made something with a place of its own. */
export const ResultCard = ({ icon: Icon, title, facts, action, onOpen }: ResultCardProps) => (
  <div className="card flex flex-wrap items-center gap-x-3 gap-y-2 py-2 text-label">
    <Icon className="text-muted" />
    <div className="grid min-w-32 flex-1">
      <strong className="truncate">{title}</strong>
      {facts && <span className="text-note text-muted">{facts}</span>}
    </div>
    <ActionButton size="sm" variant="soft" onClick={onOpen}>
      {action}
    </ActionButton>
  </div>
)
