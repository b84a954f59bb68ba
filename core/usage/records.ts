import { oneDecimal } from '../../common/numbers.ts'
import type {
  LatencyHistogram,
  LatencyStats,
  UsageBucket,
  UsageDay,
  UsageFigures,
  UsageTotals,
} from '../../common/usage.ts'

/** Upper bounds of the latency buckets in milliseconds; the last one takes everything above, too. */
const HIST_BOUNDS = [100, 250, 500, 1000, 2000, 4000, 8000, 20_000]
const PERCENTILE = 95

export const emptyBucket = (): UsageBucket => ({
  requests: 0,
  prompt: 0,
  completion: 0,
  reasoning: 0,
  cost: 0,
  lastAt: 0,
})

const emptyHistogram = (): LatencyHistogram => ({
  count: 0,
  sumMs: 0,
  maxMs: 0,
  hist: HIST_BOUNDS.map(() => 0),
  sumCompletion: 0,
  sumDurationMs: 0,
  ttftCount: 0,
  ttftSumMs: 0,
  ttftMaxMs: 0,
  ttftHist: HIST_BOUNDS.map(() => 0),
})

export const emptyDay = (): UsageDay => ({
  ...emptyBucket(),
  bySource: {},
  byModel: {},
  latency: emptyHistogram(),
})

/** A figure that a file lacks counts as 0; anything else would spread, and cost the whole ledger at the next start. */
export function addBucket(sum: UsageBucket, added: UsageBucket): void {
  for (const field of ['requests', 'prompt', 'completion', 'reasoning', 'cost'] as const)
    sum[field] = (sum[field] ?? 0) + (added[field] ?? 0)
  sum.lastAt = Math.max(sum.lastAt ?? 0, added.lastAt ?? 0)
}

function addHistogram(sum: LatencyHistogram, added: LatencyHistogram): void {
  for (const field of ['count', 'sumMs', 'sumCompletion', 'sumDurationMs', 'ttftCount', 'ttftSumMs'] as const)
    sum[field] += added[field]
  for (const field of ['maxMs', 'ttftMaxMs'] as const) sum[field] = Math.max(sum[field], added[field])
  for (const field of ['hist', 'ttftHist'] as const)
    for (const [i, count] of added[field].entries()) sum[field][i] += count
}

/** The histogram of one call; empty unless the call has a duration. */
export function latencyOf(completion: number, durationMs: number, ttftMs?: number | null): LatencyHistogram {
  const one = emptyHistogram()
  if (!(durationMs > 0)) return one
  one.count = 1
  one.sumMs = one.maxMs = one.sumDurationMs = durationMs
  one.sumCompletion = completion
  one.hist[bucketOf(durationMs)] = 1
  if (ttftMs == null || !(ttftMs >= 0)) return one
  one.ttftCount = 1
  one.ttftSumMs = one.ttftMaxMs = ttftMs
  one.ttftHist[bucketOf(ttftMs)] = 1
  return one
}

function bucketOf(ms: number): number {
  const bucket = HIST_BOUNDS.findIndex((bound) => ms <= bound)
  return bucket < 0 ? HIST_BOUNDS.length - 1 : bucket
}

/** Adds one day's record, or a single call in the form of one, to another. */
export function addDay(sum: UsageDay, added: UsageDay): void {
  addBucket(sum, added)
  addHistogram(sum.latency, added.latency)
  for (const [kind, source] of Object.entries(added.bySource)) {
    const into = (sum.bySource[kind] ??= { ...emptyBucket(), latency: emptyHistogram() })
    addBucket(into, source)
    addHistogram(into.latency, source.latency)
  }
  for (const [key, model] of Object.entries(added.byModel)) {
    const { provider, id } = model
    const into = (sum.byModel[key] ??= { provider, id, ...emptyBucket(), latency: emptyHistogram() })
    addBucket(into, model)
    addHistogram(into.latency, model.latency)
  }
}

export function figuresOf({ requests, prompt, completion, reasoning, cost }: UsageBucket): UsageFigures {
  return { requests, prompt, completion, reasoning, cost, tokens: prompt + completion }
}

export function totalsOf(record: UsageBucket & { latency: LatencyHistogram }): UsageTotals {
  const latency = latencyStats(record.latency)
  const { ttftCount, ttftAvgMs, ttftP95Ms, ttftMaxMs, tps, sumDurationMs } = latency
  return {
    ...figuresOf(record),
    latency,
    ttft: { count: ttftCount, avgMs: ttftAvgMs, p95Ms: ttftP95Ms, maxMs: ttftMaxMs },
    tps,
    durationMs: sumDurationMs,
  }
}

export function latencyStats(histogram: LatencyHistogram): LatencyStats {
  const { count, sumMs, maxMs, sumCompletion, sumDurationMs, ttftCount, ttftSumMs, ttftMaxMs } = histogram
  return {
    count,
    avgMs: count ? oneDecimal(sumMs / count) : null,
    p95Ms: percentile(histogram.hist, count, maxMs),
    maxMs: count ? maxMs : null,
    ttftCount,
    ttftAvgMs: ttftCount ? oneDecimal(ttftSumMs / ttftCount) : null,
    ttftP95Ms: percentile(histogram.ttftHist, ttftCount, ttftMaxMs),
    ttftMaxMs: ttftMaxMs || null,
    tps: sumCompletion && sumDurationMs ? oneDecimal(sumCompletion / (sumDurationMs / 1000)) : null,
    sumDurationMs,
  }
}

/** The upper bound of the bucket in which the percentile lies. The last one reaches to the slowest call. */
function percentile(hist: number[], count: number, maxMs: number): number | null {
  if (!count) return null
  const needed = Math.ceil((count * PERCENTILE) / 100)
  let sum = 0
  const bound = HIST_BOUNDS.find((_, i) => (sum += hist[i]) >= needed) ?? null
  return bound === HIST_BOUNDS.at(-1) ? Math.max(bound, maxMs) : bound
}
