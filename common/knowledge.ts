import type { LibrarySource } from './chats/messages.ts'
import { baseName } from './files.ts'

export type LibraryStatus = 'ready' | 'indexing' | 'error'

/** Folders and files whose passages come with the questions that they fit. */
export interface LibrarySummary {
  id: string
  name: string
  owner: string | null
  enabled: boolean
  /** The folders and files as the person gave them. */
  paths: string[]
  fileCount: number
  chunkCount: number
  lastIndexedAt: number | null
  status: LibraryStatus
  /** What went wrong, if anything did. A library can be ready and still have left files out. */
  error: string
  stale: boolean
  createdAt: number
}

export type IndexResult = Pick<LibrarySummary, 'id' | 'fileCount' | 'chunkCount' | 'status' | 'error'>

/** Lines of a file as it is now. */
export type LibraryPassage = Omit<LibrarySource, 'libraryName' | 'score'>

/** How models and people cite a passage: "notes.md:36-75". */
export const placeOf = ({ rel, file, startLine, endLine }: LibraryPassage): string =>
  `${rel || file}:${startLine}-${endLine}`

const LINES =
  /^[^\p{L}\p{N}]{0,4}(?:(?:lines?|Zeilen?|lignes?|líneas?|L)\.?\s*)?(\d+)(?:\s*(?:[-–—]|to|bis)\s*L?(\d+))?/iu

/** The passages that an answer names, by their file and, where it says so, their lines. */
export function citedPassages<Source extends LibraryPassage>(answer: string, sources: Source[]): Source[] {
  return sources.filter(({ rel, file, startLine, endLine }) => {
    const path = rel || file
    const hasNamesake = sources.some((other) => other.rel !== rel && baseName(other.rel) === baseName(path))
    const name = hasNamesake ? path : baseName(path)
    return answer
      .split(name)
      .slice(1)
      .some((after) => {
        const [, first, last = first] = LINES.exec(after) ?? []
        if (!first) return true
        // Neighbouring passages share some lines.
        const shared = Math.min(endLine, Number(last)) - Math.max(startLine, Number(first)) + 1
        return shared * 2 > Number(last) - Number(first) + 1
      })
  })
}
