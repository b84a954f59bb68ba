import { useEffect, useState } from 'react'
import { type ArtifactWithContent, UNTITLED_ARTIFACT } from '../../../common/artifacts.ts'
import { errorText } from '../../../common/errors.ts'
import { api } from '../../api/client.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { Spinner } from '../widgets/marks.tsx'
import { LiveArtifact } from './LiveArtifact.tsx'
import type { ShownArtifact } from './use-workbench.ts'
import './artifacts.css'

interface ArtifactViewProps {
  artifactId?: string
  /** An artifact that holds its content is shown at once. */
  artifact?: Partial<ArtifactWithContent>
}

const DEFAULTS = {
  name: UNTITLED_ARTIFACT,
  kind: 'html',
  currentVersion: 1,
  versions: [],
} satisfies Partial<ShownArtifact>

export function ArtifactView({ artifactId, artifact }: ArtifactViewProps) {
  if (!artifact?.content) return artifactId && <LoadedArtifact key={artifactId} id={artifactId} />
  const id = artifact.id ?? artifactId ?? ''
  return <LiveArtifact key={id} artifact={{ ...DEFAULTS, ...artifact, id, content: artifact.content }} />
}

function LoadedArtifact({ id }: { id: string }) {
  const [artifact, setArtifact] = useState<ShownArtifact>()
  const [error, setError] = useState('')
  useEffect(() => {
    if (!error)
      api(`/api/artifacts/${encodeURIComponent(id)}`).then(setArtifact, (failure) =>
        setError(errorText(failure)),
      )
  }, [id, error])

  if (artifact) return <LiveArtifact artifact={artifact} />
  if (!error) {
    return (
      <p className="card artifacts-loading" role="status">
        <Spinner /> Loading artifact…
      </p>
    )
  }
  return (
    <div className="card artifacts-failed" data-tone="bad" role="alert">
      <p>
        Artifact couldn’t be loaded<small>{error}</small>
      </p>
      <ActionButton size="sm" onClick={() => setError('')}>
        Try again
      </ActionButton>
    </div>
  )
}
