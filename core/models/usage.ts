import type { Usage } from '../../common/models/models.ts'

export const noUsage = (): Usage => normalizeUsage({})

/** A provider's own figures as a record of ours, still without times. */
export function normalizeUsage(usage: any, chunk?: any): Usage {
  return {
    prompt: usage.prompt_tokens ?? 0,
    completion: usage.completion_tokens ?? 0,
    reasoning: usage.completion_tokens_details?.reasoning_tokens ?? 0,
    cost: usage.cost ?? 0,
    tps: chunk?.timings?.predicted_per_second ?? null,
    durationMs: 0,
    ttftMs: null,
  }
}
