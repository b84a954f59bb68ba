import { randomBytes } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DEFAULT_MODEL } from '../../../common/models/default-model.ts'
import { is } from '../../../common/shape.ts'
import { listFile } from '../../../core/store/data-file.ts'
import { maybe } from '../../../core/store/form.ts'
import { Store } from '../../../core/store/store.ts'
import { cryptWith } from '../../../shell/desktop/secret-storage.ts'
import { startModelServer } from '../../fakes/model-server.ts'
import { Bench, freshFolder, start } from '../../start.ts'

const DEEP = `${'{"a":'.repeat(3500)}1${'}'.repeat(3500)}`

/** A text is written as it stands. */
async function folderWith(files: Record<string, unknown>): Promise<string> {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const dir = await freshFolder()
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, name)), { recursive: true })
    writeFileSync(join(dir, name), typeof content === 'string' ? content : JSON.stringify(content))
  }
  return dir
}

const setAside = (dir: string) =>
  readdirSync(dir)
    .filter((name) => /\.(broken|corrupt)-\d+/.test(name))
    .map((name) => readFileSync(join(dir, name), 'utf8'))

test.for([
  ['empty', '', []],
  ['cut in half', '[{"id": "a"', []],
  ['no list', '{"id": "a"}', []],
  ['sound in part', '[null, {"id": "a"}, {"id": 5}]', [{ id: 'a' }]],
] as const)('a list file that is %s is kept aside, and told of once', async ([, content, left]) => {
  const store = new Store(await folderWith({ 'notes.json': content }))
  const file = listFile(store, 'notes.json', is.record({ id: is.required(is.id) }))
  expect([file.read(), file.read()]).toEqual([left, left])
  file.write([{ id: 'b' }])
  expect(file.read()).toEqual([{ id: 'b' }])
  expect(setAside(store.dir)).toEqual([content])
  expect(store.untoldDamage).toHaveLength(1)
})

test.for<[string, unknown]>([
  ['outbox.json', { items: [null] }],
  ['outbox.json', '{"items'],
  ['usage.json', { models: {}, days: { x: null } }],
  ['usage.json', { models: {}, days: { x: { someday: {} } } }],
  ['usage.json', { models: {}, total: null }],
  ['usage.json', { models: {}, total: { cost: {} } }],
  ['secrets.json', []],
  ['settings.json', []],
  ['settings.json', `{"any": ${DEEP}}`],
  ['settings.json', { accessibility: null, chatModel: 'x', alwaysAllow: null, split: {} }],
])('the program starts and answers with a damaged %s (%#), and says so', async ([name, content]) => {
  const dir = await folderWith({ [name]: content })
  const written = readFileSync(join(dir, name), 'utf8')
  await using bench = await start({ dir })
  expect((await bench.event('toast')).text).toContain(name)
  expect(setAside(dir)).toEqual([written])
  const { id } = await bench.post('/api/chats')
  expect(await bench.ask(id, 'Hello')).toMatchObject({ status: 'done' })
  await bench.get('/api/usage')
})

test.each(['braveKey', 'vault:bank'])('%s behind a locked keyring is told of', async (name) => {
  const dir = await folderWith({ 'secrets.json': { [name]: { enc: 'locked' } } })
  await using bench = await start({ dir })
  expect((await bench.event('toast')).text).toContain('no unlocked keyring')
})

test('after a move to another PC lost keys and passwords are told of, once, and marked', async () => {
  const dir = await freshFolder()
  const keyring = () => cryptWith(randomBytes(32))
  await using bench = new Bench(dir, { dir, signedIn: false }, await startModelServer())
  bench.bridge.crypt = keyring()
  await bench.launch()
  bench.app.store.setSecret('braveKey', 'brave')
  await bench.post('/api/vault', { service: 'Bank', label: 'Mine', username: 'ann', password: 'p4ss' })
  const told = () =>
    bench.events.filter((event) => JSON.stringify(event).includes('cannot be read here')).length
  expect(told()).toBe(0)

  bench.bridge.crypt = keyring()
  await bench.restart()
  await expect.poll(told).toBe(1)
  const login = async () => (await bench.get('/api/vault')).groups[0].entries[0]
  expect(await login()).toMatchObject({ hasPassword: false, isPasswordLost: true })
  await expect(bench.app.resolveVaultSecret!('bank')).rejects.toThrow('saved, but cannot be read on this PC')
  await bench.restart()
  await bench.post(`/api/vault/${(await login()).id}`, { password: 'p4ss' })
  expect(await login()).toMatchObject({ hasPassword: true })
  const lostKeys = async () => (await bench.get('/api/state')).lostKeys
  expect(await lostKeys()).toEqual(['braveKey'])
  await bench.put('/api/secrets', { braveKey: 'brave' })
  expect(await lostKeys()).toEqual([])
  expect(told()).toBe(1)
})

test('a file that was edited with a byte-order mark is no damage', async () => {
  const store = new Store(await folderWith({ 'settings.json': '\uFEFF{"theme": "light"}' }))
  expect(store.settings.theme).toBe('light')
  expect(setAside(store.dir)).toEqual([])
})

