import { Presentation } from 'lucide-react'
import type { StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { countNoun } from '../widgets/format.ts'

/** Below a step that made a deck. */
export function DeckPartCard({ step }: StepProps) {
  if (!step.meta?.deckId) return null
  const { deckId, title, slideCount, theme } = step.meta
  const facts = [typeof slideCount === 'number' && countNoun(slideCount, 'slide'), theme].filter(Boolean)
  return (
    <div className="card flex flex-wrap items-center gap-x-2 py-1.5 pe-1.5 text-label">
      <Presentation className="text-muted" />
      <strong className="min-w-0 max-w-[calc(100%-2rem)] truncate">
        Deck: {String(title || 'Untitled')}
      </strong>
      <span className="me-auto text-note text-muted">{facts.join(' · ')}</span>
      <ActionButton
        size="sm"
        variant="soft"
        onClick={() => useAppStore.getState().setUi({ decks: true, deckId })}
      >
        Open in Deck Studio
      </ActionButton>
    </div>
  )
}
