import { errorText } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import type { CompletionResult, ProviderName, Shortfall, Usage } from '../../common/models/models.ts'
import { recordOf } from '../../common/records.ts'
import { isUrgent } from '../system/background.ts'
import type { AnswerCallbacks, AttemptOptions } from './complete.ts'
import { ModelError } from './model-error.ts'
import { mergeReasoningDetails } from './reasoning-details.ts'
import { failureIn, isPassing, wordsOf } from './reported-failure.ts'
import { ThoughtSplitter } from './thoughts.ts'
import { ToolCalls } from './tool-calls.ts'
import { normalizeUsage, noUsage } from './usage.ts'
import type { WindowReading } from './window.ts'

/** A piece of the stream: an object, or JSON still to be read. */
export interface AnswerEvent {
  event: string
  data: unknown
}

/** An answer, with what its server told of its own pace. */
type ReadAnswer = CompletionResult & { reading?: WindowReading }

/** Reads one streamed answer and hands on its text as it comes. */
export async function readAnswer(
  provider: ProviderName,
  stream: AsyncIterable<AnswerEvent[]>,
  callbacks: NonNullable<AttemptOptions['callbacks']>,
  signal?: AbortSignal,
): Promise<ReadAnswer> {
  const answer = new StreamedAnswer(provider, callbacks)
  try {
    for await (const events of stream) {
      for (const event of events) {
        if (signal?.aborted) throw new Error('aborted')
        answer.take(event)
        // A failure is no piece of an answer.
        callbacks.onPiece?.()
      }
      if (answer.closed) break
    }
    return answer.finish()
  } catch (error) {
    const { usage } = answer
    if (error instanceof ModelError) error.usage ??= usage
    if (error instanceof ModelError || signal?.aborted) throw error
    throw new ModelError(`${provider} stream failed: ${errorText(error)}`, {
      // An agent goes on once a local server that was closed is back. The local agent server has worked with tools.
      retryable: provider === 'openrouter' || (provider === 'local' && !isUrgent()),
      usage,
    })
  }
}

class StreamedAnswer {
  provider: ProviderName
  callbacks: AnswerCallbacks
  content = ''
  reasoning = ''
  details: unknown[] = []
  calls = new ToolCalls()
  usage: Usage | undefined
  reading: WindowReading | undefined
  finishReason: string | null = null
  /** The server has said that nothing more will come. */
  closed = false
  #text = new ThoughtSplitter(this)

  constructor(provider: ProviderName, callbacks: AnswerCallbacks) {
    this.provider = provider
    this.callbacks = callbacks
  }

  take({ event, data }: AnswerEvent): void {
    if (data === '[DONE]') this.closed = true
    const chunk = this.closed ? undefined : safeJson<any>(data, null)
    if (chunk?.usage) this.usage = normalizeUsage(chunk.usage, chunk)
    if (chunk?.timings?.prompt_n)
      this.reading = { readAnew: chunk.timings.prompt_n, readMs: chunk.timings.prompt_ms }
    if (event === 'error') this.fail(chunk?.error ?? chunk ?? data)
    if (!chunk) return
    if (event === 'hermes.tool.progress') {
      this.callbacks.onToolProgress?.(chunk)
      return
    }
    const failure = failureIn(chunk)
    if (failure) this.fail(failure)
    const choice = chunk.choices?.[0]
    if (!choice) return

    const delta = choice.delta ?? choice.message ?? {}
    const thought = delta.reasoning || delta.reasoning_content
    if (thought) {
      this.#text.areTold()
      this.think(thought)
    }
    if (Array.isArray(delta.reasoning_details)) this.details.push(...delta.reasoning_details)
    // Some services put a refusal beside the text, which is empty then.
    for (const words of [delta.content, delta.refusal]) if (words) this.#text.hear(words)
    for (const fragment of delta.tool_calls ?? []) this.calls.add(fragment)
    this.finishReason = choice.finish_reason ?? this.finishReason
  }

  say(text: string): void {
    this.content += text
    this.callbacks.onText?.(text)
  }

  think(text: string): void {
    this.reasoning += text
    this.callbacks.onReasoning?.(text)
  }

  wereThoughts(): void {
    this.reasoning = this.content
    this.content = ''
    this.callbacks.onTextWasThought?.()
  }

  fail(failure: unknown): never {
    const status = Number(recordOf(failure).code) || undefined
    throw new ModelError(`${this.provider}: ${wordsOf(failure)}`, {
      status,
      retryable: isPassing(failure),
      hasBegun: !!(this.content || this.reasoning),
    })
  }

  finish(): ReadAnswer {
    const { provider, usage, finishReason, reading } = this
    // Half an answer would otherwise count as a whole one.
    if (!this.closed && !finishReason && !usage) throw new Error('it ended in the middle of the answer')
    this.#text.end()
    const { content, reasoning } = this
    const toolCalls = this.calls.list()
    if (provider === 'openrouter' && !content && !reasoning && !toolCalls.length) {
      throw new ModelError('openrouter returned an empty reply', { retryable: true })
    }
    const answer = { content, reasoning, toolCalls, finishReason }
    return {
      ...answer,
      reasoningDetails: mergeReasoningDetails(this.details),
      usage: usage ?? noUsage(),
      shortfall: shortfallOf(answer),
      reading,
    }
  }
}

function shortfallOf({
  content,
  toolCalls,
  finishReason,
}: Pick<CompletionResult, 'content' | 'toolCalls' | 'finishReason'>): Shortfall | undefined {
  if (finishReason === 'length') return 'length'
  if (finishReason === 'content_filter') return 'filter'
  if (!content.trim() && !toolCalls.length) return 'empty'
}
