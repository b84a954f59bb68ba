import {
  bindableCommandIds,
  bindingFor,
  SHORTCUTS_WHILE_TYPING,
  shortcutReference,
} from '../../../../common/shortcuts.ts'
import { commands } from '../../../slots/commands.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { comboLabel } from '../../widgets/key-combos.ts'
import { ModalDialog } from '../../widgets/ModalDialog.tsx'
import { Kbd } from '../../widgets/marks.tsx'

/** All keys as this person has them now. */
export function ShortcutsDialog() {
  const bindings = useAppStore((state) => state.settings?.keyboardShortcuts?.bindings)
  const { setShortcutsOpen } = useAppStore.getState()
  const close = () => setShortcutsOpen(false)
  const offered = shortcutReference.filter(
    ({ id }) => commands[id]?.isOffered?.(useAppStore.getState()) ?? true,
  )
  return (
    <ModalDialog open title="Keyboard shortcuts" closeLabel="Close shortcuts" onClose={close}>
      <dl className="frame-shortcuts">
        {offered.map(({ id, action, keys }) => (
          <div key={id} className="flex items-center justify-between gap-4 py-1.25">
            <dt>{action}</dt>
            <dd>
              <Kbd>{bindableCommandIds.has(id) ? comboLabel(bindingFor(bindings, id)) : keys}</Kbd>
            </dd>
          </div>
        ))}
      </dl>
      <p className="text-muted text-note">{SHORTCUTS_WHILE_TYPING} Rebind them in Settings, Keyboard tab.</p>
      <div className="actions end">
        <ActionButton onClick={close}>Close shortcuts</ActionButton>
      </div>
    </ModalDialog>
  )
}
