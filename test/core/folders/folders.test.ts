import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { FolderRecord } from '../../../common/folders.ts'
import type { Client } from '../../client.ts'
import { start } from '../../start.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const make = (client: Client, name: string, parent?: FolderRecord): Promise<FolderRecord> =>
  client.post('/api/folders', { name, parentId: parent?.id })

const TOO_DEEP = { status: 400, message: 'Folders can be nested 3 levels deep.' }

test('siblings never share a name, whatever the case', async () => {
  await using bench = await start()
  const work = await make(bench, '  Work\n')
  const others = [await make(bench, 'work'), await make(bench, 'work'), await make(bench, 'work', work)]
  expect([work, ...others].map(({ name, order }) => `${name} @${order}`)).toEqual([
    'Work @0',
    'work 1 @1',
    'work 2 @2',
    'work @0',
  ])
  const change = (folder: FolderRecord, patch: object) => bench.patch(`/api/folders/${folder.id}`, patch)
  expect(await change(work, { parentId: '', name: 'Work' })).toEqual(work)
  expect((await change(work, { name: 'WORK' })).name).toBe('WORK')
  expect((await change(others[2], { parentId: null })).name).toBe('work 3')
  await expect(change(work, { name: ' ', order: 9 })).rejects.toThrow('Give the folder a name.')
  await change(others[1], { order: -1 })
  expect((await bench.get('/api/state')).folders.map(({ name }: FolderRecord) => name)).toEqual([
    'work 2',
    'WORK',
    'work 3',
    'work 1',
  ])
})

test('the tree stays a tree of three levels', async () => {
  await using bench = await start()
  const top = await make(bench, 'Top')
  const middle = await make(bench, 'Middle', top)
  const low = await make(bench, 'Low', middle)
  const pair = await make(bench, 'Pair')
  await make(bench, 'Below', pair)
  const move = (folder: FolderRecord, parentId: string) =>
    bench.post(`/api/folders/${folder.id}/move`, { parentId })

  await expect(make(bench, 'Fourth', low)).rejects.toMatchObject(TOO_DEEP)
  await expect(move(pair, middle.id)).rejects.toMatchObject(TOO_DEEP)
  await expect(move(top, top.id)).rejects.toThrow('A folder cannot be moved into itself.')
  await expect(move(top, low.id)).rejects.toThrow('A folder cannot be moved into one of its own subfolders.')
  await expect(move(top, 'f_none')).rejects.toMatchObject(NOT_FOUND)
  expect((await move(pair, top.id)).parentId).toBe(top.id)
})

test('deleting a folder loses no chat and no subfolder', async () => {
  await using bench = await start()
  const top = await make(bench, 'Top')
  const gone = await make(bench, 'Gone', top)
  const inner = await make(bench, 'Inner', gone)
  const chats = []
  for (const { id } of [gone, gone, inner]) chats.push(await bench.post('/api/chats', { folderId: id }))

  await bench.delete(`/api/folders/${gone.id}`)
  expect((await bench.event('chats.bulk')).metas).toHaveLength(2)
  expect(
    bench.events.filter(({ type }) => type === 'folders' || type === 'chats.bulk').slice(-2),
  ).toMatchObject([
    { data: { deleted: gone.id, folders: [{ name: 'Inner', parentId: top.id }, { name: 'Top' }] } },
    { data: { deleted: [] } },
  ])
  await bench.restart()
  const kept = await Promise.all(chats.map(({ id }) => bench.get(`/api/chats/${id}`)))
  expect(kept.map(({ folderId }) => folderId)).toEqual([null, null, inner.id])
})

test('members have folders of their own', async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { ann, bob } = people
  const hers = await make(ann, 'Clients')
  expect((await make(bob, 'Clients')).name).toBe('Clients')
  expect((await ann.get('/api/folders')).folders).toEqual([hers])
  await expect(bob.delete(`/api/folders/${hers.id}`)).rejects.toMatchObject(NOT_FOUND)
  await expect(make(bob, 'Inside', hers)).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.post('/api/chats', { folderId: hers.id })).rejects.toMatchObject(NOT_FOUND)
  expect((await bob.event('folders')).owner).toBe('bob@acme.example')
})

test('a loop of parents, written by hand, ends every walk', async () => {
  await using bench = await start()
  const loop = [
    { id: 'a', name: 'A', parentId: 'b' },
    { id: 'b', name: 'B', parentId: 'a' },
  ]
  await writeFile(join(bench.dir, 'folders.json'), JSON.stringify(loop))
  const top = await make(bench, 'Top')
  expect((await bench.post('/api/folders', { name: 'In', parentId: 'b' })).parentId).toBe('b')
  await expect(bench.patch('/api/folders/a', { parentId: top.id })).rejects.toMatchObject(TOO_DEEP)
})

test.for(['folders', 'projects', 'starters'])(
  '%s.json is read in its older form, and set aside when damaged',
  async (kind) => {
    await using bench = await start()
    const path = join(bench.dir, `${kind}.json`)
    const fields = { name: 'One', title: 'One', template: 'Text' }
    const ids = async () => JSON.parse(await readFile(path, 'utf8')).map(({ id }: { id: string }) => id)

    await writeFile(path, JSON.stringify({ [kind]: [{ id: 'old', ...fields }] }))
    await bench.post(`/api/${kind}`, fields)
    expect(await ids()).toContain('old')

    await writeFile(path, '[{"id": "cut off')
    const { id } = await bench.post(`/api/${kind}`, fields)
    expect(await ids()).toEqual([id])
    const aside = (await readdir(bench.dir)).find((name) => name.startsWith(`${kind}.json.broken-`))
    expect(await readFile(join(bench.dir, aside!), 'utf8')).toBe('[{"id": "cut off')
  },
)
