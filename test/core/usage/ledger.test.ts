import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { addDays } from '../../../common/dates.ts'
import type { ModelRef, Usage } from '../../../common/models/models.ts'
import { usageCsv } from '../../../common/usage-csv.ts'
import { EventHub } from '../../../core/events/hub.ts'
import { Store } from '../../../core/store/store.ts'
import { type CallMeta, UsageLedger } from '../../../core/usage/ledger.ts'

const MODEL: ModelRef = { provider: 'openrouter', id: 'm' }
const NOON = new Date(2026, 2, 29, 12).getTime()

let dir: string
let store: Store
let ledger: UsageLedger
let sent: { type: string; data: any }[]

/** A new start of the program on the same folder. */
function start() {
  store = new Store(dir)
  const events = new EventHub()
  sent = []
  events.emit = (type, data) => {
    sent.push({ type, data: structuredClone(data) })
  }
  ledger = new UsageLedger(store, events)
}

const tokens = (prompt: number, more: Partial<Usage> = {}) => ({ prompt, completion: 10, ...more })
const record = (usage: Partial<Usage>, meta?: CallMeta) => ledger.record(MODEL, usage, meta)
const saved = () => JSON.parse(readFileSync(join(dir, 'usage.json'), 'utf8'))

beforeEach(() => {
  vi.useFakeTimers({ now: NOON })
  dir = mkdtempSync(join(tmpdir(), 'brennic-usage-'))
  start()
})
afterEach(() => {
  vi.useRealTimers()
  store.close()
  rmSync(dir, { recursive: true })
})

describe('a model call', () => {
  it('is saved after two seconds, also soon after another', () => {
    for (const requests of [1, 2, 3]) {
      record(tokens(1))
      vi.advanceTimersByTime(2000)
      expect(saved().total.requests).toBe(requests)
    }
  })

  it('counts wherever it belongs, and many calls make one event and one save', () => {
    const chat = store.createChat(MODEL, 'ann@example.com')
    const hidden = store.createChat(MODEL, null, null, { private: true })
    record(tokens(100, { cost: 0.5 }), { chatId: chat.id })
    record(tokens(20), { chatId: chat.id, agentId: 'a', swarmId: 's' })
    record(tokens(1), { chatId: hidden.id })
    store.deleteChat(hidden.id)
    record(tokens(2), { chatId: hidden.id })
    expect(sent).toEqual([])
    vi.advanceTimersByTime(2000)

    const bucket = (requests: number, prompt: number) => expect.objectContaining({ requests, prompt })
    expect(sent).toEqual([
      {
        type: 'usage',
        data: {
          total: bucket(4, 123),
          models: { 'openrouter:m': expect.objectContaining({ id: 'm', requests: 4, cost: 0.5 }) },
          chats: { [chat.id]: { self: bucket(1, 100), agents: bucket(1, 20) } },
          swarms: { s: bucket(1, 20) },
        },
      },
    ])
    expect(saved()).toEqual(ledger.snapshot())
    expect(ledger.snapshot().days).toMatchObject({
      'ann@example.com': { '2026-03-29': { requests: 2, bySource: { chat: {}, agents: {} } } },
      __host__: { '2026-03-29': { requests: 2 } },
    })

    ledger.record({ provider: 'local', id: 'other' }, tokens(1))
    ledger.flushNow()
    expect(Object.keys(sent[1].data.models)).toEqual(['local:other'])
    expect(sent[1].data.chats).toEqual({})
  })

  it('without tokens counts in the day alone, and without a duration not at all', () => {
    record({ durationMs: 500 })
    record({ durationMs: 0 })
    record({})
    expect(ledger.snapshot().total.requests).toBe(0)
    expect(ledger.snapshotRange().totals).toMatchObject({ requests: 1, durationMs: 500 })
    vi.advanceTimersByTime(5000)
    expect(sent).toEqual([])
  })

  it('warns once a month at 80 and at 100 percent of a budget', () => {
    store.saveSettings({ usageBudget: { monthlyCost: 10, monthlyTokens: 0 } })
    const warnings = () => sent.filter(({ type }) => type === 'usage.budget').map(({ data }) => data)
    for (const cost of [5, 3.5, 0.1, 1.4, 3]) {
      record({ cost })
      ledger.flushNow()
    }
    const common = { type: 'cost', budget: 10, month: '2026-03' }
    expect(warnings()).toEqual([
      { ...common, threshold: 80, pct: 85, spent: 8.5 },
      { ...common, threshold: 100, pct: 100, spent: 10 },
    ])
    start()
    ledger.flushNow()
    expect(warnings()).toEqual([])
    store.saveSettings({ usageBudget: { monthlyCost: 14, monthlyTokens: 0 } })
    record({ cost: 0 })
    ledger.flushNow()
    expect(warnings()).toMatchObject([{ threshold: 80, budget: 14 }])
  })
})

