/** What can be found, in the order in which results are shown. */
export const SEARCH_TYPES = ['chat', 'agent', 'file', 'playbook', 'project'] as const

export type SearchType = (typeof SEARCH_TYPES)[number]

/** One thing that was found: a message, an agent, an upload, a playbook or a project. */
export interface SearchResult {
  id: string
  type: SearchType
  title: string
  /** Who wrote the message, the agent's status, the file's MIME type, … */
  subtitle: string
  chatId: string | null
  agentId: string | null
  fileId: string | null
  messageId: string | null
  projectId: string | null
  owner: string | null
  ts: number
  score: number
  snippet: string
}

export interface SearchAnswer {
  results: SearchResult[]
  /** Nothing holds all of the words; these come nearest. */
  isNear: boolean
}
