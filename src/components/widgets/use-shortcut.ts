import { bindingFor } from '../../../common/shortcuts.ts'
import { useAppStore } from '../../store/store.ts'
import { comboLabel } from './key-combos.ts'

/** The keys that a command has now, for its button to name: "Ctrl+Shift+O". */
export const useShortcut = (id: string): string =>
  comboLabel(useAppStore((state) => bindingFor(state.settings?.keyboardShortcuts?.bindings, id)))
