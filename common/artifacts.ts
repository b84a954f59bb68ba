import { fileNameOf } from './files.ts'

export const ARTIFACT_KINDS = ['html', 'js'] as const
export type ArtifactKind = (typeof ARTIFACT_KINDS)[number]

export const UNTITLED_ARTIFACT = 'Untitled artifact'
export const MAX_ARTIFACT_NAME = 80

/** The empty, shut-in page in which the interface runs an artifact. */
export const ARTIFACT_FRAME = '/artifact-frame'

export const artifactFileName = (name: string) => `${fileNameOf(name, 'artifact')}.html`

export interface ArtifactVersion {
  /** The version's number, from 1 and without gaps. */
  n: number
  /** The upload that holds the version's page. */
  fileId: string
  createdAt: number
  /** The page's size in bytes. */
  size: number
}

/** A small page that runs in the chat. */
export interface Artifact {
  id: string
  name: string
  /** `js` is a script that is put on a blank page. */
  kind: ArtifactKind
  chatId: string | null
  owner: string | null
  /** The newest version, always. */
  currentVersion: number
  versions: ArtifactVersion[]
  createdAt: number
  updatedAt: number
}

export interface ArtifactWithContent extends Artifact {
  /** The page of the current version. */
  content: string
  versions: (ArtifactVersion & { content?: string })[]
}

/** Names an artifact, holds one, or is one. */
export interface ArtifactPart extends Partial<ArtifactWithContent> {
  type: 'artifact'
  artifactId?: string
  artifact?: Partial<ArtifactWithContent>
}
