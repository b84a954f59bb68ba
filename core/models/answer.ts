import type { CompletionResult, ProviderName, Usage } from '../../common/models/models.ts'
import { errorText } from '../../common/text.ts'
import type { AnswerCallbacks, AttemptOptions } from './complete.ts'
import { ModelError } from './model-error.ts'
import { mergeReasoningDetails } from './reasoning-details.ts'
import { failureIn, isPassing, wordsOf } from './reported-failure.ts'
import { readSSE, type StreamEvent } from './sse.ts'
import { ToolCalls } from './tool-calls.ts'
import { normalizeUsage, noUsage } from './usage.ts'

/** Reads one streamed answer and hands on its text as it comes. */
export async function readAnswer(
  provider: ProviderName,
  body: AsyncIterable<Uint8Array>,
  callbacks: NonNullable<AttemptOptions['callbacks']>,
  signal?: AbortSignal,
): Promise<CompletionResult> {
  const answer = new StreamedAnswer(provider, callbacks)
  try {
    for await (const events of readSSE(body)) {
      for (const event of events) {
        if (signal?.aborted) throw new Error('aborted')
        callbacks.onPiece?.()
        answer.take(event)
      }
      if (answer.closed) break
    }
    return answer.finish()
  } catch (error) {
    const { usage } = answer
    if (error instanceof ModelError) error.usage ??= usage
    if (error instanceof ModelError || signal?.aborted) throw error
    throw new ModelError(`${provider} stream failed: ${errorText(error)}`, {
      retryable: provider === 'openrouter',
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
  finishReason: string | null = null
  /** The server has said that nothing more will come. */
  closed = false
  /** Inside a think block of the text. */
  thinking = false

  constructor(provider: ProviderName, callbacks: AnswerCallbacks) {
    this.provider = provider
    this.callbacks = callbacks
  }

  take({ event, data }: StreamEvent): void {
    if (data === '[DONE]') this.closed = true
    const chunk = this.closed ? undefined : parse(data)
    if (chunk?.usage) this.usage = normalizeUsage(chunk.usage, chunk)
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
    if (thought) this.think(thought)
    if (Array.isArray(delta.reasoning_details)) this.details.push(...delta.reasoning_details)
    if (delta.content) this.hear(delta.content)
    for (const fragment of delta.tool_calls ?? []) this.calls.add(fragment)
    this.finishReason = choice.finish_reason ?? this.finishReason
  }

  /** Some local models leave their thinking in the text, between <think> and </think>. */
  hear(fragment: string): void {
    for (let rest = fragment; rest; ) {
      const tag = this.thinking ? '</think>' : '<think>'
      const at = rest.indexOf(tag)
      const piece = at < 0 ? rest : rest.slice(0, at)
      if (piece && this.thinking) this.think(piece)
      else if (piece) this.say(piece)
      if (at < 0) return
      this.thinking = !this.thinking
      rest = rest.slice(at + tag.length)
    }
  }

  say(text: string): void {
    this.content += text
    this.callbacks.onText?.(text)
  }

  think(text: string): void {
    this.reasoning += text
    this.callbacks.onReasoning?.(text)
  }

  fail(failure: unknown): never {
    throw new ModelError(`${this.provider}: ${wordsOf(failure)}`, { retryable: isPassing(failure) })
  }

  finish(): CompletionResult {
    const { provider, content, reasoning, usage, finishReason } = this
    // Half an answer would otherwise count as a whole one.
    if (!this.closed && !finishReason && !usage) throw new Error('it ended in the middle of the answer')
    const toolCalls = this.calls.list()
    if (provider === 'openrouter' && !content && !reasoning && !toolCalls.length) {
      throw new ModelError('openrouter returned an empty reply', { retryable: true })
    }
    const reasoningDetails = mergeReasoningDetails(this.details)
    return { content, reasoning, reasoningDetails, toolCalls, usage: usage ?? noUsage(), finishReason }
  }
}

function parse(data: string): any {
  try {
    return JSON.parse(data)
  } catch {}
}
