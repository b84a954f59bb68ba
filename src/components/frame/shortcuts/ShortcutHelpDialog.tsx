import { Fragment, useState } from 'react'
import { canOpen } from '../../../slots/openable.ts'
import { panels } from '../../../slots/panels.ts'
import { useAppStore } from '../../../store/store.ts'
import { ActionButton } from '../../widgets/buttons.tsx'
import { SearchBox } from '../../widgets/fields.tsx'
import { ModalDialog } from '../../widgets/ModalDialog.tsx'
import { Kbd } from '../../widgets/marks.tsx'
import { keyboardHelp, skipLinks } from './help.ts'

const CLOSE = 'Close keyboard shortcuts'

/** The fixed keys that lead through the window, searchable, and the order of the skip links. */
export function ShortcutHelpDialog() {
  const [query, setQuery] = useState('')
  const web = useAppStore((state) => state.web)
  const { setUi } = useAppStore.getState()
  const close = () => setUi({ shortcuts: false })

  const isThere = ({ panel }: { panel?: string }) => !panel || canOpen(panels[panel], web)
  const wanted = query.trim().toLowerCase()
  const found = keyboardHelp.filter(
    (entry) =>
      isThere(entry) && [entry.label, entry.help, ...entry.keys].join(' ').toLowerCase().includes(wanted),
  )
  return (
    <ModalDialog open title="Keyboard shortcuts" closeLabel={CLOSE} onClose={close}>
      <SearchBox
        label="Search shortcuts"
        hint="Search shortcuts, e.g. message"
        text={query}
        onChange={setQuery}
        autoFocus
      />
      {found.length ? (
        <table className="data-table">
          <thead>
            <tr>
              <th>Shortcut</th>
              <th>Action</th>
            </tr>
          </thead>
          <tbody>
            {found.map((entry) => (
              <tr key={entry.id}>
                <td className="text-muted text-note">
                  {entry.keys.map((keys, index) => (
                    <Fragment key={keys}>
                      {index > 0 && ' or '}
                      <Kbd>{keys}</Kbd>
                    </Fragment>
                  ))}
                </td>
                <td>
                  {entry.label}
                  <p className="text-muted text-note">{entry.help}</p>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      ) : (
        <p className="empty">No shortcuts match “{query.trim()}”.</p>
      )}
      <section>
        <h3>Focus order (skip links)</h3>
        <p className="text-muted">
          The first things in the tab order. Activating one moves focus to its target.
        </p>
        <ol className="mt-2 list-decimal ps-5">
          {skipLinks.filter(isThere).map(({ target, label }) => (
            <li key={target}>
              {label} <code className="text-muted text-note">#{target}</code>
            </li>
          ))}
        </ol>
      </section>
      <div className="actions end">
        <ActionButton aria-label={CLOSE} onClick={close}>
          Close
        </ActionButton>
      </div>
    </ModalDialog>
  )
}
