import { Guarded } from './Guarded.tsx'
import { topBar } from './registry/top-bar.ts'

/** The window's title bar: it moves the window, and keeps clear of the system's own buttons. */
export function TopBar() {
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: as a landmark it has a name
    <header className="titlebar" aria-label="Brennic AI">
      <div>
        {topBar.map((item) => (
          <Guarded key={item.displayName ?? item.name} view={item} />
        ))}
      </div>
    </header>
  )
}
