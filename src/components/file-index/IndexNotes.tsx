import { useEffect } from 'react'
import { factsLine } from '../../../common/text.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Spinner, StatusDot } from '../widgets/marks.tsx'
import { steerIndex } from './actions.ts'

const LOOK_EVERY = 1500

/** How the index is doing, when there is something to say. */
export function IndexNotes() {
  const status = useAppStore((state) => state.fileIndex)
  useEffect(() => {
    const { refreshFileIndex } = useAppStore.getState()
    void refreshFileIndex()
    const timer = setInterval(refreshFileIndex, LOOK_EVERY)
    return () => clearInterval(timer)
  }, [])
  if (!status) return null

  const { state, scanning, entries, capped, progress, denied, lastDenied, error } = status
  const counts = [
    progress.scanned && `${progress.scanned.toLocaleString()} checked`,
    `${entries.toLocaleString()} indexed`,
    denied && `${denied.toLocaleString()} folders skipped`,
  ]
  return (
    <div className="file-index-notes">
      {scanning && (
        <div className="flex items-center gap-2">
          {state === 'paused' ? <StatusDot tone="off" /> : <Spinner />}
          <div className="flex flex-wrap gap-x-2">
            <span role="status" className="text-ink">
              {state === 'paused' ? 'Paused while you work' : 'Indexing files…'}
            </span>
            <span>{factsLine(...counts)}</span>
          </div>
          <ActionButton
            size="sm"
            variant="ghost"
            className="-me-2 ms-auto flex-none"
            onClick={() => steerIndex('stop')}
          >
            Stop indexing
          </ActionButton>
        </div>
      )}
      <ErrorLine text={error} />
      {lastDenied && <p>Some folders could not be read and were skipped, for example {lastDenied}</p>}
      {capped && (
        <p>The index is full, so some files are missing. Exclude large folders and Rebuild to make room.</p>
      )}
    </div>
  )
}
