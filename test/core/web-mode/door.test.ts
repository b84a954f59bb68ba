import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import { verifyWebRequest } from '../../../core/web-mode/signature.ts'
import type { Client } from '../../client.ts'
import { configure } from '../../config.ts'
import {
  ANN,
  BOB,
  EVE,
  identity,
  type Person,
  ROOT,
  TENANTS,
  withFrontEnd,
} from '../../fakes/web-front-end.ts'
import { type Bench, start } from '../../start.ts'

/** Asks the listener itself, past the front end. */
async function knock({ app }: Bench, target: string, headers: Record<string, string>, method = 'GET') {
  const reply = await fetch(`http://127.0.0.1:${app.web!.port}${target}`, { method, headers })
  if (!reply.ok) return `${reply.status} ${(await reply.json()).error}`
  await reply.body?.cancel()
  return 'in'
}

const streamsOf = (bench: Bench, org: string) => bench.app.webTenants!.get(org)!.events.clients.size

test('only a fresh signature over that method and target gets in', async () => {
  await using bench = await start()
  await withFrontEnd(bench)
  const target = '/api/search?q=a%20b&limit=5'
  const right = identity(ANN, 'GET', target)
  const { 'x-brennic-web-name': _, ...nameless } = right
  const as = (more: Partial<Person>) => identity({ ...ANN, ...more }, 'GET', target)
  const cases: [what: string, headers: Record<string, string>, answer?: string, target?: string][] = [
    ['signed', right, 'in'],
    ['the stream', identity(ANN, 'GET', '/api/events'), 'in', '/api/events'],
    ['swapped parameters', right, undefined, '/api/search?limit=5&q=a%20b'],
    ['encoded otherwise', right, undefined, '/api/search?q=a+b&limit=5'],
    ['another method', identity(ANN, 'POST', target)],
    ['old', identity(ANN, 'GET', target, Date.now() - 121_000)],
    ['another user', { ...right, 'x-brennic-web-user': BOB.user }],
    ['another organisation', { ...right, 'x-brennic-web-org': 'other' }],
    ['another role', { ...right, 'x-brennic-web-role': 'super_admin' }],
    ['capitals', { ...right, 'x-brennic-web-sig': right['x-brennic-web-sig'].toUpperCase() }],
    ['no name', nameless],
    ['the launch token', { 'x-brennic-token': bench.token }],
    ['asked for by a page in a sandbox', { ...right, 'sec-fetch-site': 'cross-site' }],
    ["an artifact's empty page, unsigned", {}, 'in', '/artifact-frame'],
    ['the page, unsigned', {}, undefined, '/'],
    ['the stream, unsigned', {}, undefined, '/api/events'],
    ['not listed', as({ org: 'stranger' }), '403 This organization does not have access.'],
    ['all organisations', as({ org: '*' }), '403 forbidden'],
    ['above one organisation', as({ role: 'super_admin' }), '403 forbidden'],
    ['a plain member', as({ role: 'member' }), '403 forbidden'],
  ]
  for (const [what, headers, answer = '401 unauthorized', at = target] of cases) {
    expect(await knock(bench, at, headers), what).toBe(answer)
  }
  const opened = async (headers: Record<string, string>) => {
    const page = `http://127.0.0.1:${bench.app.web!.port}/`
    return (await fetch(page, { headers: { ...headers, accept: 'text/html,*/*' } })).text()
  }
  const refusal = /^Brennic AI cannot be opened here.+ tell them: /
  const stranger = await opened(identity({ ...ANN, org: 'stranger' }, 'GET', '/'))
  expect(stranger).toMatch(refusal)
  expect(stranger).toMatch(/ does not have access\.$/)
  const late = identity(ANN, 'GET', '/', Date.now() - 300_000)
  expect(await opened(late)).toMatch(/ clocks .+ are 5 minutes apart/)
  expect((await opened({ ...late, 'x-brennic-web-user': BOB.user })).replace(refusal, '')).toBe(
    'unauthorized',
  )
  const quit = '/api/app/quit'
  expect(await knock(bench, quit, identity(ROOT, 'POST', quit), 'POST')).toBe('404 no route')

  await bench.put('/api/settings', { web: { tenants: [{ id: '../up' }] } })
  expect(await knock(bench, target, as({ org: '../up' }))).toBe('500 Bad organization id: ../up')
})

test('the clock may differ by two minutes, and the name is not signed', async () => {
  await using bench = await start()
  await withFrontEnd(bench)
  const secret = bench.app.store.getSecret('webSecret')
  const sender = (person: Partial<Person>, now = 0, more = {}) => {
    const headers = { ...identity({ ...ANN, ...person }, 'GET', '/', 500_000), ...more }
    return verifyWebRequest({ headers, method: 'GET', url: '/' }, secret, 500_000 + now)
  }
  expect([-120_001, -120_000, 120_000, 120_001].map((now) => !!sender({}, now))).toEqual([
    false,
    true,
    true,
    false,
  ])
  expect(sender({ user: 'Ann@Acme.example', name: '' })).toMatchObject({
    user: ANN.user,
    name: 'Ann@Acme.example',
  })
  expect(sender({}, 0, { 'x-brennic-web-name': '%E0%' })?.name).toBe(ANN.user)
  expect(sender({ name: 'n'.repeat(200) })?.name).toHaveLength(120)
})

