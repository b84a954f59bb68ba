import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { FoldedSection } from '../widgets/FoldedSection.tsx'

const PlaybookLibrary = later(() => import('./PlaybookLibrary.tsx'), 'PlaybookLibrary')

export function PlaybookSection() {
  const count = useAppStore((state) => state.playbooks.length)
  return (
    <FoldedSection title="Playbook Library" label="Playbook library" count={count}>
      <PlaybookLibrary />
    </FoldedSection>
  )
}
