import type { LibrarySummary } from '../../common/knowledge.ts'
import { is } from '../../common/shape.ts'
import { dataFile } from '../store/data-file.ts'
import type { Store } from '../store/store.ts'

/** One record of `libraries.json`. The text of its files stands in an index of its own. */
export interface Library extends LibrarySummary {
  /** Of its indexed files together. */
  bytes: number
  /** When each of its paths had last changed, as the last indexing found them. */
  pathTimes: number[]
}

export const NEW_LIBRARY = {
  owner: null,
  enabled: true,
  paths: [],
  fileCount: 0,
  chunkCount: 0,
  lastIndexedAt: null,
  status: 'ready',
  error: '',
  stale: false,
  createdAt: 0,
  bytes: 0,
  pathTimes: [],
} satisfies Partial<Library>

const LIBRARIES = is.list(
  is.record({ id: is.required(is.id), name: is.required(is.text), paths: is.list(is.text) }),
)
const FILE = is.either(LIBRARIES, is.record({ libraries: is.required(LIBRARIES) }))

const file = (store: Store) =>
  dataFile<Library[] | { libraries: Library[] }>(store, 'libraries.json', FILE, () => [])

export function readLibraries(store: Store): Library[] {
  const content = file(store).read()
  return (Array.isArray(content) ? content : content.libraries).map((stored) => {
    const { bytes, pathTimes, ...rest }: Library = { ...NEW_LIBRARY, ...stored }
    // No indexing outlives the program.
    return { ...summaryOf(rest), bytes, pathTimes, status: rest.status === 'error' ? 'error' : 'ready' }
  })
}

export const writeLibraries = (store: Store, libraries: Library[]): void => file(store).write({ libraries })

export function summaryOf(library: LibrarySummary): LibrarySummary {
  const { id, name, owner, enabled, paths, fileCount, chunkCount, lastIndexedAt } = library
  const { status, error, stale, createdAt } = library
  return {
    id,
    name,
    owner,
    enabled,
    paths,
    fileCount,
    chunkCount,
    lastIndexedAt,
    status,
    error,
    stale,
    createdAt,
  }
}
