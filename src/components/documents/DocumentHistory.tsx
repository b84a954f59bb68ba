import { useEffect, useState } from 'react'
import type { DocumentVersion } from '../../../common/documents.ts'
import { errorText } from '../../../common/errors.ts'
import { api, post } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

type Version = Omit<DocumentVersion, 'ir'>

/** Every version of a document, the oldest first. */
export function DocumentHistory({ id }: { id: string }) {
  const [versions, setVersions] = useState<Version[]>()
  const [failure, setFailure] = useState('')
  const [restores, setRestores] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a restore adds a version to the list
  useEffect(() => {
    const stale = new AbortController()
    api<{ versions: Version[] }>(`/api/documents/${id}?brief`, { signal: stale.signal }).then(
      (record) => setVersions(record.versions),
      (error) => stale.signal.aborted || setFailure(`The history could not be loaded: ${errorText(error)}`),
    )
    return () => stale.abort()
  }, [id, restores])

  async function restore(version: number) {
    await post(`/api/documents/${id}/restore`, { version })
    useAppStore.getState().toast(`Restored v${version} as a new version`, 'ok')
    setRestores((count) => count + 1)
  }

  if (!versions) {
    return (
      <p className="note" role="status">
        {failure || 'Loading history…'}
      </p>
    )
  }
  return (
    <ul className="documents-history" aria-label="Versions">
      {versions.map(({ version, note, fileId }) => (
        <li key={version}>
          <small className="note">v{version}</small>
          <span title={note}>{note}</span>
          <a className="button ghost sm" href={fileUrl(fileId)} download aria-label={`Download v${version}`}>
            Download
          </a>
          <ActionButton
            variant="ghost"
            size="sm"
            aria-label={`Restore v${version}`}
            onClick={() => toastFailure(restore(version))}
          >
            Restore
          </ActionButton>
        </li>
      ))}
    </ul>
  )
}
