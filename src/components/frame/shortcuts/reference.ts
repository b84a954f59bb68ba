import { defaultKeyBindings } from '../../../constants.ts'
import { commands } from '../../../slots/commands.ts'
import type { AppState } from '../../../store/state.ts'

/** Commands whose keys the person can change. */
export const bindableCommandIds = Object.keys(defaultKeyBindings)

interface ShortcutRow {
  id: string
  action: string
  /** As they are at first; a bindable command shows the person's own. */
  keys: string
}

const shortcutReference: ShortcutRow[] = [
  { id: 'toggle-palette', action: 'Open command palette', keys: 'Ctrl/Cmd+K' },
  { id: 'open-shortcuts', action: 'Keyboard shortcuts help', keys: 'Ctrl/Cmd+/' },
  { id: 'new-chat', action: 'New chat', keys: 'Ctrl/Cmd+Shift+O' },
  { id: 'toggle-agents', action: 'Toggle Agents panel', keys: 'Ctrl/Cmd+Shift+A' },
  { id: 'toggle-browser', action: 'Toggle Browser panel', keys: 'Ctrl/Cmd+Shift+B' },
  { id: 'open-settings', action: 'Open Settings', keys: 'Ctrl/Cmd+Shift+S' },
  { id: 'toggle-tools', action: 'Toggle tools on/off', keys: 'Ctrl/Cmd+Shift+T' },
  { id: 'stop', action: 'Stop generating', keys: 'Ctrl/Cmd+Shift+X' },
  { id: 'regenerate', action: 'Regenerate reply', keys: 'Ctrl/Cmd+Shift+R' },
  { id: 'export-chat', action: 'Export chat', keys: 'Ctrl/Cmd+Shift+E' },
  { id: 'toggle-media', action: 'Toggle Media settings', keys: 'Ctrl/Cmd+Shift+M' },
  { id: 'dictate', action: 'Dictate', keys: 'Ctrl/Cmd+Shift+D' },
  { id: 'send', action: 'Send message (in composer)', keys: 'Enter' },
  { id: 'newline', action: 'New line (in composer)', keys: 'Shift+Enter' },
  { id: 'close', action: 'Close palette / dialog (top layer only)', keys: 'Esc' },
  { id: 'nav', action: 'Move in palette', keys: 'Up / Down Arrow' },
  { id: 'run', action: 'Run selected command', keys: 'Enter' },
]

/** The rows whose features this person has. */
export const offeredShortcuts = (state: AppState): ShortcutRow[] =>
  shortcutReference.filter(({ id }) => commands[id]?.isOffered?.(state) ?? true)
