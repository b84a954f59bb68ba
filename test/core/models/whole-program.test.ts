/** What people do, with the local model that most of them have: an Ollama on its small window, and without thinking. */
import { expect, test, vi } from 'vitest'
import type { Agent } from '../../../common/agents/agent.ts'
import type { ModelRef } from '../../../common/models/models.ts'
import { planSwarm } from '../../../core/agents/plan.ts'
import { lastUserText } from '../../fakes/model-server.ts'
import { heldUntil } from '../../fakes/model-stream.ts'
import { start } from '../../start.ts'
import { ownDownloads } from '../agents/crew.ts'

const SMALL: ModelRef = { provider: 'local', id: 'llama3.2:3b', server: 'fake' }

test('chats with tools and pictures, titles, decks and swarm plans pass without a refusal', async () => {
  await using bench = await start({
    signedIn: false,
    findsTodos: true,
    localWindow: 16_384,
    settings: { chatModel: SMALL, agentModel: SMALL },
    server: { kind: 'ollama', slots: 1, models: { [SMALL.id]: { can: ['completion', 'tools'] } } },
  })
  const { model } = bench
  model.reply(
    { text: 'Let me see.', tools: [{ name: 'list_directory', args: { path: bench.dir } }] },
    'It is full.',
  )
  const { id } = await bench.post('/api/chats')
  const png = Buffer.from('iVBORw0KGgo=', 'base64')
  const file = await bench.upload('a.png', png)
  expect(await bench.ask(id, 'Look here', { attachmentIds: [file.id] })).toMatchObject({
    status: 'done',
    parts: [{ text: 'Let me see.' }, { name: 'list_directory', status: 'done' }, { text: 'It is full.' }],
  })
  await expect.poll(async () => (await bench.get(`/api/chats/${id}`)).title).toBe('A scripted chat')
  expect(await bench.ask(id, 'And now?')).toMatchObject({ status: 'done' })

  const slides = [1, 2, 3].map((n) => ({ title: `Whale ${n}`, bullets: ['It sings.'] }))
  model.reply(JSON.stringify({ title: 'Whales', slides }))
  const deck = await bench.post('/api/decks', { title: 'Whales', goal: 'Love them', slideCount: 3 })
  expect(deck.slides.map(({ title }: { title: string }) => title)).toEqual(['Whale 1', 'Whale 2', 'Whale 3'])

  model.answer = (call) =>
    JSON.stringify(['krill', 'sounds', 'ways'].map((word) => `${word} ${lastUserText(call).length}`))
  const plan = await planSwarm(bench.app.agents, { goal: 'Whales', count: 9 })
  expect(new Set(plan.map(({ focus }) => focus)).size).toBe(9)

  expect(model.refused).toEqual([])
  expect(model.readings.every(({ lost, unseen }) => !lost && !unseen)).toBe(true)
  expect(new Set(model.calls.map(({ path, body }) => `${path} ${body.options.num_ctx}`))).toEqual(
    new Set(['/api/chat 16384']),
  )
  // While a window is open the model stays loaded, whoever asked last. The first request shows what the server does.
  const times = () =>
    model.requests.flatMap(({ path, body }) => (/chat$/.test(path) ? [body.keep_alive] : []))
  expect(times().slice(0, 2)).toEqual([undefined, '30m'])
  expect(new Set(times().slice(1))).toEqual(new Set(['30m']))
  model.behaveLike({ kind: 'ollama', slots: 1, keeps: 60 })
  for (const _ of [1, 2]) await bench.app.models.quick(SMALL, 'Hi')
  expect(times().slice(-2)).toEqual([undefined, undefined])
  bench.disconnect()
  await expect.poll(() => bench.app.events.clients.size).toBe(0)
  await bench.app.models.quick(SMALL, 'Hi')
  expect(times().at(-1)).toBeUndefined()
})