describe('a range of days', () => {
  it('ends at the newest record and sums up what lies in it', () => {
    record(tokens(1), { date: '2026-03-02', kind: 'tournament' })
    record(tokens(2, { cost: 0.25 }), { date: '2026-03-02', owner: 'ann@example.com', kind: 'planner' })
    record(tokens(4), { date: '2026-02-28', kind: 'title' })
    ledger.record({ provider: 'local', id: 'big' }, tokens(90), { date: '2026-02-27', chatId: 'c' })

    const range = ledger.snapshotRange(4)
    expect(range).toMatchObject({ days: 4, start: '2026-02-27', end: '2026-03-02' })
    expect(range.totals).toMatchObject({ requests: 4, prompt: 97, tokens: 137, cost: 0.25 })
    expect(range.monthTotals).toEqual({ cost: 0.25, tokens: 23 })
    expect(range.byModel.map(({ id, tokens }) => [id, tokens])).toEqual([
      ['big', 100],
      ['m', 37],
    ])
    expect(range.bySource.map(({ source, group }) => [source, group])).toEqual([
      ['chat', 'chat'],
      ['title', 'other'],
      ['planner', 'agents'],
      ['tournament', 'tournaments'],
    ])
    expect(range.daily.at(-1)).toMatchObject({ agentsTokens: 12, tournamentsTokens: 11, chatTokens: 0 })
    expect(ledger.snapshotRange(4, 'ann@example.com').totals.requests).toBe(1)

    expect(
      usageCsv(ledger.snapshotRange(3)),
    ).toBe(`date,requests,prompt,completion,reasoning,tokens,cost,tps,p95_ms,avg_ms,ttft_p95_ms,chat_tokens,agents_tokens,tournaments_tokens,other_tokens
2026-02-28,1,4,10,0,14,0.000000,,,,,0,0,0,14
2026-03-01,0,0,0,0,0,0.000000,,,,,0,0,0,0
2026-03-02,2,3,20,0,23,0.250000,,,,,0,12,11,0
`)
  })

  it.each([
    [undefined, 30],
    ['x', 30],
    [0, 30],
    [365, 90],
    [-5, 1],
  ])('of %j covers %i days, without losing one to the clocks', (wanted, days) => {
    const range = ledger.snapshotRange(wanted)
    expect(range).toMatchObject({ days, end: '2026-03-29' })
    expect(new Set(range.daily.map(({ date }) => date)).size).toBe(days)
  })

  it.each([
    [
      [
        [19, 90],
        [1, 3000],
      ],
      100,
    ],
    [
      [
        [18, 90],
        [2, 3000],
      ],
      4000,
    ],
    [[[1, 9000]], 20_000],
    [[[1, 25_000]], 25_000],
  ])('tells the latency of %j as %i', (calls, p95Ms) => {
    for (const [count, durationMs] of calls) for (let i = 0; i < count; i++) record({ durationMs, ttftMs: 0 })
    const { latency, ttft } = ledger.snapshotRange(1).totals
    expect(latency.p95Ms).toBe(p95Ms)
    expect(ttft).toMatchObject({ avgMs: 0, p95Ms: 100, maxMs: null })
  })

  it('passes over a day from when the clock ran ahead, and goes on counting', () => {
    record(tokens(1), { date: '2027-01-01' })
    record(tokens(2))
    expect(ledger.snapshotRange(7)).toMatchObject({ end: '2026-03-29', totals: { prompt: 2 } })
  })

  it('keeps the newest 90 dates, and a clock that runs years ahead costs one of them', () => {
    const dates = Array.from({ length: 91 }, (_, day) => addDays('2025-12-29', day))
    for (const date of [...dates, '2031-01-01']) record(tokens(1), { date })
    expect(Object.keys(ledger.snapshot().days!.__host__)).toEqual([...dates.slice(2), '2031-01-01'])
  })
})

