import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import { DEFAULT_AGENT_MODEL } from '../../common/models/default-model.ts'
import type { KeyReport, LimitReport, LimitTestOptions } from '../../common/models/limit-test.ts'
import { clamp } from '../../common/numbers.ts'
import { redactText } from '../../common/recovery.ts'
import { config } from '../config.ts'
import { routerHeaders } from './providers.ts'

const MAX_TOTAL = 300
const MAX_PARALLEL = 100
const MAX_ERRORS = 6
const MAX_ERROR_TEXT = 200
const REQUEST_TIMEOUT = 120_000
const KEY_TIMEOUT = 15_000

interface Outcome {
  status: number
  ms: number
  error: string
  limits: Record<string, string>
  tokens: number
  cost: number
  provider: string
}

export async function limitTest(app: App, options: LimitTestOptions = {}): Promise<LimitReport> {
  const key = app.store.getSecret('openrouterKey')
  if (!key) throw new Error('OpenRouter is not connected.')
  const { model = DEFAULT_AGENT_MODEL } = options
  await app.models.assertAllowed({ provider: 'openrouter', id: model })
  const total = countUpTo(options.total ?? 60, MAX_TOTAL)
  const parallel = countUpTo(options.parallel ?? 30, MAX_PARALLEL)

  const keyBefore = await readKey(key)
  const startedAt = Date.now()
  const outcomes: Outcome[] = []
  let next = 0
  const work = async () => {
    while (next < total) outcomes.push(await sendOne(key, model, next++))
  }
  await Promise.all(Array.from({ length: parallel }, work))
  const seconds = Math.round((Date.now() - startedAt) / 100) / 10
  return { model, total, parallel, seconds, ...summarise(outcomes), keyBefore, keyAfter: await readKey(key) }
}

const countUpTo = (value: unknown, max: number) => clamp(Math.floor(Number(value)) || 1, 1, max)

async function readKey(key: string): Promise<KeyReport> {
  const reply = await fetch(`${config.openrouterApi}/key`, {
    headers: routerHeaders(key),
    signal: AbortSignal.timeout(KEY_TIMEOUT),
  })
  const { data, error } = safeJson(await reply.text()) ?? {}
  if (!reply.ok || !data) throw new Error(error?.message || `OpenRouter returned ${reply.status}`)
  const { label, is_free_tier, limit, usage, usage_daily, free_model_daily_requests, effective_budget } = data
  return { label, is_free_tier, limit, usage, usage_daily, free_model_daily_requests, effective_budget }
}

async function sendOne(key: string, model: string, number: number): Promise<Outcome> {
  const startedAt = Date.now()
  const outcome: Outcome = { status: 0, ms: 0, error: '', limits: {}, tokens: 0, cost: 0, provider: '' }
  try {
    const reply = await fetch(`${config.openrouterApi}/chat/completions`, {
      method: 'POST',
      headers: routerHeaders(key),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT),
      body: JSON.stringify({
        model,
        messages: [{ role: 'user', content: `Reply with just: ok ${number}` }],
        max_tokens: 64,
        reasoning: { effort: 'minimal' },
        usage: { include: true },
      }),
    })
    const { error, usage, provider = '' } = safeJson(await reply.text()) ?? {}
    outcome.status = reply.status
    outcome.error = [error?.code, error?.message, error?.metadata?.raw].filter(Boolean).join(' ').trim()
    outcome.tokens = (usage?.prompt_tokens ?? 0) + (usage?.completion_tokens ?? 0)
    outcome.cost = usage?.cost ?? 0
    outcome.provider = provider
    for (const [name, value] of reply.headers)
      if (/ratelimit|retry-after/i.test(name)) outcome.limits[name] = value
  } catch (error) {
    outcome.error = errorText(error)
  }
  outcome.error = redactText(outcome.error).slice(0, MAX_ERROR_TEXT)
  outcome.ms = Date.now() - startedAt
  return outcome
}

/** `outcomes` stand in the order in which the requests finished. */
function summarise(outcomes: Outcome[]) {
  const good = outcomes.filter((outcome) => outcome.status === 200)
  const times = good.map((outcome) => outcome.ms).sort((a, b) => a - b)
  const sum = (field: 'tokens' | 'cost') => good.reduce((total, outcome) => total + outcome[field], 0)
  const failures = outcomes.filter((one) => one.error).map((one) => `${one.status}: ${one.error}`)
  const statusCounts: Record<string, number> = {}
  for (const { status } of outcomes) statusCounts[status] = (statusCounts[status] ?? 0) + 1
  return {
    statusCounts,
    rateLimitHeaders: outcomes.find((one) => Object.keys(one.limits).length)?.limits ?? null,
    errors: [...new Set(failures)].slice(0, MAX_ERRORS),
    latencyMs: times.length
      ? {
          p50: times[Math.floor(times.length / 2)],
          p95: times[Math.floor(times.length * 0.95)],
          max: times.at(-1)!,
        }
      : null,
    tokens: sum('tokens'),
    cost: sum('cost'),
    providers: [...new Set(outcomes.map((one) => one.provider).filter(Boolean))],
  }
}
