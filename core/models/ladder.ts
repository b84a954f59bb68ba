/**
 * The one order of models for every feature that tries again after a failure. No paid model is ever on it.
 *
 * Whoever walks it takes the rungs in order until one gives something usable, keeps the failures on the way
 * to itself, and ends at once when it is stopped.
 */
import type { App } from '../../common/app.ts'
import { DEFAULT_MODEL, DEFAULT_MODEL_LABEL } from '../../common/models/default-model.ts'
import { isTooDeep } from '../../common/shape.ts'
import { fallbacks, type LadderRung } from './stand-in.ts'

export type { LadderRung }

/** The first try and three more go to the same model, so a rung is known by its position alone. */
const FIRST_RUNGS = 4
const MAX_TOKENS = 12_000
/** Up to here a reply is too short to be the text that was asked for. */
const TOO_SHORT = 20

/** A new list of four to seven rungs. Never fails. */
export async function modelLadder(app: App): Promise<LadderRung[]> {
  const { rungs, standIn } = await fallbacks(app.models)
  const first = standIn ?? { ref: DEFAULT_MODEL, label: DEFAULT_MODEL_LABEL }
  return [...Array.from({ length: FIRST_RUNGS }, () => structuredClone(first)), ...rungs]
}

export interface LadderRun {
  ladder: LadderRung[]
  signal?: AbortSignal
  chatId?: string | null
}

export interface AskOptions {
  maxTokens?: number
  want?: 'json' | 'text'
}

/**
 * One prompt down the ladder: a record or a list, with `want: 'text'` also a text; nothing when no rung gave
 * one. Fails only when the run is stopped.
 */
export async function ask(
  app: App,
  { ladder, signal, chatId }: LadderRun,
  prompt: string,
  { maxTokens = MAX_TOKENS, want = 'json' }: AskOptions = {},
): Promise<unknown> {
  for (const { ref } of ladder) {
    if (signal?.aborted) throw new Error('Stopped')
    try {
      const { content } = await app.models.complete({
        ref,
        messages: [{ role: 'user', content: prompt }],
        maxTokens,
        reasoningEffort: 'medium',
        signal,
        meta: { chatId, kind: 'fan-out' },
      })
      const text = content.trim()
      const answer = want === 'text' && text.length > TOO_SHORT ? text : jsonOf(text)
      if (answer) return answer
    } catch (error) {
      if (signal?.aborted) throw error
    }
  }
}

/** The record in a model's reply, else the list: so a list of one record reads as that record. */
export const jsonOf = (reply: string | null | undefined) => firstJson(reply, ['{}', '[]'])

/** The list in a model's reply, else the record. */
export const parseJsonLoose = (reply: string | null | undefined) => firstJson(reply, ['[]', '{}'])

function firstJson(reply: string | null | undefined, brackets: string[]): object | undefined {
  const text = (reply ?? '').replace(/```(json)?/gi, '')
  for (const [open, close] of brackets) {
    const from = text.indexOf(open)
    if (from < 0) continue
    try {
      const value = JSON.parse(text.slice(from, text.lastIndexOf(close) + 1))
      if (!isTooDeep(value)) return value
    } catch {}
  }
}
