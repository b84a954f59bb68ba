/**
 * The one order of models for every feature that tries again after a failure. No paid model is ever on it.
 *
 * Whoever walks it takes the rungs in order until one gives something usable, keeps the failures on the way
 * to itself, and ends at once when it is stopped.
 */
import type { App } from '../../common/app.ts'
import { DEFAULT_MODEL, DEFAULT_MODEL_LABEL } from '../../common/models/default-model.ts'
import { type ModelMessage, type ModelRef, modelKey } from '../../common/models/models.ts'
import type { CompleteOptions } from './complete.ts'
import { shortenedFor } from './fit-request.ts'
import { ModelError } from './model-error.ts'
import { fallbacks, type LadderRung, localRungOf } from './stand-in.ts'
import { longerStump, wholeReply } from './whole-reply.ts'

export type { LadderRung }

/** The first try and three more go to the same model, so a rung is known by its position alone. */
const FIRST_RUNGS = 4

/** A new list of four to seven rungs. Never fails. What a local model has begun, no other model goes on with. */
export async function modelLadder(app: App, begun?: ModelRef): Promise<LadderRung[]> {
  const { rungs, standIn } =
    begun?.provider === 'local' ? { rungs: [], standIn: localRungOf(begun) } : await fallbacks(app.models)
  const first = standIn ?? { ref: DEFAULT_MODEL, label: DEFAULT_MODEL_LABEL }
  return [...Array.from({ length: FIRST_RUNGS }, () => structuredClone(first)), ...rungs]
}

export interface LadderRun {
  ladder: LadderRung[]
  signal?: AbortSignal
  chatId?: string | null
  owner?: string | null
  /** Hears why a model is asked again later, and nothing once it has answered. */
  onWait?(said?: string): void
}

/**
 * Gives each rung in turn to `attempt`, until that returns something. When none is left it fails with the
 * last failure, and at once when the run is stopped.
 */
export async function walkLadder<Value>(
  { ladder, signal }: LadderRun,
  attempt: (rung: LadderRung) => Promise<Value | null | undefined>,
): Promise<Value> {
  let failure: unknown = new Error('no model answered')
  // Models not to ask again: their call has waited minutes, or was told that waiting is no use.
  const down = new Set<string>()
  for (const rung of ladder) {
    if (signal?.aborted) throw new Error('Stopped')
    if (down.has(modelKey(rung.ref))) continue
    try {
      const value = await attempt(rung)
      if (value != null) return value
      failure = new Error('no model gave a usable reply')
    } catch (error) {
      if (signal?.aborted) throw error
      if (error instanceof ModelError && error.retryable) down.add(modelKey(rung.ref))
      failure = error
    }
  }
  throw failure
}

interface RungRequest
  extends Pick<CompleteOptions, 'maxTokens' | 'reasoningEffort' | 'extraBody' | 'isPatient'> {
  /** One message of the user, or a whole conversation. */
  prompt: string | CompleteOptions['messages']
  /** What the usage ledger files the request under. */
  kind: string
}

/** One rung's reply, trimmed. Fails where that is a stump or an excuse. */
export async function askRung(
  app: App,
  { signal, chatId, owner, onWait }: LadderRun,
  { ref }: LadderRung,
  { prompt, kind, reasoningEffort, maxTokens, ...request }: RungRequest,
): Promise<string> {
  const messages: ModelMessage[] = typeof prompt === 'string' ? [{ role: 'user', content: prompt }] : prompt
  const ask = (maxTokens?: number) => {
    let hasWaited = false
    const answer = app.models.complete({
      ...request,
      ref,
      maxTokens,
      messages,
      // Most of a long text is better than none of it.
      remake: async () => ({
        messages: shortenedFor(app.models.window(await app.models.info(ref)), messages),
      }),
      reasoningEffort,
      meta: { chatId, kind, ...(owner && { owner }) },
      signal,
      onRetry({ said }) {
        hasWaited = true
        onWait?.(said)
      },
    })
    return answer.finally(() => hasWaited && onWait?.())
  }
  const answer = await ask(maxTokens)
  const usedUp = answer.shortfall === 'length' && !!maxTokens && answer.usage.completion >= maxTokens
  // Thoughts may have taken the room of the reply.
  return wholeReply(usedUp ? await ask(2 * maxTokens) : answer)
}

interface LadderCall<Value> extends RungRequest {
  /** What is kept of a reply, which comes trimmed. With nothing, the next rung is asked. A stump has no rung. */
  read(reply: string, rung?: LadderRung): Value | null | undefined
}

/** The same request to rung after rung. Where every reply is cut off, the longest counts. Fails like `walkLadder`. */
export async function callLadder<Value>(
  app: App,
  run: LadderRun,
  { read, ...request }: LadderCall<Value>,
): Promise<Value> {
  let stump = ''
  try {
    return await walkLadder<Value>(run, async (rung) => {
      const reply = askRung(app, run, rung, request)
      reply.catch((error) => (stump = longerStump(stump, error)))
      return read(await reply, rung)
    })
  } catch (error) {
    const value = stump && !run.signal?.aborted ? read(stump) : undefined
    if (value == null) throw error
    return value
  }
}
