import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { FoldedSection } from '../widgets/FoldedSection.tsx'

const SavedMessagesPanel = later(() => import('./SavedMessagesPanel.tsx'), 'SavedMessagesPanel')

export function SavedSection() {
  const count = useAppStore((state) => state.bookmarks.length)
  return (
    <FoldedSection title="Saved" label="Saved messages" count={count}>
      <SavedMessagesPanel />
    </FoldedSection>
  )
}
