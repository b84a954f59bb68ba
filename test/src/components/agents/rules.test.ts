import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import type { Agent } from '../../../../common/agents/agent.ts'
import { entriesOf } from '../../../../src/components/agents/entries.ts'
import { agentLiveActivity } from '../../../../src/components/agents/live-activity.ts'
import { listedRuns, RunStrip } from '../../../../src/components/agents/RunStrip.tsx'
import { estimateSwarmTimeLeft } from '../../../../src/components/agents/swarm/time-left.ts'
import { useAppStore } from '../../../../src/store/store.ts'

// These modules read the page's address and storage as they load.
vi.hoisted(() => vi.stubGlobal('localStorage', undefined))
vi.mock('../../../../src/api/launch.ts', () => ({ isSidePage: false }))

const NOW = 10_000_000
const agent = (fields: object) => fields as Agent
const running = (count: number, seconds: number) =>
  Array.from({ length: count }, () => agent({ status: 'running', startedAt: NOW - seconds * 1000 }))
const done = (...seconds: number[]) =>
  seconds.map((took) =>
    agent({ status: 'done', startedAt: NOW - 300_000, endedAt: NOW + (took - 300) * 1000 }),
  )
const many = (count: number) => done(...Array(count).fill(60))

test.for<[Agent[], Agent[], Agent | undefined, string | undefined]>([
  [[...done(60, 120, 180, 240), ...running(6, 100)], [], undefined, 'About 5 min left, then about 3 min to'],
  [[...many(3), ...running(97, 17_850)], [], undefined, 'About 1 h 0 min left, then about 8 min to'],
  [[...done(60), ...running(1, 5)], [], undefined, 'Time left shows once the first agents finish'],
  [many(120), running(2, 60), undefined, 'Combining the answers, about 7 min left'],
  [many(120), done(60, 120), running(1, 0)[0], 'Combining the answers, about 2 min left'],
  [many(50), [], running(1, 600)[0], 'Combining the answers, less than a minute left'],
  [[...many(30), ...running(1, 60)], [], undefined, 'Less than a minute left, then about 3 min to'],
  [
    [...many(3), agent({ status: 'running', retry: { headline: 'The model is busy', at: NOW + 1 } })],
    [],
    undefined,
    'The model is busy. Trying again…',
  ],
  [many(3), [], agent({ status: 'queued' }), 'Waiting to go on'],
  [many(3), [], done(1)[0], undefined],
])('the time left, case %#', ([workers, merges, final, sentence]) => {
  expect(estimateSwarmTimeLeft(workers, merges, final, NOW)?.slice(0, sentence?.length)).toBe(sentence)
})

test('active agents come first, and a swarm stands where its best-placed member would', () => {
  const entries = entriesOf([
    agent({ id: 'w1', swarmId: 's', status: 'queued', createdAt: 1 }),
    agent({ id: 'old', status: 'done', createdAt: 2 }),
    agent({ id: 'new', status: 'error', createdAt: 3 }),
    agent({ id: 'w2', swarmId: 's', status: 'done', createdAt: 4 }),
  ])
  expect(entries.map(({ members }) => members.map(({ id }) => id))).toEqual([['w1', 'w2'], ['new'], ['old']])
})

const STEP = { type: 'tool', name: 'web_search', status: 'running' }
const EMPTY = { type: 'text', text: '' }
const TAIL = { kind: 'reasoning', tail: 'hm' }

test.for<[object[], object | undefined, string]>([
  [[STEP, EMPTY], TAIL, 'thinking hm'],
  [[STEP, EMPTY], undefined, 'tool web_search'],
  [[EMPTY, STEP], TAIL, 'tool web_search'],
  [
    [
      { type: 'text', text: 'So' },
      { ...STEP, status: 'done' },
    ],
    TAIL,
    'text So',
  ],
])('what an agent does now, case %#', ([parts, activity, told]) => {
  const now = agentLiveActivity(agent({ status: 'running', parts, activity }))
  expect(`${now?.kind} ${now?.text}`).toBe(told)
})

test('a strip lists every running run and the three newest others, until these are cleared away', () => {
  const runs = (['running', 'done', 'failed', 'done', 'stopped', 'done'] as const).map((status, index) => ({
    ...{ id: `r${index}`, name: `Run ${index}`, status, line: 'Round 2' },
    ...{ startedAt: index * 1000, endedAt: 65_000 },
  }))
  const strip = createElement(RunStrip, { kind: 'Bid pack', list: listedRuns(runs), stopTool: 'bid_stop' })
  const shown = () =>
    renderToStaticMarkup(strip)
      .replace(/<[^>]+>/g, '')
      .split('Bid pack ')
      .slice(1)
  expect(shown()).toEqual([
    '“Run 5”: Round 2 · 1m 0s',
    '“Run 4”: Round 2 · 1m 1s',
    '“Run 3”: Round 2 · 1m 2s',
    '“Run 0”: Round 2 · 1m 5s · Stop bid pack',
  ])
  // Markup is drawn from the store's first state.
  useAppStore.getInitialState().clearedAt = 65_000
  expect(shown()).toEqual(['“Run 0”: Round 2 · 1m 5s · Stop bid pack'])
})
