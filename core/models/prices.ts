import { type ModelInfo, modelKey, type Usage } from '../../common/models/models.ts'
import { clamp } from '../../common/numbers.ts'
import type { CallMeta } from '../usage/ledger.ts'
import type { Models } from './models.ts'

/** A title or a summary is asked for once, and begins like no other request. */
const talkKey = (info: ModelInfo, { kind, agentId, chatId }: CallMeta = {}) =>
  kind ? undefined : `${modelKey(info)} ${agentId ?? chatId}`

/**
 * What a service remembers of a talk costs less. A first answer is read anew, and only the list tells what the next one
 * costs; from then on the bills do.
 */
export function learnPrice({ readingPrices }: Models, info: ModelInfo, usage: Usage, meta?: CallMeta): void {
  const { price } = info
  const talk = talkKey(info, meta)
  if (!talk || !price || !usage.prompt) return
  const paid = (usage.cost - usage.completion * price.completion) / usage.prompt
  const next = readingPrices.get(talk) === undefined ? (price.remembered ?? paid) : paid
  readingPrices.set(talk, clamp(next, 0, price.prompt))
}

/** What this talk's next answer is likely to cost, by the token. */
export function likelyPrice({ readingPrices }: Models, info: ModelInfo, meta?: CallMeta): ModelInfo['price'] {
  const prompt = readingPrices.get(talkKey(info, meta) ?? '')
  return info.price && { ...info.price, ...(prompt !== undefined && { prompt }) }
}
