/** Counters of model calls. "Tokens" in any total means prompt plus completion. */
export interface UsageBucket {
  requests: number
  prompt: number
  completion: number
  reasoning: number
  cost: number
  lastAt: number
}

export interface LatencyHistogram {
  count: number
  sumMs: number
  maxMs: number
  hist: number[]
  sumCompletion: number
  sumDurationMs: number
  ttftCount: number
  ttftSumMs: number
  ttftMaxMs: number
  ttftHist: number[]
}

export interface ModelUsage extends UsageBucket {
  provider: string
  id: string
}

export interface UsageDay extends UsageBucket {
  bySource: Record<string, UsageBucket & { latency: LatencyHistogram }>
  byModel: Record<string, ModelUsage & { latency: LatencyHistogram }>
  latency: LatencyHistogram
}

/** Everything the usage ledger knows. */
export interface UsageSnapshot {
  since: number
  backfilled: boolean
  total: UsageBucket
  models: Record<string, ModelUsage>
  chats: Record<string, { self: UsageBucket; agents: UsageBucket }>
  swarms: Record<string, UsageBucket>
  /** By owner, then by local date; `__host__` for the host's own calls. */
  days?: Record<string, Record<string, UsageDay>>
  budgetNotified?: Record<string, Record<string, boolean>>
}
