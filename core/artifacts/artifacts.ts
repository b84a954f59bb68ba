import type { App } from '../../common/app.ts'
import {
  ARTIFACT_KINDS,
  type Artifact,
  type ArtifactKind,
  type ArtifactVersion,
  type ArtifactWithContent,
} from '../../common/artifacts.ts'
import { StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { maySee, type Viewer } from '../../common/owners.ts'
import { hasShape, is } from '../../common/shape.ts'
import { type DataFile, listFile } from '../store/data-file.ts'
import { ID, TEXT, TIMES } from '../store/forms.ts'
import { artifactName, readPage, savePage } from './pages.ts'
import { followPrivateChats } from './private-chats.ts'
import { sanitizeArtifact } from './sanitize.ts'

export const MAX_ARTIFACT_BYTES = 500 * 1024

const KIND = is.oneOf(...ARTIFACT_KINDS)
const ARTIFACT = {
  id: ID,
  name: TEXT,
  kind: 'html',
  currentVersion: 1,
  versions: is.required(is.list(is.record({ n: is.required(is.number), fileId: ID }))),
  ...TIMES,
}

interface NewArtifact {
  name?: unknown
  kind?: unknown
  content?: unknown
  chatId?: string | null
  owner?: string | null
}

/** The live artifacts. Their list is `artifacts.json`, and the page of each version is an upload. */
export class Artifacts {
  app: App
  file: DataFile<Artifact[]>
  /** The newest first. */
  items: Artifact[]

  constructor(app: App) {
    this.app = app
    this.file = listFile(app.store, 'artifacts.json', ARTIFACT, { wrappedIn: ['items'] })
    this.items = this.file.read()
    followPrivateChats(this)
  }

  list(viewer?: Viewer): Artifact[] {
    return this.items.filter((artifact) => maySee(artifact, viewer))
  }

  get(id: string, viewer?: Viewer): Artifact | undefined {
    return this.items.find((artifact) => artifact.id === id && maySee(artifact, viewer))
  }

  async getWithContent(id: string): Promise<ArtifactWithContent | undefined> {
    const artifact = this.get(id)
    return artifact && (await this.#withContent(artifact))
  }

  async create({ kind = 'html', chatId = null, owner = null, ...given }: NewArtifact) {
    if (!hasShape(KIND, kind)) throw new Error('kind must be "html" or "js".')
    const { store, events } = this.app
    const content = pageOf(given.content, kind)
    if (chatId && store.deletedChats.has(chatId)) throw new StatusError(404, 'Chat not found')

    const name = artifactName(given.name)
    const page = await savePage(store, { name, owner }, content, store.leavesNoTrace(chatId))
    const { createdAt } = page
    const record: Artifact = {
      id: uid('art_'),
      name,
      kind,
      chatId,
      owner,
      currentVersion: 1,
      versions: [{ n: 1, ...page }],
      createdAt,
      updatedAt: createdAt,
    }
    this.save([record, ...this.items])
    const artifact: ArtifactWithContent = { ...record, content }
    events.emit('artifact.created', { artifact })
    return artifact
  }

  async addVersion(id: string, text: unknown, viewer?: Viewer): Promise<ArtifactWithContent> {
    const { store, events } = this.app
    const before = this.#find(id, viewer)
    const page = await savePage(store, before, pageOf(text, before.kind), this.isPrivate(before))
    // Another version may have come meanwhile.
    const { versions } = this.#find(id)
    const n = Math.max(0, ...versions.map(({ n }) => n)) + 1
    this.change(id, { currentVersion: n, versions: [...versions, { n, ...page }], updatedAt: page.createdAt })
    const record = this.#find(id)
    const artifact = await this.#withContent(record)
    // Without the pages of older versions: each new one would send them all to every window.
    events.emit('artifact.updated', { artifact: { ...record, content: artifact.content } })
    return artifact
  }

  change(id: string, patch: Partial<Artifact>): void {
    this.save(this.items.map((artifact) => (artifact.id === id ? { ...artifact, ...patch } : artifact)))
  }

  /** The pages of a removed artifact stay among the uploads, unless only the memory held them. */
  remove(id: string, viewer?: Viewer): boolean {
    const artifact = this.get(id, viewer)
    if (!artifact) return false
    this.save(this.items.filter((other) => other !== artifact))
    for (const { fileId } of artifact.versions) this.app.store.privateFiles.delete(fileId)
    return true
  }

  /** An artifact of a private chat lives in memory, like the chat. */
  isPrivate({ versions }: Artifact): boolean {
    return versions.some(({ fileId }) => this.app.store.getPrivateFile(fileId))
  }

  /** A list that cannot be written does not count either. */
  save(items: Artifact[]): void {
    const lasting = (all: Artifact[]) => all.filter((artifact) => !this.isPrivate(artifact))
    const [before, after] = [lasting(this.items), lasting(items)]
    if (before.length !== after.length || after.some((artifact, at) => artifact !== before[at])) {
      this.file.write(after)
    }
    this.items = items
  }

  #find(id: string, viewer?: Viewer): Artifact {
    const artifact = this.get(id, viewer)
    if (!artifact) throw new StatusError(404, 'Artifact not found')
    return artifact
  }

  async #withContent(artifact: Artifact): Promise<ArtifactWithContent> {
    const read = async (version: ArtifactVersion) => ({
      ...version,
      content: await readPage(this.app.store, version),
    })
    const versions = await Promise.all(artifact.versions.map(read))
    const current = versions.find(({ n }) => n === artifact.currentVersion) ?? versions.at(-1)
    return { ...artifact, versions, content: current?.content ?? '' }
  }
}

function pageOf(text: unknown, kind: ArtifactKind): string {
  if (typeof text !== 'string' || !text.trim()) throw new Error('content is required.')
  // Cleaning takes time, and no text that is so much too long has that much to lose.
  const page = text.length > 4 * MAX_ARTIFACT_BYTES ? text : sanitizeArtifact(text, kind)
  if (Buffer.byteLength(page) > MAX_ARTIFACT_BYTES)
    throw new Error('Artifact is larger than 500 KB per version.')
  return page
}
