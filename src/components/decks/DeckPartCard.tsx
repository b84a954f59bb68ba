import { Presentation } from 'lucide-react'
import { countNoun } from '../../../common/text.ts'
import type { StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { ResultCard } from '../widgets/ResultCard.tsx'

/** The card below a step that made a deck. */
export function DeckPartCard({ step }: StepProps) {
  if (!step.meta?.deckId) return null
  const { deckId, title, slideCount, theme } = step.meta
  const facts = [typeof slideCount === 'number' && countNoun(slideCount, 'slide'), theme].filter(Boolean)
  return (
    <ResultCard
      icon={Presentation}
      title={`Deck: ${title || 'Untitled'}`}
      facts={facts.join(' · ')}
      action="Open in Deck Studio"
      onOpen={() => useAppStore.getState().setUi({ decks: true, deckId })}
    />
  )
}