test('who asks a server that works on several in the room of one gets an answer, and so do all agents', async () => {
  await ownDownloads()
  const own: ModelRef = { provider: 'local', id: 'fake/small-free', server: 'fake' }
  await using bench = await start({
    signedIn: false,
    localWindow: 8192,
    settings: { chatModel: own, agentModel: own },
    server: { kind: 'llama-server', window: 8192, sharesRoom: true },
  })
  const { id } = await bench.post('/api/chats')
  bench.model.reply({ text: ['Half of ', new Promise(() => {})] })
  bench.model.answer = 'All of it.'
  const text = 'Read this. '.repeat(1000)
  const answer = bench.ask(id, text)
  await bench.event('msg.delta')

  const agents = Array.from({ length: 3 }, (_, n) => ({ task: `${n}: ${text}${text}` }))
  await bench.post('/api/swarms', { name: 'Crew', agents, reconcile: false })
  expect((await answer).parts).toEqual([{ type: 'text', text: 'All of it.' }])
  expect(await bench.event('toast')).toMatchObject({ kind: 'good' })
  expect((await bench.get('/api/agents')).map(({ status }: Agent) => status)).toEqual(Array(3).fill('done'))

  // Started anew, it may have a room for each.
  const comeBack = await bench.model.goAway()
  await bench.app.models.listLocal()
  await comeBack()
  const both = heldUntil(2)
  bench.model.answer = () => both().then(() => 'At once.')
  const answers = [1, 2].map(() => bench.app.models.quick(own, 'Hi'))
  expect(await Promise.all(answers)).toEqual(Array(2).fill('At once.'))
})

test('chats get titles and to-dos from a server that takes one request at a time, once agents leave room', async () => {
  await ownDownloads()
  const own: ModelRef = { provider: 'local', id: 'fake/small-free', server: 'fake' }
  await using bench = await start({
    signedIn: false,
    findsTodos: true,
    localWindow: 8192,
    settings: { chatModel: own, agentModel: own },
    server: { kind: 'llama-server', window: 8192, sharesRoom: true },
  })
  const { app, model } = bench
  const both = heldUntil(2)
  model.answer = () => both().then(() => 'Read.')
  await Promise.all([1, 2].map(() => app.models.quick(own, 'Read this. '.repeat(2000))))

  const end = Promise.withResolvers<void>()
  model.answer = (call) => (lastUserText(call).includes('Hello') ? 'Hi.' : { text: ['Half ', end.promise] })
  const todos = ['Call Bob', 'Buy some milk']
  model.todos = () => JSON.stringify({ items: [{ text: todos.pop() }] })
  await bench.post('/api/agents', { task: 'Look around' })
  const asked = vi.spyOn(app.chats, 'askInTalk')
  const chats = await Promise.all([1, 2].map(() => bench.post('/api/chats')))
  await Promise.all(chats.map(({ id }) => bench.ask(id, 'Hello')))
  await expect.poll(() => asked.mock.calls.length).toBe(4)
  end.resolve()
  for (const { id } of chats)
    await expect.poll(async () => (await bench.get(`/api/chats/${id}`)).title).toBe('A scripted chat')
  await expect.poll(() => app.tasks.list()).toHaveLength(2)
})

test.each([
  ['beside a selected text', '/api/inline/start', { action: 'explain' }, 'inline.delta'],
  ['in a comparison', '/api/compare', {}, 'compare.part'],
] as const)('an answer %s that others cut off there begins anew', async (_, path, more, begun) => {
  const own: ModelRef = { provider: 'local', id: 'fake/small-free', server: 'fake' }
  await using bench = await start({
    localWindow: 8192,
    settings: { chatModel: own },
    server: { kind: 'llama-server', window: 8192, sharesRoom: true },
  })
  const { id } = await bench.post('/api/chats')
  const half = { text: ['Half of ', new Promise<void>(() => {})] }
  const replies = [half]
  bench.model.answer = ({ body }) => (body.model === own.id && replies.pop()) || 'All of it.'
  const text = 'Read this. '.repeat(1000)
  const models = [own, { provider: 'openrouter', id: 'stealth/crouton-alpha' }]
  const answer = bench.post(path, { text, prompt: text, models, ...more })
  await bench.event(begun, (event) => event.text.startsWith('Half'))
  expect(await bench.ask(id, text)).toMatchObject({ status: 'done' })
  const { text: alone, models: columns } = await answer
  expect(alone ?? columns[0].text).toBe('All of it.')
})
