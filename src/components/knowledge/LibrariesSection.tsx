import { later } from '../../slots/later.ts'
import { useAppStore } from '../../store/store.ts'
import { FoldedSection } from '../widgets/FoldedSection.tsx'

const LibrariesPanel = later(() => import('./LibrariesPanel.tsx'), 'LibrariesPanel')

export function LibrariesSection() {
  const count = useAppStore((state) => state.libraries.length)
  return (
    <FoldedSection title="Libraries" count={count}>
      <LibrariesPanel />
    </FoldedSection>
  )
}
