import type { LibrarySource } from './chats/messages.ts'

export type LibraryStatus = 'ready' | 'indexing' | 'error'

/** Folders and files whose passages come with the questions that they fit. */
export interface LibrarySummary {
  id: string
  name: string
  owner: string | null
  enabled: boolean
  /** As the person gave them. */
  paths: string[]
  fileCount: number
  chunkCount: number
  lastIndexedAt: number | null
  status: LibraryStatus
  /** Empty when all went well. A library can be ready and still have left files out. */
  error: string
  stale: boolean
  createdAt: number
}

export type IndexResult = Pick<LibrarySummary, 'id' | 'fileCount' | 'chunkCount' | 'status' | 'error'>

/** Lines of a file as it is now. */
export type LibraryPassage = Omit<LibrarySource, 'libraryName' | 'score'>

/** How models and people cite it: "notes.md:36-75". */
export const placeOf = ({ rel, file, startLine, endLine }: LibraryPassage): string =>
  `${rel || file}:${startLine}-${endLine}`

declare module './events.ts' {
  interface ServerEvents {
    'library.updated': { id: string; owner?: string; fileCount?: number; chunkCount?: number }
    'library.indexing': { id: string; owner?: string; status: LibraryStatus }
  }
}
