/** One prompt, answered by several models side by side. */
import type { ModelRef, ProviderName, Usage } from './models/models.ts'

export const MIN_COMPARED = 2
export const MAX_COMPARED = 4

export interface CompareColumn {
  index: number
  /** The model's id, or "Model A" while names are hidden. The next three are null then. */
  label: string
  model: ModelRef | null
  modelId: string | null
  provider: ProviderName | null
  status: 'running' | 'done' | 'stopped' | 'error'
  text: string
  usage: Usage | null
  startedAt: number
  endedAt: number | null
  /** An error in a column that is still `running`: a restart has cut it off. */
  error: string | null
  /** The column's model has refused or failed, and is asked again in a while. */
  isRetrying: boolean
  elapsedMs: number
}

export interface CompareRun {
  id: string
  chatId: string | null
  prompt: string
  blind: boolean
  blindRevealed: boolean
  voted: boolean
  /** Null before the vote, and after a tie. */
  winnerIndex: number | null
  status: 'running' | 'done'
  createdAt: number
  owner: string | null
  models: CompareColumn[]
}

export const hidesNames = ({ blind, blindRevealed }: Pick<CompareRun, 'blind' | 'blindRevealed'>): boolean =>
  blind && !blindRevealed
