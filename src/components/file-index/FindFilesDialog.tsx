import { Search, X } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { clamp } from '../../../common/numbers.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { Empty, Loading } from '../widgets/Empty.tsx'
import { optionsOf, Select, Switcher, textInput } from '../widgets/fields.tsx'
import { Modal } from '../widgets/Modal.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { closeFindFiles, openFile, steerIndex } from './actions.ts'
import { FileRow } from './FileRow.tsx'
import { IndexNotes } from './IndexNotes.tsx'
import { useHits, type Wanted } from './use-hits.ts'
import './file-index.css'

const KINDS = optionsOf({
  all: 'All',
  document: 'Documents',
  image: 'Images',
  pdf: 'PDFs',
  code: 'Code',
  folder: 'Folders',
})
/** The choices of age, by days back from now. */
const RANGES = optionsOf({ 0: 'Any time', 1: 'Today', 7: 'This week', 30: 'This month' })
const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 }

/** Finds files of this PC by a few letters of their names; without any it shows the newest. */
export function FindFilesDialog() {
  const [wanted, setWanted] = useState<Wanted>({ query: '', kind: 'all', days: 0, folder: '' })
  const change = (fields: Partial<Wanted>) => setWanted({ ...wanted, ...fields })
  const found = useHits(wanted)
  const hits = found?.hits ?? []
  // Every search begins at its first hit; a list that changes under it keeps the place.
  const [selected, setSelected] = useState({ index: 0, of: found?.of })
  const index = selected.of === found?.of ? Math.min(selected.index, hits.length - 1) : 0
  const select = (index: number) => setSelected({ index, of: found?.of })

  function press(event: KeyboardEvent<HTMLElement>): void {
    const step = STEPS[event.key]
    const opens = event.key === 'Enter' && !(event.target as Element).closest('.file-index-actions')
    if (!hits.length || event.nativeEvent.isComposing || !(step || opens)) return
    event.preventDefault()
    if (step) select(clamp(index + step, 0, hits.length - 1))
    // Until the search has answered, the list is that of fewer letters, and another file would open.
    else if (found?.of === wanted) void toastFailure(openFile(hits[index]))
  }

  return (
    <Modal label="Find Files" className="at-top file-index-dialog" onClose={closeFindFiles}>
      <div className="dialog-search">
        <Search />
        <input
          autoFocus
          aria-label="Find files"
          placeholder="Type a few letters, e.g. invoice…"
          dir="auto"
          value={wanted.query}
          onChange={({ target }) => change({ query: target.value })}
          onKeyDown={press}
        />
        <IconButton icon={X} label="Close Find Files" onClick={closeFindFiles} />
      </div>
      <div className="file-index-filters">
        <Switcher label="Kind" options={KINDS} value={wanted.kind} onChange={(kind) => change({ kind })} />
        <Select
          label="Time range"
          options={RANGES}
          value={String(wanted.days)}
          onChange={(days) => change({ days: Number(days) })}
        />
        <input
          {...textInput(wanted.folder, (text) => change({ folder: text }))}
          aria-label="Folder contains"
          placeholder="Folder contains…"
        />
      </div>
      <IndexNotes />
      <div className="file-index-body">
        {hits.length ? (
          <ul aria-label="Files" onKeyDown={press}>
            {hits.map((hit, at) => (
              <FileRow key={hit.path} hit={hit} isSelected={at === index} onSelect={() => select(at)} />
            ))}
          </ul>
        ) : (
          <NoFiles of={found?.of} />
        )}
      </div>
      <span className="sr-only" aria-live="polite">
        {hits[index]?.name}
      </span>
      <Footer hasQuery={!!wanted.query.trim()} />
    </Modal>
  )
}

function NoFiles({ of }: { of?: Wanted }) {
  if (!of) return <Loading>Searching…</Loading>
  const [title, advice] = of.query.trim()
    ? ['No files found', 'Try fewer letters, another type, or Rebuild the index.']
    : ['No recent files yet', 'Files you open or save will show up here after the next index.']
  return (
    <Empty
      title={title}
      action={
        <ActionButton size="sm" onClick={() => steerIndex('rebuild')}>
          Rebuild index
        </ActionButton>
      }
    >
      {advice}
    </Empty>
  )
}

function Footer({ hasQuery }: { hasQuery: boolean }) {
  const entries = useAppStore((state) => state.fileIndex?.entries)
  return (
    <footer>
      <span className="file-index-tip">
        {hasQuery
          ? 'Recent files when the search is empty. Arrow keys move, Enter opens.'
          : 'Recent files. Type to search.'}
      </span>
      <span className="ms-auto">{entries !== undefined && `${entries.toLocaleString()} files indexed`}</span>
      <ActionButton
        size="sm"
        variant="ghost"
        aria-label="Refresh index"
        onClick={() => steerIndex('rebuild')}
      >
        Rebuild
      </ActionButton>
      <ActionButton size="sm" aria-label="Close Find Files" onClick={closeFindFiles}>
        Close
      </ActionButton>
    </footer>
  )
}
