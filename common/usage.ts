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
  /** The use by owner, then by local date; `__host__` for the host's own calls. */
  days?: Record<string, Record<string, UsageDay>>
  budgetNotified?: Record<string, Record<string, boolean | number>>
}

interface TokenLatency {
  count: number
  avgMs: number | null
  p95Ms: number | null
  maxMs: number | null
}

/** The summary of a histogram; null wherever nothing was measured. */
export interface LatencyStats {
  count: number
  avgMs: number | null
  p95Ms: number | null
  maxMs: number | null
  ttftCount: number
  ttftAvgMs: number | null
  ttftP95Ms: number | null
  ttftMaxMs: number | null
  /** Output tokens per second. */
  tps: number | null
  sumDurationMs: number
}

export interface UsageFigures {
  requests: number
  prompt: number
  completion: number
  reasoning: number
  cost: number
  tokens: number
}

export interface UsageTotals extends UsageFigures {
  latency: LatencyStats
  ttft: TokenLatency
  tps: number | null
  durationMs: number
}

export interface UsageRangeDay extends UsageFigures {
  date: string
  tps: number | null
  p95Ms: number | null
  avgMs: number | null
  ttftP95Ms: number | null
  chatTokens: number
  agentsTokens: number
  tournamentsTokens: number
  otherTokens: number
  bySource: Record<string, UsageBucket>
}

/** What was used in a range of days. */
export interface UsageRange {
  days: number
  /** `YYYY-MM-DD`, like all dates here. */
  start: string
  end: string
  totals: UsageTotals
  byModel: (UsageTotals & { provider: string; id: string })[]
  bySource: (UsageFigures & {
    source: string
    group: SourceGroup
    latency: LatencyStats
    tps: number | null
  })[]
  daily: UsageRangeDay[]
  /** The totals of those days in the range that lie in the month of `end`. */
  monthTotals: { cost: number; tokens: number }
}

/** "$12.40"; from a thousand on without cents: "$1,235". */
export const formatDollars = (amount = 0): string =>
  amount >= 1000 ? `$${Math.round(amount).toLocaleString('en-US')}` : `$${amount.toFixed(2)}`

export type SourceGroup = 'chat' | 'agents' | 'tournaments' | 'other'
