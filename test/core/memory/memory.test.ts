import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTenantApp } from '../../../core/organisation.ts'
import { openWebDoor, webUser } from '../../fakes/web-door.ts'
import { start } from '../../start.ts'
import { callTool, nextRequest } from './asking.ts'

const texts = ({ memories }: { memories: { text: string }[] }) => memories.map(({ text }) => text)

test('a memory reaches the model only while it is approved', async () => {
  await using bench = await start()
  const unnamed = await callTool(bench, 'remember', { text: 'Drinks oolong' })
  expect(unnamed.result).toContain('"fact" is missing')
  const step = await callTool(bench, 'remember', { fact: 'Drinks oolong' })
  expect(step.result).toMatch(
    /^Saved as a draft .*: Drinks oolong\. It holds once the user has pressed "Approve"/,
  )
  const { memoryId, memoryStatus } = step.meta!.memoryDraft!
  expect(memoryStatus).toBe('draft')
  await bench.event('settings', ({ memory }) => memory[0]?.id === memoryId)
  expect(await nextRequest(bench)).not.toContain('oolong')

  const change = (body: object) => bench.post(`/api/memory/${memoryId}`, body)
  await change({ action: 'approve' })
  expect(await nextRequest(bench)).toMatch(
    /## Things you remember \(approved memories\)\n.+\n- .+: Drinks oolong\n/,
  )
  expect(await change({ action: 'pause' })).toMatchObject({ useCount: 1, lastUsedAt: expect.any(Number) })
  expect(await nextRequest(bench)).not.toContain('oolong')
  await change({ action: 'resume' })
  await change({ action: 'edit', text: ' Drinks green oolong ' })
  await bench.restart()
  expect(await nextRequest(bench)).toContain(': Drinks green oolong')

  expect(await change({ action: 'delete' })).toEqual({ ok: true })
  expect(await nextRequest(bench)).not.toContain('oolong')
  expect(await readFile(join(bench.dir, 'settings.json'), 'utf8')).not.toContain('oolong')
})

test('a deleted memory comes back, and with it what a profile knew by it', async () => {
  await using bench = await start()
  const text = 'Ada Berg drinks oolong'
  const { id } = await bench.post('/api/memory', { text })
  const other = await bench.post('/api/memory', { text: 'Likes oak' })
  const remembered = { text, source: 'remember tool', createdAt: 1 }
  const ada = bench.app.people.create({ name: 'Ada Berg', facts: [remembered, 'Sails'] }, {})
  const facts = () => bench.app.people.get(ada.id, {})!.facts.map((fact) => fact.text)
  const before = facts()

  await bench.post(`/api/memory/${id}`, { action: 'delete' })
  expect(facts()).toEqual(['Sails'])
  expect(await bench.post(`/api/memory/${id}/bring-back`)).toMatchObject({ id, text })
  // Where two differ, the later one holds.
  expect(facts()).toEqual(before)
  expect((await bench.get('/api/memory')).memories).toHaveLength(2)
  for (const gone of [id, other.id])
    await expect(bench.post(`/api/memory/${gone}/bring-back`)).rejects.toThrow('Not found')
})

test('a question counts once as a use, however often its prompt is built', async () => {
  const model = { provider: 'local' as const, id: 'fake/small-free', server: 'fake' }
  await using bench = await start({ settings: { chatModel: model } })
  await bench.post('/api/memory', { text: 'Drinks oolong' })
  // A server near by reads the prompt while the person types.
  await bench.post('/api/chats/read-ahead', { model, text: 'Hel' })
  expect(await nextRequest(bench)).toContain('oolong')
  expect((await bench.get('/api/memory')).memories).toMatchObject([{ useCount: 1 }])
})

test('a memory that has no room in the prompt any more goes with the question that it is about', async () => {
  await using bench = await start()
  await bench.post('/api/memory', { text: 'Allergic to penicillin' })
  for (const year of [2024, 2025, 2026])
    await bench.post('/api/memory', { text: `${year}: ${'tea '.repeat(700)}` })
  expect(await nextRequest(bench, 'Hello')).not.toContain('penicillin')
  expect(await nextRequest(bench, 'Which tablets am I allergic to?')).toContain(': Allergic to penicillin')
})

test('what was said later holds, whatever is approved, pinned or resumed afterwards', async () => {
  await using bench = await start()
  const ids: string[] = []
  for (const text of ['Lives in Bonn', 'Lives in Rome', 'Drives a Fabia']) {
    const { meta } = await callTool(bench, 'remember', { fact: text })
    ids.push(meta!.memoryDraft!.memoryId)
  }
  const [bonn, rome, car] = ids
  for (const id of [car, rome, bonn]) await bench.post(`/api/memory/${id}`, { action: 'approve' })
  await bench.post(`/api/memory/${bonn}`, { action: 'pin' })
  await bench.restart()
  expect(await nextRequest(bench)).toMatch(/: Drives a Fabia\n.+: Lives in Rome\n.+: Lives in Bonn\n/)
  await bench.post(`/api/memory/${bonn}`, { action: 'edit', text: 'Lives in Cologne' })
  expect(await nextRequest(bench)).toMatch(/: Lives in Cologne\n.+: Drives a Fabia\n/)
  await callTool(bench, 'remember', { fact: 'Lives in Rome' })
  expect(await nextRequest(bench)).toMatch(/: Lives in Rome\n.+: Lives in Cologne\n/)
})

