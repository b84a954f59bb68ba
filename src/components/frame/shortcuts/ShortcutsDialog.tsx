import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { ModalDialog } from '../../widgets/ModalDialog.tsx'
import { Kbd } from '../../widgets/marks.tsx'
import { bindingFor, comboLabel } from './combos.ts'
import { bindableCommandIds, offeredShortcuts } from './reference.ts'
import './shortcuts.css'

/** All keys as this person has them now. */
export function ShortcutsDialog() {
  const bindings = useAppStore((state) => state.settings?.keyboardShortcuts?.bindings)
  const { setShortcutsOpen } = useAppStore.getState()
  const close = () => setShortcutsOpen(false)
  return (
    <ModalDialog open title="Keyboard shortcuts" closeLabel="Close shortcuts" onClose={close}>
      <dl className="frame-shortcuts">
        {offeredShortcuts(useAppStore.getState()).map(({ id, action, keys }) => (
          <div key={id}>
            <dt>{action}</dt>
            <dd>
              <Kbd>{bindableCommandIds.includes(id) ? comboLabel(bindingFor(bindings, id)) : keys}</Kbd>
            </dd>
          </div>
        ))}
      </dl>
      <p className="text-muted text-note">
        Shortcuts fire only when you are not typing, except Ctrl/Cmd+K, Ctrl/Cmd+/ and Esc. Rebind them in
        Settings, Keyboard tab.
      </p>
      <div className="actions end">
        <ActionButton onClick={close}>Close shortcuts</ActionButton>
      </div>
    </ModalDialog>
  )
}
