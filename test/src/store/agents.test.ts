import { expect, test, vi } from 'vitest'
import type { WebUser } from '../../../common/state.ts'
import { reaches, startAgent, taskOf } from '../../core/agents/crew.ts'
import { start } from '../../start.ts'
import { openPage, type TestPage } from '../page.ts'

const textOf = ({ state }: TestPage, id: string) =>
  state.agents.get(id)?.parts.find((part) => part.type === 'text')?.text

test('an agent that is opened midway has its whole text, also after a break, and then only its tail again', async () => {
  await using bench = await start()
  const [second, third, last] = [0, 1, 2].map(() => Promise.withResolvers<void>())
  bench.model.reply({ text: ['One ', second.promise, 'two ', third.promise, 'three', last.promise] })
  using page = await openPage(bench)
  const { id } = await startAgent(bench, 'Count')
  await page.until(({ agents }) => agents.get(id)?.activity?.tail === 'One ')

  // The second word streams while the record, which lacks it, is on its way.
  const reply = Promise.withResolvers<void>()
  page.delays['/api/agents/watch'] = reply.promise
  page.state.setUi({ agentId: id })
  const watched = page.state.watchAgent()
  await vi.waitUntil(() => bench.app.agents.watched === id)
  second.resolve()
  await bench.event('agent.delta')
  reply.resolve()
  await watched
  await page.until(() => textOf(page, id) === 'One two ')

  page.cut()
  third.resolve()
  await bench.event('agent.delta', ({ text }) => text === 'three')
  page.mend()
  await page.until(() => textOf(page, id) === 'One two three')

  page.state.setUi({ agentId: null })
  bench.app.events.emit('agent.activity', { agentId: id, kind: 'text', tail: 'four' })
  await page.until(() => textOf(page, id) === '')
  last.resolve()
  await page.until(({ activeAgents }) => activeAgents === 0)
})

test('a crowd of events is a few changes of the store', async () => {
  await using bench = await start()
  bench.model.reply('Done.')
  const { id: agentId } = await reaches(bench, (await startAgent(bench, 'Talk')).id, 'done')
  using page = await openPage(bench)
  let changes = 0
  page.store.subscribe(({ agents }, before) => agents !== before.agents && changes++)
  for (let n = 1; n <= 2000; n++)
    bench.app.events.emit('agent.activity', { agentId, kind: 'text', tail: `${n}` })
  await page.until(({ agents }) => agents.get(agentId)?.activity?.tail === '2000')
  expect(changes).toBeLessThan(100)
})

test('a hidden web page tells of the end of a lone agent, but not of the workers of a swarm', async () => {
  await using bench = await start()
  bench.model.answer = (call) => (taskOf(call) === 'Fail' ? { status: 400, message: 'Refused' } : 'Done.')
  using page = await openPage(bench)
  const titles: string[] = []
  vi.stubGlobal('document', { hidden: true })
  vi.stubGlobal(
    'Notification',
    class {
      static permission = 'granted'
      constructor(title: string) {
        titles.push(title)
      }
    },
  )
  page.store.setState({ web: { user: 'ann', role: 'org_admin' } as WebUser })
  const agents = [{ task: 'Work' }, { task: 'Fail' }]
  await bench.app.agents.spawnSwarm({ name: 'Crew', agents, createdBy: 'user' })
  for (const task of ['Work', 'Fail']) await startAgent(bench, task)
  await page.until(({ agents, activeAgents }) => agents.size === 4 && !activeAgents)
  expect(titles.sort()).toEqual(['Agent failed: Fail', 'Agent finished: Work'])
})
