import { expect, test } from 'vitest'
import type { Agent, AgentStatus } from '../../../common/agents/agent.ts'
import { buildSwarmGraph, layoutGraph, type SwarmGraphData } from '../../../common/agents/graph.ts'

const member = (id: string, more: Partial<Agent> = {}) => ({ id, status: 'done' as AgentStatus, ...more })
const crowd = (count: number, more: (index: number) => Partial<Agent>, prefix = 'w') =>
  Array.from({ length: count }, (_, index) => member(`${prefix}${index}`, more(index)))
const edgesOf = ({ edges }: SwarmGraphData) => edges.map(({ from, to, kind }) => `${from} ${kind} ${to}`)

test.for<[string, ReturnType<typeof member>[], string[]]>([
  ['nobody', [], ['goal goal area-0', 'area-0 flow pending-merge']],
  [
    'two final merges',
    [member('w'), member('a', { role: 'reconciler' }), member('b', { role: 'reconciler' })],
    ['goal goal area-0', 'area-0 flow final:a', 'area-0 flow final:b'],
  ],
  [
    'a group merge and a final one',
    [member('w'), member('f', { role: 'reconciler' }), member('g', { role: 'reconciler-group' })],
    ['goal goal area-0', 'area-0 flow merge:g', 'merge:g merge final:f'],
  ],
])('the work flows on with %s', ([, members, edges]) => {
  expect(edgesOf(buildSwarmGraph(members))).toEqual(edges)
})

test('a thousand workers are a handful of nodes, until an area is expanded', () => {
  const workers = crowd(1000, (index) => ({ area: `Area ${index < 300 ? 0 : 1 + (index % 7)}` }))
  const folded = buildSwarmGraph(workers, { expandedArea: 'None of them' })
  expect([folded.nodes.length, folded.edges.length]).toEqual([10, 16])

  const open = buildSwarmGraph(workers, { expandedArea: 'Area 0' })
  expect(open.nodes.filter(({ kind }) => kind === 'worker')).toHaveLength(120)
  expect(open.nodes[123]).toMatchObject({ id: 'overflow-0', label: '+180 more', counts: { done: 180 } })
  expect(edgesOf(open)).toContain('overflow-0 flow pending-merge')
  expect(edgesOf(open)).not.toContain('area-0 flow pending-merge')
})

test('thousands of areas flow into one merge each', () => {
  const workers = crowd(3000, (index) => ({ area: `Area ${index}` }))
  const merges = crowd(60, () => ({ role: 'reconciler-group' }), 'g')
  const flows = buildSwarmGraph([...workers, ...merges]).edges.filter(({ kind }) => kind === 'flow')
  expect([flows.length, new Set(flows.map(({ to }) => to)).size]).toEqual([3000, 60])
})

test('areas come from the record or the task, take the status of their busiest worker, and stand in a column', () => {
  const { nodes } = layoutGraph(
    buildSwarmGraph([
      member('a', { task: 'Goal\nYour area:  Pricing \nGo', status: 'error' }),
      member('b', { area: ' Pricing', status: 'running' }),
      member('c', { area: 'Vans', status: 'stopped' }),
      member('d', { area: 'Vans' }),
      member('e'),
      member('f', { status: 'error', retried: true }),
    ]),
  )
  expect(nodes.slice(2).map(({ label, status, x, y }) => [label, status, x, y])).toEqual([
    ['Pricing', 'running', 260, 44],
    ['Vans', 'error', 260, 108],
    ['General', 'done', 260, 172],
  ])
  expect(nodes[0].counts).toEqual({ running: 1, queued: 0, waiting: 0, done: 2, failed: 2 })
})