test('a bad field costs only itself, and a missing one is no damage', async () => {
  const NOTE = { id: is.required(is.id), title: '', tags: [''], dueAt: maybe(0), by: { name: 'Nobody' } }
  const blank = { title: '', tags: [], by: { name: 'Nobody' } }
  const cases = [
    [{ id: 'a', dueAt: null, own: 1 }, { id: 'a', ...blank, dueAt: null, own: 1 }, 0],
    [{ id: 'a', title: {}, tags: ['x', 5], dueAt: 'soon', by: [] }, { id: 'a', ...blank, tags: ['x'] }, 1],
  ] as const
  for (const [stored, read, copies] of cases) {
    const store = new Store(await folderWith({ 'notes.json': [stored] }))
    expect(listFile(store, 'notes.json', NOTE).read()).toStrictEqual([read])
    expect(setAside(store.dir)).toEqual(Array(copies).fill(JSON.stringify([stored])))
  }
})

test('a day without a date does not hold up the usage', async () => {
  await using bench = await start()
  await bench.ask((await bench.post('/api/chats')).id, 'Hello')
  for (const byDate of Object.values(bench.app.usage.data.days))
    byDate['NaN-NaN-NaN'] = Object.values(byDate)[0]
  expect((await bench.get('/api/usage?days=7')).range.daily).toHaveLength(7)
})

test('what is sound in the settings stays', async () => {
  const mine = { id: 'mine', name: 'Mine', url: 'http://127.0.0.1:2/v1', context: 1 }
  const saved = {
    settingsVersion: 13,
    theme: 'light',
    localServers: [null, mine],
    web: { port: 'x', enabled: true },
  }
  const { settings } = new Store(await folderWith({ 'settings.json': saved }))
  expect(settings).toMatchObject({
    theme: 'light',
    localServers: [mine],
    web: { port: 47820, enabled: true },
  })
})

test('a damaged chat keeps its words, and can be searched, exported and continued', async () => {
  const step = { type: 'tool', id: 't', name: 'look', status: 'done', result: '', args: 'DEEP' }
  const messages = [
    null,
    { id: 'm_1', role: 'user', text: 'Walrus' },
    { id: 'm_2', role: 'assistant', status: 'done', parts: [null, step, { type: 'text', text: 'Tusks' }] },
  ]
  const dir = await folderWith({
    'chats/c_1.json': JSON.stringify({ id: 'c_1', model: 5, messages }).replace('"DEEP"', DEEP),
    'chats/c_2.json': { id: 'c_2', title: { a: 1 }, messages: [] },
    'chats/c_3.json': [],
  })
  await using bench = await start({ dir })
  bench.app.downloadsDir = join(dir, 'Downloads')
  expect((await bench.get('/api/chats/search?q=tusks')).chats).toMatchObject([{ id: 'c_1' }])
  expect(await bench.get('/api/chats/c_2')).toMatchObject({ title: '', model: DEFAULT_MODEL })
  const { path } = await bench.post('/api/chats/c_1/export-file')
  expect(path).toBe(join(dir, 'Downloads', 'chat.md'))
  expect(readFileSync(path, 'utf8')).toContain('Walrus')
  expect(await bench.ask('c_1', 'And?')).toMatchObject({ status: 'done' })
  expect(setAside(join(dir, 'chats'))).toHaveLength(3)
})

test('chats whose files were damaged or taken away leave the list, and keep nothing from starting', async () => {
  const dir = await folderWith({})
  const before = new Store(dir)
  const [cut, linked, whole] = [1, 2, 3].map(() => before.createChat(DEFAULT_MODEL).id)
  before.close()
  const fileOf = (id: string) => join(dir, 'chats', `${id}.json`)
  rmSync(fileOf(linked))
  symlinkSync(join(dir, 'nowhere'), fileOf(linked))
  const store = new Store(dir)
  truncateSync(fileOf(cut), 20)
  expect(store.getChat(cut)).toBeUndefined()
  expect(store.listChats().map(({ id }) => id)).toEqual([whole])

  rmSync(join(dir, 'index.json'))
  mkdirSync(join(dir, 'index.json'))
  expect(new Store(dir).listChats().map(({ id }) => id)).toEqual([whole])
})

test('what a killed program left half written is cleared away, and nothing else', async () => {
  const gone = 2 ** 22 + 1
  const left = [`settings.json.${gone}.tmp`, `index.json.${gone}.tmp3`, `chats/c_1.json.${gone}.tmp`]
  const kept = [`chats/c_1.json.${process.ppid}.tmp`, 'notes.tmp', `exports/plan.${gone}.tmp`]
  const dir = await folderWith(Object.fromEntries([...left, ...kept].map((name) => [name, ''])))
  await using _ = await start({ dir })
  await vi.waitFor(() =>
    expect([...left, ...kept].filter((name) => existsSync(join(dir, name)))).toEqual(kept),
  )
})
