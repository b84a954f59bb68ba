export const ENTRY_KINDS = ['document', 'image', 'pdf', 'code', 'folder', 'other'] as const
export type EntryKind = (typeof ENTRY_KINDS)[number]

/** A file or folder of this PC, as Find Files knows it. */
export interface FileIndexEntry {
  path: string
  name: string
  /** The name in lower case. */
  lower: string
  ext: string
  kind: EntryKind
  size: number
  mtime: number
}

export interface FileIndexHit extends FileIndexEntry {
  folder: string
  /** How well the name fits; only a search has it. */
  score?: number
}

/** What the last build has come across. */
export interface FileIndexProgress {
  /** Files that were indexed, and folders that could not be listed. */
  scanned: number
  dirs: number
  files: number
  skipped: number
  denied: number
  /** The folder that is being listed. */
  current: string
  /** How many entries the list has; 0 until a build has ended. */
  entries: number
}

export interface FileIndexStatus {
  state: 'idle' | 'scanning' | 'paused' | 'done' | 'error' | 'stopped'
  /** A build is under way, also while it is paused. */
  scanning: boolean
  roots: string[]
  entries: number
  /** There are more files than the list may hold. */
  capped: boolean
  savedAt: number | null
  progress: FileIndexProgress
  denied: number
  /** The last folder or file that could not be read. */
  lastDenied: string | null
  error: string | null
}
