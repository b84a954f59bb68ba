import { Plus, Upload } from 'lucide-react'
import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { errorText } from '../../../common/errors.ts'
import type { GenerationItem } from '../../../common/gallery/generations.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { FileButton } from '../widgets/FileButton.tsx'
import { Badge } from '../widgets/marks.tsx'
import { SidePanel } from '../widgets/SidePanel.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'
import { draftOf, type GalleryDraft } from './draft.ts'
import { importFile } from './files.ts'
import { GalleryItemEditor } from './GalleryItemEditor.tsx'
import { GenerationDetail } from './GenerationDetail.tsx'
import { type Filters, Generations } from './Generations.tsx'
import { Library } from './Library.tsx'
import './gallery.css'

const UNDO_TIME = 8000

export function GalleryPanel() {
  const gallery = useAppStore((state) => state.gallery)
  const loadError = useAppStore((state) => state.galleryError)
  const [filters, setFilters] = useState<Filters>({ q: '', kind: 'all', sort: 'newest' })
  const [draft, setDraft] = useState<GalleryDraft | null>(null)
  const [importError, setImportError] = useState('')
  const [opened, setOpened] = useState<GenerationItem | null>(null)
  const [deleted, setDeleted] = useState<GenerationItem | null>(null)
  useEffect(() => void toastFailure(useAppStore.getState().refreshGallery(filters)), [filters])

  // An empty library makes way for the generations, and does not come back when a search finds none of these.
  const [hasGenerations, setHasGenerations] = useState(false)
  if (gallery?.generations.length && !hasGenerations) setHasGenerations(true)
  // Members of an organisation make no pictures, videos or narrations here.
  const makesNone = useAppStore((state) => isLimitedWebUser(state.web)) && !hasGenerations
  const error = importError || loadError

  function take(file: File): void {
    setOpened(null)
    setImportError('')
    importFile(file).catch((error) => setImportError(errorText(error)))
  }

  /** The keyboard goes on from the tile that was opened, not from the top of the panel. */
  function goBack({ fileId }: GenerationItem): void {
    flushSync(() => setOpened(null))
    document.querySelector<HTMLElement>(`.gallery-tile > [data-file="${CSS.escape(fileId)}"]`)?.focus()
  }

  return (
    <SidePanel
      title="Gallery"
      className="gallery"
      badge={gallery && !makesNone && <Badge>{gallery.generations.length}</Badge>}
      closeLabel="Close gallery"
      actions={
        <>
          <FileButton
            variant="ghost"
            icon={Upload}
            aria-label="Import from file"
            accept=".json,application/json"
            onFile={take}
          >
            Import
          </FileButton>
          <ActionButton
            size="sm"
            variant="soft"
            icon={Plus}
            aria-label="New gallery item"
            onClick={() => setDraft(draftOf())}
          >
            New
          </ActionButton>
        </>
      }
    >
      <div className="side-scroll" hidden={!!opened}>
        {(gallery?.library.length || !hasGenerations || error) && (
          <Library
            items={gallery?.library}
            error={error}
            search={filters.q}
            onSearch={(q) => setFilters({ ...filters, q })}
            onEdit={(item) => setDraft(draftOf(item))}
          />
        )}
        {!makesNone && (
          <Generations
            items={gallery?.generations}
            error={loadError}
            filters={filters}
            onFilters={setFilters}
            onOpen={setOpened}
          />
        )}
      </div>
      {opened && (
        <div className="side-scroll">
          <GenerationDetail
            opened={opened}
            onBack={() => goBack(opened)}
            onDeleted={() => {
              setDeleted(opened)
              setOpened(null)
            }}
          />
        </div>
      )}
      {deleted && <UndoBar key={deleted.fileId} item={deleted} onEnd={setDeleted} />}
      {draft && <GalleryItemEditor start={draft} onClose={() => setDraft(null)} />}
    </SidePanel>
  )
}

function UndoBar({ item, onEnd }: { item: GenerationItem; onEnd(nothing: null): void }) {
  useEffect(() => {
    const timer = setTimeout(onEnd, UNDO_TIME, null)
    return () => clearTimeout(timer)
  }, [onEnd])

  async function undo(): Promise<void> {
    const { changeGallery } = useAppStore.getState()
    if (await toastFailure(changeGallery('POST', `/${item.fileId}/restore`))) onEnd(null)
  }

  return (
    <div className="float gallery-undo" role="status">
      <span className="truncate">Deleted {item.name}</span>
      <ActionButton size="sm" autoFocus onClick={undo}>
        Undo
      </ActionButton>
    </div>
  )
}
