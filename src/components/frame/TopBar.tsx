import { topBar } from '../../slots/top-bar.ts'
import { Entries } from '../widgets/Entries.tsx'

/** The window's title bar: it moves the window, and keeps clear of the system's own buttons. */
export function TopBar() {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: as a landmark it has a name
    <header className="frame-titlebar" aria-label="Brennic AI">
      <div>
        <Entries of={topBar} />
      </div>
    </header>
  )
}
