/**
 * The dialogs that can be opened from anywhere. To add one, write a component without props that draws a
 * `ModalDialog` (components/widgets/ModalDialog.tsx) and enter it here with the flag in the store that
 * opens it, a member of `Ui` (store/screen.ts). It exists only while it is open, so every opening starts
 * afresh.
 *
 * Its button in the top bar is a `DialogButton` (../bar/BarButton.tsx). `search`, `findFiles` and `decks` have
 * theirs already, which appears with the dialog and sets `searchOpen`, `findFiles` or `decks`.
 *
 * A dialog that belongs to one place only ("Delete this chat?") needs no entry: that place draws it.
 */
import type { AppState } from '../../../store/state.ts'
import { later, type Openable } from './entry.ts'

interface Dialog extends Openable {
  isOpen(state: AppState): boolean
}

export const dialogs: Record<string, Dialog | undefined> = {
  palette: {
    isOpen: (state) => state.paletteOpen,
    view: later(() => import('../palette/CommandPalette.tsx'), 'CommandPalette'),
  },
  shortcuts: {
    isOpen: (state) => state.shortcutsOpen,
    view: later(() => import('../shortcuts/ShortcutsDialog.tsx'), 'ShortcutsDialog'),
  },
  help: {
    isOpen: ({ ui }) => ui.shortcuts,
    view: later(() => import('../shortcuts/ShortcutHelpDialog.tsx'), 'ShortcutHelpDialog'),
  },
  settings: {
    isOpen: ({ ui }) => ui.settings,
    view: later(() => import('../../settings/SettingsDialog.tsx'), 'SettingsDialog'),
  },
}
