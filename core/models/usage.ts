import type { Usage } from '../../common/models/models.ts'
import { numberOf } from '../../common/numbers.ts'

export const noUsage = (): Usage => normalizeUsage({})

/** A provider's own figures, which some write as texts, as a record of ours. Still without times. */
export function normalizeUsage(usage: any, chunk?: any): Usage {
  return {
    prompt: numberOf(usage.prompt_tokens),
    completion: numberOf(usage.completion_tokens),
    reasoning: numberOf(usage.completion_tokens_details?.reasoning_tokens),
    cost: numberOf(usage.cost),
    tps: chunk?.timings?.predicted_per_second ?? null,
    durationMs: 0,
    ttftMs: null,
  }
}
