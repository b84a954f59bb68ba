import type {
  CompletionResult,
  ModelMessage,
  ModelRef,
  ReasoningEffort,
  Usage,
} from '../../common/models/models.ts'
import { explainError, type RecoveryCard } from '../../common/recovery.ts'
import { errorText } from '../../common/text.ts'
import { sleep, unlessStopped } from '../../common/time.ts'
import { hideSecretsInError } from '../system/hide-secrets.ts'
import type { CallMeta } from '../usage/ledger.ts'
import type { ModelError } from './model-error.ts'
import type { Models } from './models.ts'
import { requestAnswer } from './request.ts'

/** A tool definition in the form that models read. */
export interface ModelTool {
  type: 'function'
  function: { name: string; description: string; parameters: Record<string, unknown> }
}

/** What the local agent server reports of a tool that it runs itself. */
export interface ToolProgress {
  toolCallId?: string
  tool?: string
  label?: string
  emoji?: string
  /** "completed" when the tool has finished. */
  status?: string
}

/** Each gets the new piece only. */
export interface AnswerCallbacks {
  onText?(text: string): void
  onReasoning?(text: string): void
  onToolProgress?(event: ToolProgress): void
}

export interface CompleteOptions {
  ref: ModelRef
  /** This very model is meant: nobody stands in for the default model. */
  exact?: boolean
  /** No second attempt, whatever the failure. */
  once?: boolean
  messages: ModelMessage[]
  tools?: ModelTool[]
  maxTokens?: number
  reasoningEffort?: ReasoningEffort
  signal?: AbortSignal
  /** Who makes the call. */
  meta?: CallMeta
  callbacks?: AnswerCallbacks
  /** More fields of the request, such as `temperature` or `response_format`. */
  extraBody?: Record<string, unknown>
  /** Called before each wait for another attempt. */
  onRetry?(card: RecoveryCard): void
}

export interface AttemptOptions extends CompleteOptions {
  callbacks?: AnswerCallbacks & {
    /** With every piece, whatever it holds: the server is at work on the answer. */
    onPiece?(): void
  }
}

/** `ref` is the model that answered. */
export type Completion = CompletionResult & { ref: ModelRef }

const ATTEMPTS = 8
const KEY_REFUSED = 401
/** Calls that failed together do not come back together. */
const SPREAD = { from: 0.7, to: 1.3 }

/** One answer, in as many attempts as it takes; once a caller has heard a word, there is no other attempt. */
export async function complete(models: Models, asked: CompleteOptions): Promise<Completion> {
  const { signal } = asked
  const ref = asked.exact ? asked.ref : await models.resolve(asked.ref, signal)
  const options = { ...asked, ref }
  await unlessStopped(models.assertAllowed(ref), signal)
  for (let attempt = 1; ; attempt++) {
    const watch = new Stopwatch()
    const run: Attempt = (stop = signal, onPiece) =>
      requestAnswer(models, {
        ...options,
        signal: stop,
        callbacks: { ...watch.listen(options.callbacks), onPiece },
      })
    try {
      const answer = await inLine(models, ref, run, signal)
      record(models, options, watch.measure(answer.usage))
      return { ...answer, ref }
    } catch (error) {
      const { status, retryable, retryAfter, usage } = error as Partial<ModelError>
      if (usage) record(models, options, watch.measure(usage))
      if (status === KEY_REFUSED && ref.provider === 'openrouter') void models.app.openrouter.recheck()
      const recovery = explain(models, ref, error, attempt)
      if (signal?.aborted || watch.heard || !retryable || asked.once || attempt === ATTEMPTS) throw error

      const spread = SPREAD.from + (SPREAD.to - SPREAD.from) * Math.random()
      const wait = retryAfter ?? models.retryDelay(attempt - 1) * spread
      recovery.retryAfterMs = recovery.countdownMs = wait
      quietly(() => options.onRetry?.(recovery))
      models.retries++
      await sleep(wait, signal)
    }
  }
}

type Attempt = (signal?: AbortSignal, onPiece?: () => void) => Promise<CompletionResult>

/** Where many ask at once, the person goes first. */
function inLine(models: Models, ref: ModelRef, run: Attempt, signal?: AbortSignal) {
  if (ref.provider === 'openrouter') return models.orGate.run(() => run(), signal)
  return ref.provider === 'local' ? models.localLine(ref).run(run, signal) : run()
}

/** Times one attempt and notices whether the caller has heard anything of it. */
class Stopwatch {
  startedAt = Date.now()
  firstWordAt = 0
  heard = false

  listen({ onText, onReasoning, onToolProgress }: AnswerCallbacks = {}): AnswerCallbacks {
    const word = (callback?: (text: string) => void) => {
      return (text: string) => {
        this.firstWordAt ||= Date.now()
        if (!callback) return
        this.heard = true
        callback(text)
      }
    }
    return {
      onText: word(onText),
      onReasoning: word(onReasoning),
      onToolProgress: (event) => {
        if (!onToolProgress) return
        this.heard = true
        onToolProgress(event)
      },
    }
  }

  measure(usage: Usage): Usage {
    usage.durationMs = Math.max(1, Date.now() - this.startedAt)
    usage.ttftMs = this.firstWordAt ? Math.max(0, this.firstWordAt - this.startedAt) : usage.durationMs
    if (usage.completion) usage.tps = Math.round((usage.completion / usage.durationMs) * 10_000) / 10
    return usage
  }
}

function record({ app }: Models, { ref, meta }: CompleteOptions, usage: Usage): void {
  quietly(() => app.usage.record(ref, usage, meta))
}

function explain({ app }: Models, ref: ModelRef, error: unknown, attempt: number): RecoveryCard {
  const { status, retryAfter } = error as Partial<ModelError>
  const { provider } = ref
  const recovery = explainError({
    message: errorText(hideSecretsInError(app, error)),
    status,
    provider,
    attempt,
    attempts: ATTEMPTS,
    retryAfter,
  })
  if (error instanceof Error) Object.assign(error, { recovery })
  quietly(() => app.events.emit('recovery.explained', { recovery, ref }))
  return recovery
}

/** Whoever only looks on never makes a call fail. */
function quietly(task: () => void): void {
  try {
    task()
  } catch (error) {
    console.error('A model call could not be reported:', error)
  }
}