describe('the ledger', () => {
  const agent = {
    id: 'a1',
    status: 'done',
    createdAt: NOON - 5000,
    model: MODEL,
    usage: tokens(7, { steps: 3 }),
  }

  it.each([
    ['is missing', undefined],
    ['is damaged', '{"models": {'],
    ['is incomplete', '{}'],
  ])('is built from chats and agents when its file %s', (_, content) => {
    const log = vi.spyOn(console, 'error').mockReturnValue()
    const chat = store.createChat(MODEL)
    const answer = { id: 'm1', role: 'assistant' as const, parts: [], model: MODEL, status: 'done' as const }
    chat.messages.push({ ...answer, createdAt: NOON - 86_400_000, usage: tokens(5, { steps: 2 }) as Usage })
    store.saveChat(chat, true)
    store.saveAgent(agent)
    writeFileSync(join(dir, 'chats', 'broken.json'), '{')
    rmSync(join(dir, 'usage.json'))
    if (content !== undefined) writeFileSync(join(dir, 'usage.json'), content)

    start()
    expect(ledger.snapshot()).toMatchObject({
      backfilled: true,
      since: NOON - 86_400_000,
      total: { requests: 5, prompt: 12 },
      chats: { [chat.id]: { self: { requests: 2 } } },
      days: { __host__: { '2026-03-28': { requests: 1 }, '2026-03-29': { requests: 1 } } },
    })
    expect(saved()).toEqual(ledger.snapshot())

    record(tokens(1))
    ledger.flushNow()
    start()
    expect(ledger.snapshot().total.requests).toBe(6)
    log.mockRestore()
  })

  it('goes on with a file that lacks a figure', () => {
    const bucket = { requests: 1, prompt: 5, completion: 5, cost: 0 }
    const models = { 'openrouter:m': { ...MODEL, ...bucket } }
    writeFileSync(join(dir, 'usage.json'), JSON.stringify({ total: bucket, models }))
    start()
    record(tokens(1, { reasoning: 3 }))
    ledger.flushNow()
    start()
    expect(ledger.snapshot().total).toMatchObject({ requests: 2, prompt: 6, reasoning: 3 })
  })

  it('writes little with thousands of chats, and loses no count to a kill', () => {
    for (let n = 0; n < 3000; n++) record(tokens(1), { chatId: `c_${n}` })
    ledger.flushNow()
    const whole = statSync(join(dir, 'usage.json'))
    store.saveSettings({ usageBudget: { monthlyCost: 1, monthlyTokens: 0 } })
    record({ durationMs: 500 })
    for (const chatId of ['c_7', 'c_new', 'c_7']) {
      record(tokens(5, { cost: 0.3 }), { chatId, swarmId: 's', owner: 'ann@example.com' })
      vi.advanceTimersByTime(2000)
    }
    expect(statSync(join(dir, 'usage.json'))).toEqual(whole)
    const changes = join(dir, 'usage-changes.jsonl')
    expect(statSync(changes).size).toBeLessThan(whole.size / 50)
    // The kill comes in the midst of a line.
    appendFileSync(changes, '{"total":{"requ')

    const before = structuredClone(ledger.snapshot())
    start()
    expect(ledger.snapshot()).toEqual(before)
    const old = readFileSync(changes)
    record(tokens(1))
    vi.advanceTimersByTime(2000)
    expect([saved(), existsSync(changes)]).toEqual([ledger.snapshot(), false])

    // An earlier version leaves the changes where they are, and writes the whole file.
    writeFileSync(changes, old)
    start()
    expect(ledger.snapshot()).toEqual(saved())
  })

  it('starts anew after a reset', () => {
    record(tokens(1))
    expect(ledger.reset()).toMatchObject({ backfilled: false, since: NOON, total: { requests: 0 }, days: {} })
    expect(sent).toEqual([{ type: 'usage', data: { reset: true, ...ledger.snapshot() } }])
    expect(saved()).toEqual(ledger.snapshot())
  })
})