test('only the same whole text, for the same project, counts as remembered already', async () => {
  await using bench = await start()
  const first = await bench.post('/api/memory', { text: 'Prefers estimates in feet' })
  for (const [body, isSame] of [
    [{ fact: ' prefers  ESTIMATES\nin feet.' }, true],
    [{ text: first.text, projectId: 'p1' }, true],
    [{ text: 'Prefers estimates in euros' }, false],
    [{ text: first.text, scope: 'project', project_id: 'p1' }, false],
  ] as const) {
    expect((await bench.post('/api/memory', body)).id === first.id, JSON.stringify(body)).toBe(isSame)
  }
  expect(await callTool(bench, 'propose_memory', { fact: first.text })).toMatchObject({
    result: 'Already remembered: Prefers estimates in feet',
    meta: { memoryDraft: { memoryId: first.id, memoryStatus: 'active' } },
  })
  // In a chat without a project, one for a project would never be used.
  const { meta } = await callTool(bench, 'propose_memory', { fact: 'Likes oak', scope: 'project' })
  expect(bench.app.store.settings.memory).toContainEqual(
    expect.objectContaining({ id: meta!.memoryDraft!.memoryId, scope: 'global' }),
  )
})

test('the list is filtered, ordered and exported', async () => {
  await using bench = await start()
  const exported = async () => (await bench.fetch('/api/memory/export')).text()
  expect(await exported()).toBe('# Memories\n\n## Active\n\n(none)')

  const { id } = await bench.post('/api/memory', { text: 'Metric', sourceChatTitle: 'Shelves' })
  await bench.post(`/api/memory/${id}`, { action: 'pin' })
  await bench.post('/api/memory', { text: 'Oak', scope: 'project', projectId: 'p1' })
  await bench.post('/api/memory', { text: 'Pine', scope: 'project', projectId: 'p1', status: 'paused' })
  await bench.post('/api/memory', { text: 'Unsure', status: 'draft' })

  expect(await bench.get('/api/memory?search=SHELV')).toMatchObject({
    memories: [{ text: 'Metric', pinned: true }],
    counts: { total: 4, active: 2, paused: 1, drafts: 1 },
  })
  expect(texts(await bench.get('/api/memory?scope=project&status=active'))).toEqual(['Oak'])
  expect(await exported()).toBe(
    '# Memories\n\n## Active\n\n- Metric (global)\n- Oak (project:p1)\n\n## Paused\n\n- Pine (project)',
  )
  expect((await callTool(bench, 'memory_list', { query: 'metric units', status: 'all' })).result).toBe(
    '- [active/global/pinned] Metric (source: Shelves, used 1)\nNo tool removes one: the user does, in Memory Center.',
  )
  const listed = async (query: string) => (await callTool(bench, 'memory_list', { query })).result
  expect(await listed('all')).toContain('] Oak (')
  expect(await listed('ginger')).toBe('No memories match. Leave the query out to see all 4.')

  for (const [change, outcome] of [
    [{ action: 'pin', pinned: false }, { pinned: false }],
    [
      { scope: 'global', projectId: 'p2' },
      { scope: 'project', projectId: 'p2' },
    ],
    [{ projectId: null }, { scope: 'project', projectId: null }],
    [{ project_id: 'p3' }, { projectId: 'p3' }],
    [{ scope: 'global' }, { scope: 'global', projectId: null }],
  ]) {
    expect(await bench.post(`/api/memory/${id}`, change)).toMatchObject(outcome)
  }
})

test('what is refused, or cannot be saved, changes nothing', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/memory', { text: 'Metric' })
  const before = await bench.get('/api/memory')
  for (const [path, body, sentence] of [
    ['', { text: ' ' }, 'memory text is required'],
    ['', { text: { a: 1 } }, 'text must be a text.'],
    [`/${id}`, { text: ' ', pinned: true }, 'memory text is required'],
    [`/${id}`, { text: 'Other', status: 'gone' }, 'status must be draft, active or paused'],
    ['/m_none', { action: 'delete' }, 'Not found'],
  ] as const) {
    await expect(bench.post(`/api/memory${path}`, body)).rejects.toThrow(sentence)
  }
  const file = join(bench.dir, 'settings.json')
  await rm(file)
  await mkdir(file)
  await expect(bench.post('/api/memory', { text: 'More' })).rejects.toThrow()
  await expect(bench.post(`/api/memory/${id}`, { action: 'pause' })).rejects.toThrow()
  await rm(file, { recursive: true })
  expect(await bench.get('/api/memory')).toEqual(before)
})