test('each person reaches their own application, and sign-ins come back to it', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [ann, eve, root] = await Promise.all([ANN, EVE, ROOT].map((person) => front.enter(person)))
  const state = await ann.get('/api/state')
  expect(state.web).toEqual({ ...ANN, orgName: 'Acme' })
  expect(Object.keys(state.settings).filter((key) => /^(web|quickAsk)$/.test(key))).toEqual([])
  expect((await eve.get('/api/state')).web.orgName).toBe('other')
  expect((await root.get('/api/state')).web.orgName).toBe('All organizations')

  bench.model.on('POST /auth/keys', ({ body }) => ({ key: `key-for-${body.code}` }))
  const signIn = async (client: Client, code: string) => {
    const back = new URL((await client.post('/api/auth/openrouter')).url).searchParams.get('callback_url')!
    expect(new URL(back).origin).toBe(front.origin)
    const path = `${new URL(back).pathname}?code=${code}`
    return [(await eve.fetch(path)).status, (await client.fetch(path)).status]
  }
  expect([await signIn(ann, 'acme'), await signIn(root, 'host')]).toEqual([
    [400, 200],
    [400, 200],
  ])
  const keys = [bench.app, ...['acme', 'other'].map((id) => bench.app.webTenants!.get(id)!)]
  expect(keys.map(({ store }) => store.getSecret('openrouterKey'))).toEqual([
    'key-for-host',
    'key-for-acme',
    '',
  ])
  expect(bench.bridge.opened).toEqual([])

  const finish = vi.spyOn(keys[1].mcp, 'handleCallback')
  await ann.fetch('/oauth/callback?state=s&code=c')
  expect(finish).toHaveBeenCalledOnce()
})

test('who is taken off the list loses their streams at once, and switching off drops all', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [ann, eve] = [await front.enter(ANN), await front.enter(EVE)]
  const listener = bench.app.web

  await bench.put('/api/settings', { web: { tenants: [TENANTS[0]] } })
  await vi.waitUntil(() => streamsOf(bench, 'other') === 0)
  await expect(eve.get('/api/state')).rejects.toMatchObject({ status: 403 })
  expect([streamsOf(bench, 'acme'), bench.app.web]).toEqual([1, listener])

  const { id }: Chat = await ann.post('/api/chats', { private: true })
  await bench.put('/api/settings', { web: { enabled: false } })
  await vi.waitUntil(() => streamsOf(bench, 'acme') === 0)
  await expect(fetch(`http://127.0.0.1:${listener!.port}/`)).rejects.toThrow()

  // The organisation has lived on. An empty slot gets a key of its own, and two starts bind once.
  const secret = bench.app.store.getSecret('webSecret')
  await bench.put('/api/secrets', { webSecret: '' })
  bench.app.store.settings.web!.enabled = true
  await Promise.all([bench.app.syncWeb!(), bench.app.syncWeb!()])
  expect(console.info).toHaveBeenCalledTimes(2)
  expect(bench.app.store.getSecret('webSecret')).toMatch(/^[0-9a-f]{64}$/)
  await expect(ann.get('/api/state')).rejects.toMatchObject({ status: 401 })
  await bench.put('/api/secrets', { webSecret: secret })
  expect((await ann.get('/api/state')).privateChats).toEqual([id])
})

test('who has left hears nothing more in a window that is still open, and everybody else hears on', async () => {
  configure({ webStay: { longest: 5 * 60_000, look: 20 } })
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [ann, bob] = await Promise.all([front.enter(ANN), front.enter(BOB)])
  const { events, models, store } = bench.app.webTenants!.get('acme')!
  const { clients } = events
  const before = new Set(clients.keys())
  const { key } = models.orKey()
  const areOthersHere = () => [ANN, BOB].map(({ user }) => bench.app.web!.othersAreHere(key, user))
  expect(areOthersHere()).toEqual([true, true])
  store.setSecret('openrouterKey', 'own-key')
  expect(areOthersHere()).toEqual([false, false])
  store.setSecret('openrouterKey', '')

  // The front end forwards nothing more of Bob's; Ann's window goes on asking.
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now')
  onTestFinished(() => clock.mockRestore())
  for (const minutes of [4, 8]) {
    clock.mockReturnValue(now + minutes * 60_000)
    await ann.get('/api/status')
  }
  await vi.waitUntil(() => clients.size === 1)
  expect(before).toContain([...clients.keys()][0])
  expect(areOthersHere()).toEqual([false, true])
  const { id }: Chat = await ann.post('/api/chats')
  await ann.event('chat.meta', (chat) => chat?.id === id)
  expect(bob.events.map(({ type }) => type)).not.toContain('chat.meta')
})

