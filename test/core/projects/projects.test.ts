import { expect, test } from 'vitest'
import type { ProjectRecord } from '../../../common/projects.ts'
import type { Client } from '../../client.ts'
import type { ModelServer } from '../../fakes/model-server.ts'
import { ANN, BOB, withFrontEnd } from '../../fakes/web-front-end.ts'
import { start } from '../../start.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const names = async (client: Client) =>
  (await client.get('/api/projects')).projects.map(({ name }: ProjectRecord) => name)

async function systemPrompt(client: Client & { model: ModelServer }, chatId: string): Promise<string> {
  client.model.reply('Fine.')
  await client.ask(chatId, 'Hello')
  return client.model.calls.at(-1)!.body.messages[0].content
}

test("a project's text and memories go with its own chats only, for as long as it is there", async () => {
  await using bench = await start()
  const flat = await bench.post('/api/projects', {
    name: ' Flat ',
    instructions: 'Be brief.',
    knowledge: 'Third floor.',
  })
  await bench.post('/api/memory', { text: 'The floors are oak', scope: 'project', projectId: flat.id })
  const shop = await bench.post('/api/projects', { name: 'Shop' })
  const inside = await bench.post('/api/chats', { projectId: flat.id })
  const outside = await bench.post('/api/chats')

  const prompt = await systemPrompt(bench, inside.id)
  expect(prompt).toContain('\n\n# Project: Flat\n\nBe brief.\n\nThird floor.')
  expect(prompt).toContain('The floors are oak')
  expect(await systemPrompt(bench, outside.id)).not.toMatch(/# Project|floors are oak/)

  await bench.patch(`/api/chats/${outside.id}`, { projectId: shop.id })
  expect(await systemPrompt(bench, outside.id)).toMatch(/\n\n# Project: Shop$/)

  await bench.delete(`/api/projects/${flat.id}`)
  expect(await systemPrompt(bench, inside.id)).not.toContain('# Project')
  await expect(bench.post('/api/chats', { projectId: flat.id })).rejects.toMatchObject(NOT_FOUND)
})

test('a refused change changes nothing', async () => {
  await using bench = await start()
  const project = await bench.post('/api/projects', { name: 'Flat' })
  expect(project).toMatchObject({ org: 'ravedudiri', sharing: 'org', owner: null, instructions: '' })
  for (const [patch, message] of [
    [{ name: 'New', sharing: 'public' }, 'Sharing must be "org" or "private".'],
    [{ name: ' ', knowledge: 'New' }, 'Give the project a name.'],
  ] as const)
    await expect(bench.patch(`/api/projects/${project.id}`, patch)).rejects.toMatchObject({
      status: 400,
      message,
    })
  expect(await bench.get('/api/projects')).toEqual({ projects: [project] })
})

test('members see what their organisation shares, and change only their own', async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { ann, bob, eve } = people
  await bench.post('/api/projects', { name: 'Host alone', org: null })
  await bench.post('/api/projects', { name: 'For Acme', org: 'acme' })
  await bench.post('/api/projects', { name: 'Kept by the host', org: 'acme', sharing: 'private' })
  const shared = await ann.post('/api/projects', { name: 'Shared', org: 'other' })
  const secret = await ann.post('/api/projects', { name: 'Secret', sharing: 'private' })

  expect(await names(bench)).toHaveLength(5)
  expect(await names(ann)).toEqual(['For Acme', 'Shared', 'Secret'])
  expect(await names(bob)).toEqual(['For Acme', 'Shared'])
  expect(await names(eve)).toEqual([])
  await expect(bob.patch(`/api/projects/${shared.id}`, { name: 'Mine' })).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.delete(`/api/projects/${shared.id}`)).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.post('/api/chats', { projectId: secret.id })).rejects.toMatchObject(NOT_FOUND)

  const chat = await bob.post('/api/chats', { projectId: shared.id })
  expect(await systemPrompt(bob, chat.id)).toContain('# Project: Shared')
  const hidden = await ann.patch(`/api/projects/${shared.id}`, { sharing: 'private', org: 'other' })
  expect(hidden.org).toBe('acme')
  expect(await systemPrompt(bob, chat.id)).not.toContain('# Project')
})

test('a shared project comes and goes at once on the pages of colleagues', async () => {
  await using host = await start()
  const front = await withFrontEnd(host)
  const [ann, bob] = [await front.enter(ANN), await front.enter(BOB)]
  const { id } = await ann.post('/api/projects', { name: 'Shared' })
  const { at: shared } = await bob.event('projects.updated')
  await ann.delete(`/api/projects/${id}`)
  await bob.event('projects.updated', ({ at }) => at > shared)
})
