import { appendFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { localDate, monthOf } from '../../common/dates.ts'
import type { ModelRef, Usage } from '../../common/models/models.ts'
import { oneDecimal } from '../../common/numbers.ts'
import { isInherited } from '../../common/records.ts'
import type { UsageBucket, UsageRange, UsageSnapshot } from '../../common/usage.ts'
import type { EventHub } from '../events/hub.ts'
import { readData } from '../store/data-file.ts'
import { writeAtomic } from '../store/json.ts'
import type { Store } from '../store/store.ts'
import { savedRuns } from './backfill.ts'
import { addSavedChanges, type Changes, type Ledger } from './changes-file.ts'
import { MAX_DAYS, usageRange } from './range.ts'
import { addBucket, addDay, emptyBucket, emptyDay, latencyOf } from './records.ts'
import { SAVED_USAGE } from './shape.ts'

const FLUSH_DELAY = 2000
/** How large the file of changes may grow beside the whole one, before that is written anew. */
const CHANGES_SHARE = 1 / 2
const WARN_AT = [80, 100] as const
/** Under this name stand the days of the host's own calls. */
const HOST = '__host__'

/** Who made a model call. */
export interface CallMeta {
  /** Names the feature; without one it is "agents", "chat" or "other", by the ids given. */
  kind?: string
  chatId?: string | null
  agentId?: string | null
  swarmId?: string | null
  owner?: string | null
  /** The local date (`YYYY-MM-DD`) or else the time to count it under; now when absent. */
  date?: string
  at?: number
  ts?: number
  /** For calls whose usage does not say. */
  durationMs?: number
  ttftMs?: number | null
}

/** What a local server reads while the person types. */
export const READ_AHEAD = 'read-ahead'

const emptyLedger = (): Ledger => ({
  since: Date.now(),
  backfilled: false,
  total: emptyBucket(),
  models: {},
  chats: {},
  swarms: {},
  days: {},
  budgetNotified: {},
})

const nothingChanged = () => ({
  models: new Set<string>(),
  chats: new Set<string>(),
  swarms: new Set<string>(),
  days: {} as Ledger['days'],
})

/** Counts the tokens, cost and latency of every model call. */
export class UsageLedger {
  store: Store
  events: EventHub
  file: string
  data: Ledger
  /** What the next flush has to tell and to save. */
  changed = nothingChanged()
  timer: NodeJS.Timeout | undefined
  #changesFile: string
  /** Characters that still go into the file of changes. */
  #roomForChanges = 0

  constructor(store: Store, events: EventHub) {
    this.store = store
    this.events = events
    this.file = join(store.dir, 'usage.json')
    this.#changesFile = join(store.dir, 'usage-changes.jsonl')
    this.data = emptyLedger()
    const saved = readData<Partial<UsageSnapshot>>(store, this.file, SAVED_USAGE)
    if (saved?.models) {
      Object.assign(this.data, saved)
      addSavedChanges(this.data, this.#changesFile)
      this.#prune()
    } else {
      this.#buildFromHistory()
    }
  }

  /** Counts one model call. */
  record(ref: Partial<ModelRef>, usage: Partial<Usage>, meta: CallMeta = {}): void {
    // The message that comes next counts all of it, and so would each minute of typing.
    if (meta.kind === READ_AHEAD) return
    const call = bucketOf(usage)
    const isFree = !call.prompt && !call.completion && !call.reasoning && !call.cost
    if (isFree && !(durationOf(usage, meta) > 0)) return
    if (!isFree) this.#addToTotals(ref, call, meta)
    this.#addToDay(ref, usage, call, meta)
    if (!isFree) this.timer ??= setTimeout(() => this.#flush(), FLUSH_DELAY)
  }

  /** The live record; who trims it copies it first. */
  snapshot(): UsageSnapshot {
    return this.data
  }

  /** The last days (30 unless said otherwise, at most 90), of one owner or of all. */
  snapshotRange(days?: unknown, owner?: string | null): UsageRange {
    return usageRange(this.data, days, owner)
  }

  reset(): UsageSnapshot {
    this.data = emptyLedger()
    this.changed = nothingChanged()
    this.#save()
    this.events.emit('usage', { reset: true, ...this.data })
    return this.data
  }

  /** Tells the interface what changed, saves all, and warns when a budget runs out. */
  flushNow(): void {
    this.#roomForChanges = 0
    this.#flush()
  }

  #flush(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    const { total, models, chats, swarms, budgetNotified } = this.data
    const { days, ...changed } = this.changed
    this.changed = nothingChanged()
    const told = {
      total,
      models: pick(models, changed.models),
      chats: pick(chats, changed.chats),
      swarms: pick(swarms, changed.swarms),
    }
    this.events.emit('usage', told)
    this.#checkBudgets()
    this.#saveChanges({ ...told, days, budgetNotified })
  }

  #addToTotals(ref: Partial<ModelRef>, call: UsageBucket, meta: CallMeta): void {
    const { models, chats, swarms, total } = this.data
    const [chatId, swarmId] = [meta.chatId, meta.swarmId].map(asKey)
    const key = modelKey(ref)
    models[key] ??= { provider: ref.provider ?? 'openrouter', id: ref.id ?? 'unknown', ...emptyBucket() }
    addBucket(models[key], call)
    addBucket(total, call)
    this.changed.models.add(key)
    if (chatId && !this.store.leavesNoTrace(chatId)) {
      chats[chatId] ??= { self: emptyBucket(), agents: emptyBucket() }
      addBucket(chats[chatId][meta.agentId || meta.kind === 'planner' ? 'agents' : 'self'], call)
      this.changed.chats.add(chatId)
    }
    if (swarmId && !this.store.privateChats.has(chatId ?? '')) {
      swarms[swarmId] ??= emptyBucket()
      addBucket(swarms[swarmId], call)
      this.changed.swarms.add(swarmId)
    }
  }

  #addToDay(ref: Partial<ModelRef>, usage: Partial<Usage>, call: UsageBucket, meta: CallMeta): void {
    const owner = asKey(meta.owner || (meta.chatId && this.store.chatOwner(meta.chatId))) || HOST
    const date = meta.date || localDate(meta.at || meta.ts)
    const kind = meta.kind || (meta.agentId ? 'agents' : meta.chatId ? 'chat' : 'other')
    const { provider = 'openrouter', id = 'unknown' } = ref
    const latency = latencyOf(call.completion, durationOf(usage, meta), usage.ttftMs ?? meta.ttftMs)

    const days = (this.data.days[owner] ??= {})
    const isNew = !days[date]
    const day = (days[date] ??= emptyDay())
    ;(this.changed.days[owner] ??= {})[date] = day
    addDay(day, {
      ...call,
      latency,
      bySource: { [kind]: { ...call, latency } },
      byModel: { [modelKey(ref)]: { provider, id, ...call, latency } },
    })
    if (isNew) this.#prune()
  }

  /** Keeps the newest 90 dates on record: counted by the calendar, a clock that runs ahead would cost them all. */
  #prune(): void {
    const owners = Object.values(this.data.days)
    const dates = [...new Set(owners.flatMap((days) => Object.keys(days)))].sort()
    for (const date of dates.slice(0, -MAX_DAYS)) for (const days of owners) delete days[date]
  }

  #buildFromHistory(): void {
    this.data.backfilled = true
    for (const { ref, usage, meta } of savedRuns(this.store)) {
      const run = bucketOf(usage)
      this.#addToTotals(ref, { ...run, requests: usage.steps || 1 }, meta)
      this.#addToDay(ref, usage, run, meta)
      this.data.since = Math.min(this.data.since, meta.at || Infinity)
    }
    this.changed = nothingChanged()
    this.#save()
  }

  #saveChanges(changes: Changes): void {
    const line = `${JSON.stringify(changes)}\n`
    this.#roomForChanges -= line.length
    try {
      if (this.#roomForChanges < 0) this.#save()
      else appendFileSync(this.#changesFile, line)
    } catch {
      this.#roomForChanges = 0
    }
  }

  #save(): void {
    const text = JSON.stringify(this.data)
    try {
      writeAtomic(this.file, text)
      rmSync(this.#changesFile, { force: true })
      this.#roomForChanges = text.length * CHANGES_SHARE
    } catch {
      // The next flush writes all of it again.
      this.#roomForChanges = 0
    }
  }

  #checkBudgets(): void {
    const month = monthOf(localDate())
    const spent = { cost: 0, tokens: 0 }
    for (const days of Object.values(this.data.days))
      for (const [date, day] of Object.entries(days)) {
        if (monthOf(date) !== month) continue
        spent.cost += day.cost
        spent.tokens += day.prompt + day.completion
      }
    const { monthlyCost = 0, monthlyTokens = 0 } = this.store.settings.usageBudget ?? {}
    this.#warn('cost', spent.cost, monthlyCost, month)
    this.#warn('tokens', spent.tokens, monthlyTokens, month)
  }

  /** Each warning comes once a month for each budget. */
  #warn(type: 'cost' | 'tokens', spent: number, budget: number, month: string): void {
    if (!(budget > 0)) return
    const share = (spent / budget) * 100
    const given = (this.data.budgetNotified[month] ??= {})
    // An older file has only a yes.
    const isGiven = (threshold: number) => [true, budget].includes(given[type + threshold])
    const due = WARN_AT.filter((threshold) => share >= threshold && !isGiven(threshold))
    for (const threshold of due) {
      given[type + threshold] = budget
      this.events.emit('usage.budget', { type, threshold, pct: oneDecimal(share), spent, budget, month })
    }
  }
}

const modelKey = ({ provider, id }: Partial<ModelRef>) => `${provider || 'openrouter'}:${id || 'unknown'}`

const durationOf = (usage: Partial<Usage>, meta: CallMeta) => usage.durationMs || meta.durationMs || 0

const bucketOf = ({ prompt, completion, reasoning, cost }: Partial<Usage>): UsageBucket => ({
  requests: 1,
  prompt: prompt || 0,
  completion: completion || 0,
  reasoning: reasoning || 0,
  cost: cost || 0,
  lastAt: Date.now(),
})

const pick = <T>(map: Record<string, T>, keys: Set<string>): Record<string, T> =>
  Object.fromEntries(Array.from(keys, (key) => [key, map[key]]))

const asKey = (name?: string | null) => (name && !isInherited(name) ? name : undefined)
