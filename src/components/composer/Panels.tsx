import type { ComposerPanel } from '../../slots/composer.ts'
import { canOpen } from '../../slots/openable.ts'
import { useAppStore } from '../../store/store.ts'
import { Guard } from '../widgets/Guard.tsx'
import { useComposer } from './state.ts'

/** What is entered for one place in or around the frame. */
export function Panels({ of: panels }: { of: readonly ComposerPanel[] }) {
  // biome-ignore lint/suspicious/noArrayIndexKey: a table does not change while the program runs
  return panels.map((panel, index) => <Panel key={index} panel={panel} />)
}

function Panel({ panel }: { panel: ComposerPanel }) {
  const { view: View, isShown = () => true } = panel
  const composer = useComposer()
  if (!useAppStore((state) => canOpen(panel, state.web) && !!isShown(composer, state))) return null
  return (
    <Guard>
      <View />
    </Guard>
  )
}
