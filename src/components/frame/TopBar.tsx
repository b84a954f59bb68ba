import { topBar } from '../../slots/top-bar.ts'
import { useAppStore } from '../../store/store.ts'
import { Entries } from '../widgets/Entries.tsx'
import { useMedia } from '../widgets/hooks.ts'

/** From this width on, in pixels, words stand beside the icons. Larger letters need as much more. */
const WORDS_FIT_WIDTH = 1800

/** The window's title bar: it moves the window, and keeps clear of the system's own buttons. */
export function TopBar() {
  const scale = useAppStore((state) => state.settings?.fontScale) || 1
  const hasWords = useMedia(`(min-width: ${WORDS_FIT_WIDTH * Math.max(1, scale)}px)`)
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: as a landmark it has a name
    <header className={`frame-titlebar ${hasWords ? 'frame-with-words' : ''}`} aria-label="Brennic AI">
      <div>
        <Entries of={topBar} />
      </div>
    </header>
  )
}
