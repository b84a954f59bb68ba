/** The page of each version is an upload. */
import {
  type Artifact,
  type ArtifactVersion,
  MAX_ARTIFACT_NAME,
  UNTITLED_ARTIFACT,
} from '../../common/artifacts.ts'
import { cleanLine } from '../../common/text.ts'
import type { Store } from '../store/store.ts'
import { readAttachmentText, savePrivateUpload, saveUpload } from '../uploads/uploads.ts'

export const artifactName = (given: unknown) => cleanLine(given, MAX_ARTIFACT_NAME) || UNTITLED_ARTIFACT

export async function savePage(
  store: Store,
  { name, owner }: Pick<Artifact, 'name' | 'owner'>,
  page: string,
  isPrivate: boolean,
): Promise<Omit<ArtifactVersion, 'n'>> {
  const save = isPrivate ? savePrivateUpload : saveUpload
  const file = await save(
    store,
    `${artifactName(name)}.html`,
    'text/html',
    Buffer.from(page),
    owner ?? undefined,
  )
  return { fileId: file.id, createdAt: file.createdAt, size: file.size }
}

/** Empty when it cannot be read. */
export const readPage = async (store: Store, { fileId }: ArtifactVersion): Promise<string> =>
  (await readAttachmentText(store, fileId)) ?? ''
