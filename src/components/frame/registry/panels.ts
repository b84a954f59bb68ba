/**
 * The panels at the right of the chat, by the name under which they are opened:
 *
 *     setUi({ right: 'shelf' })        // null closes whatever is open
 *
 * To add one, write a component without props that draws a `SidePanel` (components/widgets/SidePanel.tsx)
 * and enter it here. Buttons that lead to it ask `canOpen(panels.shelf, web)` and appear by themselves.
 */
import type { Openable } from './entry.ts'

export interface Panel extends Openable {
  /** In pixels, as far as the window has room; 420 when absent, never less than 360. */
  width?: number
}

/**
 * The top bar has buttons for `browser`, `gallery`, `research`, `agents`, `people`, `github`, `workflows` and
 * `schedule`, which appear with them.
 */
export const panels: Record<string, Panel | undefined> = {
  // shelf: { view: later(() => import('../../panels/ShelfPanel.tsx'), 'ShelfPanel') },
}
