import type { AppState } from '../../store/state.ts'
import { dialogs } from './registry/dialogs.ts'
import { canOpen } from './registry/entry.ts'

/** Opens the settings, at the last tab when none is named. */
export function openSettings({ web, ui, setUi }: AppState, settingsTab = ui.settingsTab): void {
  if (canOpen(dialogs.settings, web)) setUi({ settings: true, settingsTab })
}
