import { PenLine } from 'lucide-react'
import { TONES } from '../../../common/writing.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { useComposer, useTyped } from '../composer/state.ts'
import { useBoxSelection } from './use-box-selection.ts'

export function PolishButton() {
  const { chatId } = useComposer()
  const text = useTyped()
  const isBusy = useAppStore((state) => state.writing.busy)
  const isOpen = useAppStore(({ writing }) => writing.open && writing.chatId === chatId)
  const selected = useBoxSelection()

  function polishSelection(): void {
    const { start, end } = selected() ?? { start: 0, end: text.length }
    const chosen = text.slice(start, end)
    if (!chosen.trim()) return
    // Versions come without blanks around them, so those of the draft must stay where they are.
    const place = { selection: chosen.trim(), start: start + chosen.search(/\S/) }
    void useAppStore.getState().polishDraft({ chatId, ...place, presets: TONES, custom: '' })
  }

  return (
    <ToolButton
      icon={PenLine}
      label="Polish draft"
      title="Polish draft: shorter, warmer, and clearer versions of the selected text"
      aria-expanded={isOpen}
      disabled={!text.trim() || isBusy}
      onClick={polishSelection}
    />
  )
}
