import type { ModelInfo } from '../../common/models/models.ts'

const DEFAULT_WINDOW = 32_768
const MAX_RESERVE = 8192
const RESERVE_SHARE = 4

/** A model's window, and the part of it that stays free for the answer. */
export function windowOf({ context }: Pick<ModelInfo, 'context'>): { window: number; reserve: number } {
  const window = context || DEFAULT_WINDOW
  return { window, reserve: Math.min(MAX_RESERVE, Math.floor(window / RESERVE_SHARE)) }
}

/** The tokens that the messages of a request may take. */
export function roomOf(info: Pick<ModelInfo, 'context'>, extraTokens = 0): number {
  const { window, reserve } = windowOf(info)
  return window - reserve - extraTokens
}