test('whoever gets another role hears nothing more as what they were, or hears on as both', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const asRoot = { ...ANN, org: '*', role: 'super_admin' }
  // The bench follows the host's events, too.
  const streams = () => [bench.app.events.clients.size - 1, streamsOf(bench, 'acme')]
  const before = await front.enter(asRoot)
  const bob = await front.enter(BOB)
  expect(streams()).toEqual([1, 1])

  await front.enter(ANN)
  await vi.waitUntil(() => streams()[0] === 0)
  expect(streams()).toEqual([0, 2])
  await bench.post('/api/chats')
  await bob.get('/api/status')
  expect(before.events.map(({ type }) => type)).not.toContain('chat.meta')

  // In another browser she still is signed in as before: its window comes back at once.
  await front.enter(asRoot)
  expect(streams()).toEqual([1, 2])

  // A role that was lent for an hour ends as it began, also where the front end now refuses the person.
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now')
  onTestFinished(() => clock.mockRestore())
  clock.mockReturnValue(now + 3_600_000)
  const member = await front.enter({ ...ANN, role: 'member' })
  await expect(member.get('/api/state')).rejects.toMatchObject({ status: 403 })
  await vi.waitUntil(() => streams().join() === '0,1')
})

test('a reply that comes later is fetched by whom it is for, with its failure', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [ann, bob] = await Promise.all([front.enter(ANN), front.enter(BOB)])
  const answer = Promise.withResolvers<never>()
  bench.app.webTenants!.get('acme')!.status = () => answer.promise
  const first = await ann.fetch('/api/status', { headers: { prefer: 'respond-async; reply=hers' } })
  const statusFor = async (client: Client) => (await client.fetch('/api/replies/hers')).status
  expect([first.status, await statusFor(ann), await statusFor(bob)]).toEqual([202, 202, 404])
  answer.reject(new Error('No model answers.'))
  await ann.event('reply', (reply) => reply.id === 'hers')
  expect(await (await ann.fetch('/api/replies/hers')).json()).toEqual({ error: 'No model answers.' })
  expect(bob.events.map(({ type }) => type)).not.toContain('reply')
})

test('a port that is taken is told, and opened once it is free', async () => {
  configure({ webRetry: 20 })
  await using bench = await start()
  await withFrontEnd(bench)
  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  const { port } = other.address() as AddressInfo
  await bench.put('/api/settings', { web: { port } })
  expect(await bench.event('toast')).toEqual({
    kind: 'bad',
    text: expect.stringMatching(/^Web mode: .*EADDRINUSE/),
  })
  expect(bench.app.web).toBe(null)
  await once(other.close(), 'close')
  await vi.waitUntil(() => bench.app.web?.port === port)
})

test('a member learns at once why an answer failed, and nobody else does', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const [ann, bob] = await Promise.all([front.enter(ANN), front.enter(BOB)])
  const { id }: Chat = await ann.post('/api/chats')
  bench.model.reply({ status: 401, message: 'No such key' })
  await ann.ask(id, 'Hello')
  expect(await ann.event('recovery.explained')).toMatchObject({ chatId: id })
  expect(JSON.stringify(bob.events)).not.toContain(id)
})

/** Ann's answer stands in the middle of a sentence until the test ends. */
async function midAnswer(bench: Bench, ann: Client): Promise<string> {
  const { id }: Chat = await ann.post('/api/chats')
  bench.model.reply({ text: ['The first half', new Promise(() => {})] })
  bench.model.answer = 'And the second.'
  await ann.post(`/api/chats/${id}/send`, { text: 'Tell me all' })
  await ann.event('msg.delta', ({ chatId }) => chatId === id)
  return id
}

const goesOn = (client: Client, id: string) =>
  expect
    .poll(async () => JSON.stringify(await client.get(`/api/chats/${id}`)))
    .toMatch(/first half.*the second/)

test('a quit saves the organisations first; after the restart their work goes on, and is still theirs', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const id = await midAnswer(bench, await front.enter(ANN))
  const closes = [bench.app.webTenants!.get('acme')!, bench.app].map(({ store }) => vi.spyOn(store, 'close'))
  await bench.restart()
  expect(closes[0]).toHaveBeenCalledBefore(closes[1])

  // The answer goes on without a visitor.
  await vi.waitUntil(() => bench.model.calls.length > 1 && bench.app.web)
  expect([...bench.app.webTenants!.keys()]).toEqual(['acme'])
  await goesOn(await front.enter(ANN), id)
  await expect((await front.enter(BOB)).get(`/api/chats/${id}`)).rejects.toMatchObject({ status: 404 })
  expect((await bench.get('/api/state')).chats).toEqual([])
})

test('the pause for an update holds the organisations too, and they go on with the host', async () => {
  await using bench = await start()
  const front = await withFrontEnd(bench)
  const ann = await front.enter(ANN)
  const acme = bench.app.webTenants!.get('acme')!
  const id = await midAnswer(bench, ann)
  await bench.post('/api/app/prepare-update')
  expect([acme.restarting, acme.chats.isBusy(id)]).toEqual([true, false])
  await bench.post('/api/app/resume')
  await goesOn(ann, id)
})
