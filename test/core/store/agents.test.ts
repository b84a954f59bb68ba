import { existsSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AgentRecord } from '../../../core/store/agents.ts'
import { Store } from '../../../core/store/store.ts'
import { allFiles, dataFolder } from './folder.ts'

const DAY = 86_400_000

/** Agents whose files were last changed that many days ago. */
function storeWith(agents: Record<string, [daysAgo: number, more?: object]>) {
  const store = new Store(dataFolder({}))
  for (const [id, [daysAgo, more]] of Object.entries(agents)) {
    const createdAt = Date.now() - daysAgo * DAY
    store.saveAgent({ id, status: 'done', createdAt, ...more })
    utimesSync(join(store.agentsDir, `${id}.json`), createdAt / 1000, createdAt / 1000)
  }
  return store
}
const ids = (agents: AgentRecord[]) => agents.map(({ id }) => id)

test('the newest agents come back with the rest of their swarm, and every older one that is still needed', () => {
  const store = storeWith({
    a_new: [1, { swarmId: 's_new' }],
    a_second: [2, { swarmId: 's_new' }],
    a_third: [3, { swarmId: 's_new' }],
    a_running: [20, { status: 'running' }],
    a_merging: [21, { swarmId: 's_due' }],
    a_recent: [4],
    a_old: [22, { swarmId: 's_over' }],
    a_refused: [23, { resume: true, status: 'failed' }],
  })
  const keep = (agent: AgentRecord) => agent.status === 'running' || agent.swarmId === 's_due'
  const loaded = store.loadAgents(1, keep, { swarmIds: new Set(['s_due']), archiveAfter: 3 })
  expect(ids(loaded)).toEqual(['a_new', 'a_second', 'a_third', 'a_running', 'a_merging'])

  const month = new Date(Date.now() - 22 * DAY)
  const folder = `agents-archive/${month.getFullYear()}-${String(month.getMonth() + 1).padStart(2, '0')}`
  expect(existsSync(join(store.dir, folder, 'a_old.json'))).toBe(true)
  expect(Object.keys(allFiles(store.agentsDir)).sort()).toEqual(
    ['a_merging', 'a_new', 'a_recent', 'a_running', 'a_second', 'a_third'].map((id) => `${id}.json`),
  )
  expect(ids(store.loadAgents())).toEqual([
    'a_new',
    'a_second',
    'a_third',
    'a_recent',
    'a_running',
    'a_merging',
  ])
})

test('a deleted agent takes its long results along', async () => {
  const store = storeWith({})
  const searched = vi.fn()
  store.setSearchHook(searched)
  const files = [
    await store.saveResult('call/0', 'one', false),
    await store.saveResult('call/0', 'two', false),
  ]
  expect(files[0]).toBe('call_0.txt')
  expect(await store.readResult(files[1])).toBe('two')
  store.saveAgent({ id: 'a_1', status: 'done', createdAt: 1, parts: [{ resultFile: files[0] }] })
  store.deleteAgent('a_1')
  store.deleteAgent('a_1')
  expect(searched).toHaveBeenCalledTimes(3)
  expect(await store.readResult(files[0])).toBeUndefined()
  expect(await store.readResult(files[1])).toBe('two')
  expect(ids(store.loadAgents())).toEqual([])
})

test('a finished worker of a swarm is read only when somebody asks for its work', () => {
  const work = { swarmId: 's_1', task: 'Your area: Vans', parts: [{ type: 'text', text: 'Seen' }] }
  const store = storeWith({ a_1: [1, { ...work, name: 'One', result: 'Found' }] })
  const file = join(store.agentsDir, 'a_1.json')
  const outlines = join(store.dir, 'agent-outlines.json')
  const load = () => store.loadAgents<AgentRecord & Record<string, unknown>>()[0]
  expect(load()).toMatchObject({ name: 'One', area: 'Vans' })

  // A start that read the file again would see these words.
  const { atime, mtime } = statSync(file)
  writeFileSync(file, readFileSync(file, 'utf8').replace('One', 'Two').replace('Found', 'Read now'))
  utimesSync(file, atime, mtime)
  const agent = load()
  expect(agent.name).toBe('One')
  expect(agent).toMatchObject({ ...work, result: 'Read now' })
  agent.result = null
  expect({ ...agent }).toMatchObject({ ...work, result: null })

  const renamed: typeof agent = { ...agent, name: 'Three' }
  store.saveAgent(renamed)
  expect(load().name).toBe('Three')
  writeFileSync(outlines, '{"a_1":{"changedAt":"now"}}')
  expect(load()).toMatchObject({ name: 'Three', ...work })
  store.deleteAgent('a_1')
  expect([store.loadAgents(), existsSync(outlines)]).toEqual([[], false])
})
