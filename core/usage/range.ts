import { addDays, localDate, monthOf } from '../../common/dates.ts'
import { clamp } from '../../common/numbers.ts'
import type {
  SourceGroup,
  UsageBucket,
  UsageDay,
  UsageRange,
  UsageRangeDay,
  UsageSnapshot,
} from '../../common/usage.ts'
import { addDay, emptyDay, figuresOf, latencyStats, totalsOf } from './records.ts'

export const MAX_DAYS = 90
const DEFAULT_DAYS = 30

const GROUPS: Record<string, SourceGroup> = {
  chat: 'chat',
  agents: 'agents',
  swarms: 'agents',
  planner: 'agents',
  tournament: 'tournaments',
  'fan-out': 'tournaments',
  fan_out: 'tournaments',
  'focus-group': 'tournaments',
  focus_group: 'tournaments',
}

const sourceGroup = (kind: string) => GROUPS[kind.toLowerCase()] ?? 'other'

/** The newest date that any of these owners has a record of, but for those of a clock that ran ahead for a while. */
function latestDate(days: Record<string, UsageDay>[]): string | undefined {
  const dates = days
    .flatMap((byDate) => Object.keys(byDate))
    .filter((date) => /^\d{4}-\d\d-\d\d$/.test(date))
    .sort()
  // A flight to the west may take the person back by a day.
  const tomorrow = addDays(localDate(), 1)
  return dates.findLast((date) => date <= tomorrow) ?? dates.at(-1)
}

/** Sums up the last days that have records, of one owner or of all. */
export function usageRange(
  { days: byOwner = {} }: UsageSnapshot,
  wanted?: unknown,
  owner?: string | null,
): UsageRange {
  const days = clamp(Math.trunc(Number(wanted) || DEFAULT_DAYS), 1, MAX_DAYS)
  const records = owner ? [byOwner[owner] ?? {}] : Object.values(byOwner)
  const end = latestDate(records) || localDate()
  const start = addDays(end, 1 - days)

  const sum = emptyDay()
  const daily: UsageRangeDay[] = []
  const monthTotals = { cost: 0, tokens: 0 }
  for (let passed = 0; passed < days; passed++) {
    const date = addDays(start, passed)
    const day = emptyDay()
    for (const record of records) if (record[date]) addDay(day, record[date])
    addDay(sum, day)
    daily.push(dailyEntry(date, day))
    if (monthOf(date) !== monthOf(end)) continue
    monthTotals.cost += day.cost
    monthTotals.tokens += day.prompt + day.completion
  }

  const byModel = Object.values(sum.byModel).map((model) => ({
    provider: model.provider,
    id: model.id,
    ...totalsOf(model),
  }))
  const bySource = Object.entries(sum.bySource).map(([source, record]) => {
    const latency = latencyStats(record.latency)
    return { source, group: sourceGroup(source), ...figuresOf(record), latency, tps: latency.tps }
  })
  return {
    days,
    start,
    end,
    totals: totalsOf(sum),
    byModel: byModel.sort(mostTokensFirst),
    bySource: bySource.sort(mostTokensFirst),
    daily,
    monthTotals,
  }
}

const mostTokensFirst = (a: { tokens: number }, b: { tokens: number }) => b.tokens - a.tokens

function dailyEntry(date: string, day: UsageDay): UsageRangeDay {
  const { tps, p95Ms, avgMs, ttftP95Ms } = latencyStats(day.latency)
  const tokens: Record<SourceGroup, number> = { chat: 0, agents: 0, tournaments: 0, other: 0 }
  const bySource: Record<string, UsageBucket> = {}
  for (const [kind, { latency, ...bucket }] of Object.entries(day.bySource)) {
    bySource[kind] = bucket
    tokens[sourceGroup(kind)] += bucket.prompt + bucket.completion
  }
  return {
    date,
    ...figuresOf(day),
    tps,
    p95Ms,
    avgMs,
    ttftP95Ms,
    chatTokens: tokens.chat,
    agentsTokens: tokens.agents,
    tournamentsTokens: tokens.tournaments,
    otherTokens: tokens.other,
    bySource,
  }
}
