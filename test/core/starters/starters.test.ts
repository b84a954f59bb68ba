import { expect, test } from 'vitest'
import { fillBlanks, type Starter } from '../../../common/starters.ts'
import type { Client } from '../../client.ts'
import { start } from '../../start.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const offered = async (client: Client): Promise<Starter[]> => (await client.get('/api/starters')).starters
const save = (client: Client, title: string, template = 'Text') =>
  client.post('/api/starters', { title, template })

test('pinned templates come first, then the most used, then the catalog', async () => {
  await using bench = await start()
  const [twice, once, pinned] = [
    await save(bench, 'Twice'),
    await save(bench, 'Once'),
    await save(bench, 'Pinned'),
  ]
  await save(bench, 'Unused')
  for (const { id } of [twice, twice, once]) await bench.post(`/api/starters/${id}/use`)
  await bench.post(`/api/starters/${pinned.id}/pin`)
  expect(await bench.post('/api/starters/builtin-swarm/pin')).toEqual({ ok: true, builtin: true })
  const titles = async () => (await offered(bench)).slice(0, 5).map(({ title }) => title)

  expect(await titles()).toEqual(['Pinned', 'Twice', 'Once', 'Unused', 'Research a topic'])
  await bench.post(`/api/starters/${pinned.id}/pin`, { pinned: false })
  await bench.post(`/api/starters/${once.id}/remove`)
  expect((await titles())[0]).toBe('Twice')
  expect(await offered(bench)).toHaveLength(23)
})

test('what is saved is checked, and an edit answers with its new blanks', async () => {
  await using bench = await start()
  await expect(save(bench, ' ')).rejects.toThrow('Give the template a title.')
  await expect(save(bench, 'A', ' \n')).rejects.toThrow('Give the template text.')
  await expect(save(bench, 'A', 'x'.repeat(20_001))).rejects.toThrow('Template text is too long.')
  await expect(bench.post('/api/starters/builtin-swarm', { title: 'A' })).rejects.toMatchObject(NOT_FOUND)
  const { id, category } = await save(bench, 'A', 'x'.repeat(20_000))
  expect(category).toBe('General')
  expect(
    await bench.post(`/api/starters/${id}`, { category: '', template: '{{ b }} {{a}} {{b}}' }),
  ).toMatchObject({
    category: '',
    placeholders: ['b', 'a'],
  })
})

test('a member gets their own templates, and no built-in one that needs the host', async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { ann, bob } = people
  await save(bench, "The host's")
  const { id } = await save(ann, 'Hers')
  expect(await offered(ann)).toHaveLength(9)
  expect((await offered(bob)).flatMap(({ requires }) => requires)).toEqual([])
  for (const action of ['', '/use', '/pin', '/remove'])
    await expect(bob.post(`/api/starters/${id}${action}`, {})).rejects.toMatchObject(NOT_FOUND)
  await ann.post(`/api/starters/${id}/remove`)
  await expect(bob.post(`/api/starters/${id}/bring-back`)).rejects.toMatchObject(NOT_FOUND)
  expect(await ann.post(`/api/starters/${id}/bring-back`)).toMatchObject({ title: 'Hers' })
  expect(await bob.post('/api/starters/builtin-swarm/use')).toEqual({ ok: true, builtin: true })
})

test('blanks are filled once, by their exact names, and an empty one stays', () => {
  const values = new Map(Object.entries({ topic: '$& {{other}}', other: '' }))
  expect(fillBlanks('{{ topic }} {{Topic}} {{ other }} {{constructor}}', values)).toBe(
    '$& {{other}} {{Topic}} {{other}} {{constructor}}',
  )
})
