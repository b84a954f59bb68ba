import type { LocalServer, ModelInfo, ModelRef } from './models.ts'

/** Why a server lists nothing, when it is for the key. */
export const WANTS_KEY = 'It wants a key.'
export const WANTS_OTHER_KEY = 'It wants another key.'

/** The window that an Ollama is asked for. By itself it gives an ordinary PC 4,096 tokens. */
export const OLLAMA_CONTEXT = 16_384
/** The window of a server which names none. */
export const LOCAL_CONTEXT = 32_768

/** Some servers call a model by the path of its file. */
export const nameOfLocal = (id: string): string =>
  /\.gguf$/i.test(id) || /^([a-z]:)?[\\/]/i.test(id) ? id.split(/[\\/]/).at(-1)! : id

/** The chats' own model where it stands in for others, or `other` where only that takes tools: agents need them. */
export function ableLocal(listed: ModelInfo[], own: ModelRef, other?: ModelRef): ModelRef {
  const lacksTools = ({ id, server }: ModelRef) =>
    listed.find((model) => model.id === id && (!server || model.server === server))?.tools === false
  return other && lacksTools(own) && !lacksTools(other) ? other : own
}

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
  /** The model only turns texts into numbers: no chat can use it. */
  embeds?: boolean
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
