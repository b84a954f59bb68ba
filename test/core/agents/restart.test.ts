import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { RESTART_TOOL, RESUME_NOTE } from '../../../core/agents/conversation.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import { startProcess } from '../../core-process.ts'
import type { ReceivedRequest } from '../../fakes/http-server.ts'
import { lastUserText, startModelServer } from '../../fakes/model-server.ts'
import { dictate } from '../../fakes/model-stream.ts'
import { freshFolder, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'
import {
  allAgents,
  holdAnswers,
  isMerge,
  jobsIn,
  numbered,
  ownDownloads,
  reaches,
  startAgent,
  startSwarm,
  statuses,
  swarmNote,
  tailOf,
  taskOf,
  toolsOf,
} from './crew.ts'

/** A core that can be killed, with a model of its own: what the next core asks is counted apart. */
async function mortalCore(settings = {}) {
  await ownDownloads()
  const dir = await freshFolder()
  const model = await startModelServer()
  configure({ openrouterApi: model.url, resumeDelay: 20 })
  const core = await startProcess(dir)
  onTestFinished(async () => {
    await core[Symbol.asyncDispose]()
    await model.close()
  })
  await core.put('/api/secrets', { openrouterKey: 'test-key' })
  await core.put('/api/settings', settings)
  return { dir, model, core }
}

test('after a kill, unfinished workers go on in order, finished ones do not, and the answer comes once', async () => {
  const { dir, model, core } = await mortalCore({ maxParallelAgents: 2 })
  const held = holdAnswers(model)
  const { id: chatId } = await core.post('/api/chats')
  await startSwarm(core, numbered(6), { chatId })
  await held.answer('Task 2')
  await core.event('agent.status', ({ status }) => status === 'done')
  await core.kill()

  await using bench = await start({ dir, settings: { maxParallelAgents: 1 } })
  await expect.poll(() => jobsIn(dir)).toEqual({})
  const { messages }: Chat = await bench.get(`/api/chats/${chatId}`)
  expect(messages).toMatchObject([{ parts: [{ text: expect.stringContaining('6 of 6 agents finished') }] }])
  expect(bench.model.calls.slice(0, -1).map(taskOf)).toEqual([
    'Task 1',
    'Task 3',
    'Task 4',
    'Task 5',
    'Task 6',
  ])
  expect(taskOf(bench.model.calls[5])).toContain('Report on Task 2')
})

test('after a kill in the last merge, the groups that were merged are not merged again', async () => {
  const { dir, model, core } = await mortalCore()
  model.answer = (call) => (taskOf(call).startsWith('Final merge') ? { ends: 'stalled' } : '# Report')
  await startSwarm(core, numbered(81))
  await vi.waitUntil(() => model.calls.length === 84)
  await core.kill()

  await using bench = await start({ dir })
  await expect.poll(() => jobsIn(dir)).toEqual({})
  expect(bench.model.calls.map((call) => taskOf(call).slice(0, 11))).toEqual(['Final merge'])
  expect((await statuses(bench)).slice(81)).toEqual(['done', 'done', 'interrupted', 'done'])
})

test('a swarm that a kill cut short while it was written is dropped, and never told as finished', async () => {
  const { dir, core } = await mortalCore()
  core.post('/api/swarms', { goal: 'Many', count: 5000, areas: numbered(5000) }).catch(() => {})
  await core.event('agent.created')
  await core.kill()

  await using bench = await start({ dir })
  await expect.poll(() => jobsIn(dir)).toEqual({})
  expect([await statuses(bench), bench.model.calls]).toEqual([[], []])
})

test('a chat that waits for its agents goes on with all their reports, through two kills', async () => {
  const { dir, model, core } = await mortalCore()
  const held = holdAnswers(model)
  const agents = numbered(2).map((task) => ({ name: task, task }))
  model.reply({ tools: [{ name: 'spawn_agents', args: { swarm_name: 'Pair', agents } }] })
  const { id: chatId } = await core.post('/api/chats')
  await core.post(`/api/chats/${chatId}/send`, { text: 'Ask two' })
  await held.answer('Task 1')
  await held.asked('Task 2')
  await core.event('agent.status', ({ status }) => status === 'done')
  await core.kill()

  await using second = await startProcess(dir)
  await vi.waitUntil(() => model.calls.filter((call) => taskOf(call) === 'Task 2').length === 2)
  const [{ swarmId }] = await allAgents(second)
  await second.patch(`/api/swarms/${swarmId}/instructions`, { text: 'Be brief' })
  await second.kill()

  await using bench = await start({ dir })
  await vi.waitUntil(() => bench.model.calls.length === 2)
  expect(lastUserText(bench.model.calls.at(-1)!)).toMatch(
    /The 2 agents you were waiting on.*Report on Task 1.*You said: Task 2/s,
  )
  const { messages }: Chat = await bench.get(`/api/chats/${chatId}`)
  expect(messages.filter(({ role }) => role === 'user')).toHaveLength(2)
  expect(readdirSync(dir)).not.toContain('resume.json')
  // Whoever steers a swarm orders no answer of its own.
  await bench.event('msg.done')
  expect(await statuses(bench)).toEqual(['done', 'done'])
})

test('what an agent brings comes into the chat that ordered it once, through two kills', async () => {
  const { dir, model, core } = await mortalCore()
  const order = { name: 'spawn_agent', args: { name: 'Cities', task: 'Name three' } }
  model.answer = (call) => {
    if (!toolsOf(call).includes('spawn_swarm')) return { ends: 'stalled' }
    return tailOf(call).length ? 'It works.' : { tools: [order] }
  }
  const { id: chatId } = await core.post('/api/chats')
  await core.ask(chatId, 'Have an agent name three cities')
  await core.kill()

  const told = async (bench: Client) => {
    const { messages }: Chat = await bench.get(`/api/chats/${chatId}`)
    return messages.slice(2).map((note) => (note as AssistantMessage).parts[0])
  }
  const text = '**Agent "Cities" finished.**\n\nRome, Kiel, Lima'
  {
    await using bench = await start({ dir, answer: 'Rome, Kiel, Lima' })
    await expect.poll(() => told(bench)).toMatchObject([{ text }])
  }
  // As if the kill had come between the note and its mark.
  const [file] = readdirSync(join(dir, 'agents')).filter((name) => name.startsWith('a_'))
  const agent = JSON.parse(readFileSync(join(dir, 'agents', file), 'utf8'))
  expect(agent.untold).toBeUndefined()
  writeFileSync(join(dir, 'agents', file), JSON.stringify({ ...agent, untold: true }))
  await using bench = await start({ dir })
  await expect.poll(async () => (await allAgents(bench))[0].untold).toBeUndefined()
  expect(await told(bench)).toHaveLength(1)
})

test('a model that repeats its order after a kill gets what it had started', async () => {
  const { dir, model, core } = await mortalCore()
  const order = { name: 'spawn_agents', args: { swarm_name: 'Pair', agents: ['One', 'Two'] } }
  model.answer = (call) => (toolsOf(call).includes('spawn_swarm') ? { tools: [order] } : { ends: 'stalled' })
  const { id: chatId } = await core.post('/api/chats')
  await core.post(`/api/chats/${chatId}/send`, { text: 'Have two look' })
  await vi.waitUntil(() => model.calls.length === 3)
  const saved = () => readFileSync(join(dir, 'chats', `${chatId}.json`), 'utf8')
  await expect.poll(saved, { timeout: 10_000 }).toContain('spawn_agents')
  await core.kill()

  const answer = (call: ReceivedRequest) => {
    if (!toolsOf(call).includes('spawn_swarm')) return `On ${taskOf(call)}`
    return tailOf(call).at(-1)!.startsWith('tool:') ? 'Here it is.' : { tools: [order] }
  }
  await using bench = await start({ dir, answer })
  await bench.event('msg.done')
  expect(bench.app.agents.agents.size).toBe(2)
  expect(tailOf(bench.model.calls.at(-1)!).at(-1)).toContain('It had started when the app ended.')
})

test('an answer that is written anew after a kill does not wait for the agents of the old one', async () => {
  const { dir, model, core } = await mortalCore()
  const held = holdAnswers(model)
  const agents = [{ name: 'A', task: 'Task 1' }]
  model.reply({ tools: [{ name: 'spawn_agents', args: { swarm_name: 'One', agents } }] })
  const { id: chatId } = await core.post('/api/chats')
  await core.post(`/api/chats/${chatId}/send`, { text: 'Ask one' })
  await held.asked('Task 1')
  await vi.waitUntil(() =>
    readFileSync(join(dir, 'chats', `${chatId}.json`), 'utf8').includes('spawn_agents'),
  )
  await core.kill()

  await using second = await startProcess(dir)
  await vi.waitUntil(() => model.calls.filter((call) => taskOf(call) === 'Task 1').length === 2)
  const { messages }: Chat = await second.get(`/api/chats/${chatId}`)
  model.reply('By myself, then.')
  await second.post(`/api/chats/${chatId}/regenerate`, { msgId: messages.at(-1)!.id })
  await second.event('msg.done')
  await held.answer('Task 1')
  await vi.waitUntil(() => !readdirSync(dir).includes('resume.json'))
  expect((await second.get(`/api/chats/${chatId}`)).messages).toHaveLength(2)
})

test('a pause for an update keeps finished steps, and tells the model which were cut off', async () => {
  const tools = [
    fakeTool('look'),
    fakeTool('slow', { run: () => new Promise(() => {}) }),
    fakeTool('risky', { risk: 'write' }),
  ]
  await using bench = await start({ tools, settings: { maxParallelAgents: 1 } })
  bench.model.reply(
    { tools: [{ name: 'look', id: 'call_0' }] },
    { tools: [{ name: 'slow', id: 'call_0' }, { name: 'risky' }] },
  )
  const { id } = await startAgent(bench, 'Work')
  const waiting = await startAgent(bench, 'Wait')
  bench.app.agents.spawn({ task: 'Post once', noResume: true })
  await reaches(bench, id, 'waiting')
  expect(await bench.post('/api/app/prepare-update')).toEqual({ agents: 3, chats: 0, jobs: 0 })
  expect((await allAgents(bench))[0]).toMatchObject({
    status: 'interrupted',
    resume: true,
    recovery: { retryAction: { type: 'resume' } },
  })

  await bench.restart()
  await reaches(bench, waiting.id, 'done')
  const cutOff = `tool: ${RESTART_TOOL}`
  expect(bench.model.calls.slice(2).map(tailOf)).toEqual([
    ['assistant: ', 'tool: look is done', 'assistant: ', cutOff, cutOff, `user: ${RESUME_NOTE}`],
    [],
  ])
  expect(await statuses(bench)).toEqual(['done', 'done', 'interrupted'])
})

test('a report that a restart cut off in the middle is whole in the end', async () => {
  await using bench = await start()
  const words = dictate(['Dear guests, ', 'welcome.'])
  bench.model.reply({ text: words.text })
  const { id } = await startAgent(bench, 'Write a speech')
  words.next()
  await vi.waitUntil(() => bench.app.agents.get(id)!.parts.length > 1)
  // A model that sees its half sentence goes on with it.
  bench.model.answer = ({ body }) =>
    JSON.stringify(body.messages).includes('Dear guests') ? 'welcome.' : 'Dear guests, welcome.'
  await bench.restart()
  expect((await reaches(bench, id, 'done')).result).toBe('Dear guests, welcome.')
})

test('without a restart the pause ends by itself, and a run that outlived it does not meet its successor', async () => {
  await ownDownloads()
  configure({ pausePatience: 10, restartPatience: 10 })
  await using bench = await start({
    tools: [
      fakeTool('shoot', { run: async () => ({ text: 'Shot', images: [{ mime: 'image/png', data: '' }] }) }),
    ],
  })
  // Nothing stops a run while a picture is being saved.
  const saving = Promise.withResolvers<never>()
  const saveImage = vi.spyOn(bench.app, 'saveImage').mockReturnValue(saving.promise)
  bench.model.reply({ tools: [{ name: 'shoot' }] })
  bench.model.answer = (call) => (isMerge(call) ? '# Merged' : 'Second try')
  const { id: chatId } = await bench.post('/api/chats')
  await startSwarm(bench, ['Task'], { chatId })
  await vi.waitUntil(() => saveImage.mock.calls.length)
  expect(await bench.post('/api/app/prepare-update')).toEqual({ agents: 1, chats: 0, jobs: 1 })

  expect(await swarmNote(bench)).toContain('1 of 1 agents finished')
  expect((await bench.event('toast')).text).toBe('Picked up 1 agent where they left off')
  const before = await allAgents(bench)
  saving.reject(new Error('Too late'))
  await vi.waitUntil(() => !bench.app.agents.running)
  expect(await allAgents(bench)).toEqual(before)
  expect(bench.model.calls).toHaveLength(3)
})

test('the steps of a lone agent are on the disk within moments', async () => {
  configure({ agentSaveDelay: 1 })
  await using bench = await start({ tools: [fakeTool('look')] })
  bench.model.reply({ tools: [{ name: 'look' }] }, { ends: 'stalled' })
  const { id } = await startAgent(bench, 'Work')
  await expect
    .poll(() => readFileSync(join(bench.dir, 'agents', `${id}.json`), 'utf8'))
    .toContain('look is done')
})

test('a window that opens only later still tells what was picked up', async () => {
  await using bench = await start()
  const held = holdAnswers(bench.model)
  await startAgent(bench, 'Count')
  await held.asked('Count')
  await bench.quit()
  const connect = bench.connect.bind(bench)
  bench.connect = (...core) => vi.waitUntil(() => bench.model.calls.length > 1).then(() => connect(...core))
  await bench.launch()
  expect((await bench.event('toast')).text).toBe('Picked up 1 agent where they left off')
})

test('a swarm that finished before the start is listed, opened, saved and sent on as ever', async () => {
  const downloads = await ownDownloads()
  await using bench = await start()
  bench.model.answer = (call) => `Report on ${taskOf(call)}`
  const swarmId = await startSwarm(bench, numbered(2), { reconcile: false })
  await expect.poll(() => jobsIn(bench.dir)).toEqual({})
  await bench.quit()
  await bench.launch()
  await bench.quit()
  await bench.launch()

  const listed = (await bench.get('/api/state')).agents.reverse()
  expect(listed).toMatchObject([
    { name: 'Task 1', status: 'done', parts: [], result: null },
    { name: 'Task 2', status: 'done', usage: { steps: 1 } },
  ])
  const whole = await bench.get(`/api/agents/${listed[0].id}`)
  expect(whole).toMatchObject({
    task: 'Task 1',
    result: 'Report on Task 1',
    parts: [{ text: 'Task 1' }, {}, {}],
  })
  const { path } = await bench.post(`/api/swarms/${swarmId}/export`)
  expect(path).toContain(downloads)
  expect(readFileSync(join(path, 'all-reports.md'), 'utf8')).toContain('Report on Task 2')

  await bench.post(`/api/agents/${listed[1].id}/message`, { text: 'Shorter' })
  await reaches(bench, listed[1].id, 'done')
  expect(tailOf(bench.model.calls.at(-1)!)).toEqual(['assistant: Report on Task 2', 'user: Shorter'])
  await bench.restart()
  expect((await bench.get(`/api/agents/${listed[1].id}`)).parts).toHaveLength(6)
})
