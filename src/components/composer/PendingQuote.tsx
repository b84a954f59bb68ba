import { X } from 'lucide-react'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from '../widgets/buttons.tsx'
import { useComposer } from './state.ts'

const SHOWN_LENGTH = 240

/** What the message will quote. */
export function PendingQuote() {
  const { isFocused } = useComposer()
  const quote = useAppStore((state) => state.pendingQuote)
  if (!quote || !isFocused) return null
  return (
    // biome-ignore lint/a11y/useSemanticElements: no form field stands in it
    <div className="composer-pending-quote" role="group" aria-label="Quoted selection">
      <blockquote dir="auto">
        {quote.slice(0, SHOWN_LENGTH)}
        {quote.length > SHOWN_LENGTH && '…'}
      </blockquote>
      <IconButton icon={X} label="Remove quote" onClick={() => useAppStore.getState().clearPendingQuote()} />
    </div>
  )
}
