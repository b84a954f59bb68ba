import type { LocalServer } from './models.ts'

/** Why a server lists nothing, when it is for the key. */
export const WANTS_KEY = 'It wants a key.'
export const WANTS_OTHER_KEY = 'It wants another key.'

/** One download of a model to a local server. */
export interface ModelDownload {
  id: string
  server: string
  model: string
  received: number
  total: number
  status: 'downloading' | 'done' | 'error' | 'cancelled'
  message: string
}

export interface InstalledModel {
  name: string
  sizeGb: number | null
  size?: number
  digest?: string
  modified?: string | null
  loaded: boolean
  managed: boolean
}

/** What one local server reports. */
export interface LocalServerListing {
  server: (Pick<LocalServer, 'id' | 'name' | 'url'> & { ollama: boolean }) | null
  managed: boolean
  installed: InstalledModel[]
  totalGb: number
  running: string[]
  down?: boolean
  error?: string
  totalMemGb: number
}

export interface LocalModelsReport {
  servers: LocalServerListing[]
  diskGb: number
  totalMemGb: number
  jobs: ModelDownload[]
}
