import type { Attachment } from '../../common/chats/messages.ts'
import { type CompareColumn, type CompareRun, hidesNames } from '../../common/compare.ts'
import { nameOfLocal } from '../../common/models/local-models.ts'
import type { ModelMessage, ModelRef, ReasoningEffort } from '../../common/models/models.ts'
import type { Run } from '../studies/run.ts'

const LETTERS = 'ABCD'
const INTERRUPTED = 'Interrupted by a restart.'
/** A provider's words tell the model, or at least where it runs. */
const HIDDEN_ERROR = 'This model failed. The reason is shown after your vote.'

export interface Column
  extends Pick<CompareColumn, 'status' | 'text' | 'usage' | 'startedAt' | 'endedAt' | 'error'> {
  model: ModelRef
}

export interface Compare extends Omit<CompareRun, 'models'>, Omit<Run, keyof CompareRun> {
  models: Column[]
  attachments?: Attachment[]
  /** Only while its calls run in this process. */
  calls?: Calls
}

interface Calls {
  messages: ModelMessage[]
  /** Only an effort that was chosen for this compare. */
  reasoningEffort?: ReasoningEffort
  /** One for each column. */
  streams: Stream[]
}

interface Stream {
  stopper: AbortController
  isRetrying?: boolean
  /** How much of the column's text the windows have. */
  sent: number
  /** Runs while there is more text to send. */
  timer?: NodeJS.Timeout
}

/** The part of a run that may leave the core. */
export function publicRun(run: Compare): CompareRun {
  const { id, chatId, prompt, blind, blindRevealed, voted, winnerIndex, status, createdAt, owner } = run
  const models = run.models.map((column, index) => publicColumn(run, column, index))
  return { id, chatId, prompt, blind, blindRevealed, voted, winnerIndex, status, createdAt, owner, models }
}

function publicColumn(run: Compare, column: Column, index: number): CompareColumn {
  const { status, startedAt, endedAt } = column
  const model = hidesNames(run) ? null : column.model
  const error = !model && status === 'error' ? HIDDEN_ERROR : column.error
  return {
    ...column,
    index,
    label: model ? nameOfLocal(model.id) : `Model ${LETTERS[index]}`,
    model,
    modelId: model?.id ?? null,
    provider: model?.provider ?? null,
    error: status === 'running' && !run.calls ? INTERRUPTED : error,
    isRetrying: !!run.calls?.streams[index].isRetrying,
    elapsedMs: (endedAt ?? Date.now()) - startedAt,
  }
}
