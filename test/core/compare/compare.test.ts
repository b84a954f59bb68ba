import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CompareRun } from '../../../common/compare.ts'
import type { Client } from '../../client.ts'
import { lastUserText, type Reply } from '../../fakes/model-server.ts'
import { dictate, heldUntil } from '../../fakes/model-stream.ts'
import { type Bench, start } from '../../start.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const CROUTON = { provider: 'openrouter', id: 'stealth/crouton-alpha' }
const SMALL = { provider: 'openrouter', id: 'fake/small-free' }
const LOCAL = { provider: 'local', id: 'fake/paid', server: 'fake' }
const NAMES = /crouton|small-free|fake\/paid|openrouter|"local"/i

const compare = (client: Client, more = {}): Promise<CompareRun> =>
  client.post('/api/compare', { prompt: ' Friday or Saturday? ', models: [CROUTON, SMALL], ...more })

const play = ({ model }: Bench, replies: Record<string, Reply>) => {
  model.answer = ({ body }) => replies[body.model]
}
const eventsOf = ({ events }: Client) => events.filter(({ type }) => type.startsWith('compare.'))

test('a blind compare asks all at once and names nobody before the vote', async () => {
  const bench = await start()
  const { id: chatId } = await bench.post('/api/chats')
  const replies: Record<string, Reply> = {
    [CROUTON.id]: 'On Friday.',
    [SMALL.id]: { reasoning: 'Hm.', text: 'On Saturday, with friends.' },
    [LOCAL.id]: { status: 400, message: 'fake/paid is not loaded' },
  }
  const together = heldUntil(3)
  bench.model.answer = ({ body }) => together().then(() => replies[body.model])
  const run = await compare(bench, { chatId, blind: true, models: [CROUTON, SMALL, LOCAL] })
  expect(run).toMatchObject({ status: 'done', prompt: 'Friday or Saturday?' })
  expect((await bench.get('/api/state')).chats).toMatchObject([{ title: 'Friday or Saturday?' }])
  expect(run.models).toMatchObject([
    { label: 'Model A', model: null, status: 'done', text: 'On Friday.' },
    { label: 'Model B', status: 'done', text: 'On Saturday, with friends.' },
    { label: 'Model C', status: 'error' },
  ])
  await bench.event('compare.done')
  const [first, ...others] = bench.model.calls
  expect(JSON.stringify([run, eventsOf(bench), first.body.messages])).not.toMatch(NAMES)
  expect(lastUserText(first)).toMatch(/^Friday or Saturday\?\n\n\[Local time: /)
  for (const { body } of others) expect([body.messages, body.tools]).toEqual([first.body.messages, undefined])
  const efforts = bench.model.calls.map(({ body }) => [body.model, body.reasoning ?? body.reasoning_effort])
  expect(Object.fromEntries(efforts)).toEqual({
    [CROUTON.id]: { effort: 'max' },
    [SMALL.id]: { effort: 'max' },
  })

  const act = (verb: string, body = {}) => bench.post(`/api/compare/${run.id}/${verb}`, body)
  await expect(act('use')).rejects.toThrow('Pick a winner first.')
  await expect(act('vote', { winnerIndex: 3 })).rejects.toThrow('winnerIndex must be a model column')
  expect(await act('vote')).toMatchObject({
    voted: true,
    winnerIndex: null,
    models: [{ label: CROUTON.id }, { model: SMALL }, { error: expect.stringContaining('is not loaded') }],
  })
  await act('vote', { winnerIndex: 2 })
  await expect(act('use')).rejects.toThrow('The winner has no answer to post.')
  await act('vote', { winnerIndex: '1' })

  await bench.restart()
  const { messageId } = await act('use')
  expect((await bench.get(`/api/chats/${chatId}`)).messages).toMatchObject([
    {
      id: messageId,
      source: 'compare',
      compareId: run.id,
      model: SMALL,
      parts: [{ text: run.models[1].text }],
    },
  ])
  bench.model.answer = 'Which one?'
  await bench.ask(chatId, 'Why not the other?')
  const { messages } = bench.model.calls.findLast(({ body }) => body.tools)!.body
  expect(messages.slice(1, 3)).toMatchObject([
    { role: 'user', content: 'Friday or Saturday?' },
    { role: 'assistant', content: run.models[1].text },
  ])
})

test('columns stream their whole text, and a stop ends only its own', async () => {
  const bench = await start()
  const words = dictate(['One ', 'two ', 'three'])
  play(bench, { [CROUTON.id]: { text: 'Half', ends: 'stalled' }, [SMALL.id]: { text: words.text } })
  const whole = compare(bench)
  const { id } = await bench.event('compare.created')
  for (const delta of ['One ', 'two ']) {
    const text = words.next()
    expect(await bench.event('compare.part', (part) => part.text === text)).toMatchObject({ index: 1, delta })
  }
  await bench.event('compare.part', ({ text }) => text === 'Half')
  await expect(bench.post(`/api/compare/${id}/stop`, {})).rejects.toThrow(
    'index must be a model column number.',
  )
  expect(await bench.post(`/api/compare/${id}/stop`, { index: 0 })).toMatchObject({
    status: 'running',
    models: [
      { status: 'stopped', error: 'Stopped', text: 'Half' },
      { status: 'running', error: null },
    ],
  })

  words.rest()
  expect((await whole).models.map(({ status }) => status)).toEqual(['stopped', 'done'])
  await bench.event('compare.done')
  expect(eventsOf(bench).slice(-3)).toMatchObject([
    { type: 'compare.part', data: { text: 'One two three' } },
    { type: 'compare.status' },
    { type: 'compare.done' },
  ])
})

test('a column whose model only thought says that its answer is empty', async () => {
  const bench = await start()
  play(bench, { [CROUTON.id]: 'On Friday.', [SMALL.id]: { reasoning: 'Friday or Saturday?', text: '' } })
  expect((await compare(bench)).models).toMatchObject([
    { status: 'done' },
    { status: 'error', error: 'The model gave an empty answer.' },
  ])
})

test('a column tells that its model is asked again', async () => {
  const bench = await start()
  bench.app.models.retryDelay = () => 0
  bench.model.answer = () => (bench.model.calls.length > 2 ? 'On Friday.' : { status: 503 })
  const whole = compare(bench)
  await bench.event('compare.status', ({ models }) => models[0].isRetrying)
  expect((await whole).models[0]).toMatchObject({ text: 'On Friday.', isRetrying: false })
})

test('a column that a restart cut off says so, and waits to be stopped', async () => {
  const bench = await start()
  play(bench, { [CROUTON.id]: { text: 'Half', ends: 'stalled' }, [SMALL.id]: 'Whole.' })
  compare(bench).catch(() => {})
  const { id } = await bench.event('compare.status')
  await bench.event('compare.part', ({ text }) => text === 'Half')
  await bench.restart()
  expect((await bench.get(`/api/compare/${id}`)).models).toMatchObject([
    { status: 'running', text: 'Half', error: 'Interrupted by a restart.' },
    { status: 'done', text: 'Whole.', error: null },
  ])
  expect((await bench.post(`/api/compare/${id}/stop`, { index: 0 })).status).toBe('done')
  expect(bench.model.calls).toHaveLength(2)
})

test('what cannot be compared is refused before anything is stored or asked', async () => {
  const bench = await start()
  const refusals: [object, string][] = [
    [{ prompt: ' ', attachmentIds: ['f_gone'] }, 'Give a prompt to compare.'],
    [{ models: [CROUTON] }, 'Compare needs 2 to 4 models.'],
    [{ models: Array(5).fill(CROUTON) }, 'Compare needs 2 to 4 models.'],
    [{ models: [CROUTON, { id: 'x' }] }, 'Each model must have a provider and id.'],
    [{ models: [CROUTON, null] }, 'Each model must have a provider and id.'],
    [{ models: [SMALL, CROUTON, SMALL] }, 'Duplicate model fake/small-free. Pick different models.'],
    [{ models: [CROUTON, { ...SMALL, id: 'fake/paid' }] }, 'paid'],
  ]
  for (const [request, refusal] of refusals) await expect(compare(bench, request)).rejects.toThrow(refusal)
  expect([bench.model.calls, existsSync(join(bench.dir, 'compares'))]).toEqual([[], false])
})

test('without an account, one model on two local servers answers about a file, in private', async () => {
  const bench = await start({ signedIn: false })
  const [server] = bench.app.store.settings.localServers
  bench.app.store.saveSettings({ localServers: [server, { ...server, id: 'second' }] })
  const { id: chatId } = await bench.post('/api/chats', { private: true })
  const file = await bench.upload('plan.txt', 'Pack the lamp.')
  const models = [LOCAL, { ...LOCAL, server: 'second' }]
  const run = await compare(bench, { chatId, models, prompt: '', attachmentIds: [file.id] })
  expect(run.models.map(({ text }) => text)).toEqual(Array(2).fill(expect.stringContaining('Pack the lamp.')))
  expect(existsSync(join(bench.dir, 'compares'))).toBe(false)
})

test('shuffled, any model may be the first', async () => {
  const bench = await start()
  const firsts = new Set<string>()
  for (let tries = 0; firsts.size < 2 && tries < 40; tries++)
    firsts.add((await compare(bench, { shuffled: true })).models[0].label)
  expect(firsts.size).toBe(2)
})

test("a member's compare is nobody else's", async () => {
  const bench = await start()
  await using organisation = await members(bench)
  const { ann, bob, eve } = organisation
  const { id, owner } = await compare(ann)
  expect(owner).toBe('ann@acme.example')
  await ann.event('compare.part')
  expect((await ann.post(`/api/compare/${id}/vote`, { winnerIndex: 0 })).voted).toBe(true)
  await expect(compare(ann, { models: [CROUTON, LOCAL] })).rejects.toThrow('Only OpenRouter models')
  for (const other of [bob, eve]) {
    await expect(other.get(`/api/compare/${id}`)).rejects.toMatchObject(NOT_FOUND)
    for (const verb of ['stop', 'vote', 'use'])
      await expect(other.post(`/api/compare/${id}/${verb}`, { index: 0 })).rejects.toMatchObject(NOT_FOUND)
    expect(eventsOf(other)).toEqual([])
  }
})