test('old settings from another window neither drop a memory nor bring one back', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/memory', { text: 'Forgotten since' })
  const { memory } = (await bench.get('/api/state')).settings
  await bench.post(`/api/memory/${id}`, { action: 'delete' })
  await bench.post('/api/memory', { text: 'Saved since' })
  expect(await bench.put('/api/settings', { memory, theme: 'light' })).toMatchObject({
    theme: 'light',
    memory: [{ text: 'Saved since' }],
  })
})

test('the model finds saved messages', async () => {
  await using bench = await start()
  const chat = await bench.post('/api/chats')
  bench.model.reply('Use oak.')
  const answer = await bench.ask(chat.id, 'Which wood?')
  const path = `/api/chats/${chat.id}/message/${answer.id}`
  await bench.patch(`${path}/bookmark`, { pinned: true, note: 'For shelves', tags: ['Wood', 'home'] })
  await bench.post(`${path}/highlight`, { text: 'oak' })
  expect((await callTool(bench, 'list_bookmarks', { q: 'SHELVES', tag: 'wood' })).result).toMatch(
    /^- \[.+\] assistant \(pinned\): Use oak\. Note: For shelves Tags: Wood, home Highlights: "oak"$/,
  )
  expect((await callTool(bench, 'list_bookmarks', { tag: 'stone' })).result).toBe('No bookmarks saved yet.')

  // The super administrator's chats have an owner, and see all that the host has.
  await bench.post('/api/memory', { text: 'Likes oak' })
  const { id } = bench.app.store.createChat(chat.model, 'root@acme.example')
  for (const tool of ['list_bookmarks', 'memory_list'])
    expect((await callTool(bench, tool, {}, id)).result).toContain('oak')
})

test('a private chat may read what is remembered, and leaves nothing in it', async () => {
  await using bench = await start()
  await bench.post('/api/people', { name: 'Anna', role: 'Vet', lastSeenAt: 1 })
  const files = () =>
    Promise.all(['settings.json', 'people.json'].map((name) => readFile(join(bench.dir, name), 'utf8')))
  const before = await files()
  const chat = await bench.post('/api/chats', { private: true })
  for (const tool of ['remember', 'propose_memory', 'people_remember', 'people_update']) {
    const step = await callTool(bench, tool, { name: 'Anna', fact: 'Anna is ill' }, chat.id)
    expect(step.result, tool).toMatch(/ in private chats\.$/)
  }
  expect(await nextRequest(bench, 'How is Anna?', chat.id)).toContain('- Anna (Vet)')
  expect(await files()).toEqual(before)
})

test('members of an organisation, and their models, know nothing of what the others remember', async () => {
  await using bench = await start()
  const acme = createTenantApp(bench.app, { id: 'acme' })
  await using ann = await openWebDoor(acme, webUser('ann@acme.example'))
  await using bob = await openWebDoor(acme, webUser('bob@acme.example'))
  const [asAnn, asBob] = [ann, bob].map((client) => Object.assign(client, { model: bench.model }))

  const memory = await ann.post('/api/memory', { text: 'A secret habit' })
  const person = await ann.post('/api/people', { name: 'Sam', role: 'A secret agent' })
  const chat = await ann.post('/api/chats')
  const answer = await ann.ask(chat.id, 'A secret question')
  await ann.patch(`/api/chats/${chat.id}/message/${answer.id}/bookmark`, {})
  expect(await nextRequest(asAnn, 'Sam?')).toMatch(/A secret habit.*A secret agent/s)

  const own = await bob.post('/api/people', { name: 'Sam', fact: 'Plays chess', owner: 'ann@acme.example' })
  expect(own).toMatchObject({ owner: 'bob@acme.example', role: '' })
  for (const [method, path, body] of [
    ['POST', `memory/${memory.id}`, {}],
    ['POST', `memory/${memory.id}`, { action: 'delete' }],
    ['PATCH', `people/${person.id}`, {}],
    ['DELETE', `people/${person.id}`, {}],
    ['POST', `people/${person.id}/merge`, { intoId: own.id }],
    ['POST', `people/${own.id}/merge`, { intoId: person.id }],
  ] as const) {
    await expect(bob.request(method, `/api/${path}`, body), path).rejects.toMatchObject({ status: 404 })
  }
  const seen = [await nextRequest(asBob, 'Sam?')]
  for (const path of ['memory', 'memory/export', 'people'])
    seen.push(await (await bob.fetch(`/api/${path}`)).text())
  const reading = acme.tools
    .forMain()
    .filter(({ name }) => /^(memory_list|list_bookmarks|people_list)$/.test(name))
  for (const tool of reading) {
    expect((await callTool(asAnn, tool.name)).result).toContain('A secret')
    seen.push((await callTool(asBob, tool.name)).result!)
    seen.push(String(await tool.run({}, { app: acme, signal: new AbortController().signal, progress() {} })))
  }
  expect(reading).toHaveLength(3)
  expect([...seen, JSON.stringify(bob.events)].join()).not.toContain('A secret')
  await acme.shutdown()
})
