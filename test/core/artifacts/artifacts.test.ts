import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { MAX_ARTIFACT_BYTES } from '../../../core/artifacts/artifacts.ts'
import { sanitizeArtifact } from '../../../core/artifacts/sanitize.ts'
import { type Bench, start } from '../../start.ts'
import { callTool } from '../memory/asking.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'
import { allFiles, dataFolder } from '../store/folder.ts'
import { allowWriting, makeArtifact } from './made.ts'

const SECRET = 'Surprise party'

const resultOf = async (...call: Parameters<typeof callTool>) => (await callTool(...call)).result

const tracesOf = ({ dir }: Bench, ...words: string[]) =>
  Object.entries(allFiles(dir)).flatMap(([name, text]) =>
    words.some((word) => text.includes(word)) ? name : [],
  )

test('a model makes, changes, reads and deletes one; versions and a new name outlast a restart', async () => {
  await using bench = await start()
  const { id, chat, step } = await makeArtifact(bench, {
    name: ' Tip\n calc: beta! ',
    content: 'One',
    chat_id: 'other',
  })
  expect(step.result).toContain(`Created live artifact "Tip calc: beta!" (version 1, id ${id}).`)
  expect((await bench.event('artifact.created')).artifact).toMatchObject({
    id,
    chatId: chat.id,
    kind: 'html',
  })
  expect(await resultOf(bench, 'list_artifacts')).toBe(
    `- ${id} "Tip calc: beta!" (html, version 1, 1 version)`,
  )

  expect(await callTool(bench, 'edit_artifact', { id, content: 'Two', name: 'Tips' })).toMatchObject({
    result: expect.stringContaining('Saved version 2 of "Tip calc: beta!".'),
    meta: { artifactId: id, version: 2 },
  })
  // The pages of all versions would go to every window with each new one.
  const { artifact } = await bench.event('artifact.updated')
  expect([artifact.content, artifact.versions[0].content]).toEqual([sanitizeArtifact('Two'), undefined])
  await bench.restart()
  expect(await resultOf(bench, 'list_artifacts')).toBe(`- ${id} "Tips" (html, version 2, 2 versions)`)
  expect(await resultOf(bench, 'get_artifact', { id })).toBe(
    `Artifact "Tips" version 2 (2 versions):\n\n${sanitizeArtifact('Two')}`,
  )
  const { versions } = await bench.get(`/api/artifacts/${id}`)
  expect(versions).toMatchObject(['One', 'Two'].map((text) => ({ content: sanitizeArtifact(text) })))

  expect(await resultOf(bench, 'delete_artifact', { id })).toBe(`Deleted artifact ${id}.`)
  expect(await callTool(bench, 'delete_artifact', { id })).toMatchObject({
    status: 'done',
    result: `No artifact ${id}. list_artifacts gives the ids.`,
  })
  expect(await callTool(bench, 'get_artifact', { id })).toMatchObject({ status: 'error' })
  expect(bench.app.store.fileMeta(versions[0].fileId)?.name).toBe('Tip calc: beta!.html')
})

test('versions that come at once get numbers of their own, and the download is always the newest', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/artifacts', { name: 'Чаевые: beta', content: 'One' })
  await Promise.all(['a', 'b', 'c'].map((content) => bench.post(`/api/artifacts/${id}/version`, { content })))
  const { versions, content } = await bench.get(`/api/artifacts/${id}`)
  expect(versions).toMatchObject([1, 2, 3, 4].map((n) => ({ n })))

  const download = await bench.fetch(`/api/artifacts/${id}/download`)
  expect(await download.text()).toBe(content)
  const name = `${encodeURIComponent('Чаевые beta')}.html`
  expect(Object.fromEntries(download.headers)).toMatchObject({
    'content-disposition': `attachment; filename="${name}"; filename*=UTF-8''${name}`,
    'content-security-policy': 'sandbox',
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
  })
})

test('what is refused leaves nothing behind', async () => {
  await using bench = await start()
  const room = MAX_ARTIFACT_BYTES - sanitizeArtifact('').length
  for (const [body, sentence] of [
    [{ kind: null, content: 'a' }, 'kind must be "html" or "js".'],
    [{ content: ' \n' }, 'content is required.'],
    [{ content: ['a'] }, 'content is required.'],
    [{ content: `${'a'.repeat(room - 1)}ä` }, 'Artifact is larger than 500 KB per version.'],
  ] as const) {
    await expect(bench.post('/api/artifacts', body)).rejects.toThrow(sentence)
  }
  await expect(bench.post('/api/artifacts/art_none/version', { content: 'a' })).rejects.toMatchObject({
    status: 404,
    message: 'Artifact not found',
  })
  expect(readdirSync(bench.app.store.filesDir)).toEqual([])
  expect(await bench.post('/api/artifacts', { content: 'a'.repeat(room) })).toMatchObject({
    name: 'Untitled artifact',
    versions: [{ size: MAX_ARTIFACT_BYTES }],
  })
})

test('a damaged list is set aside before anything is written over it', async () => {
  await using bench = await start({ dir: dataFolder({ 'artifacts.json': '[{"id": "art_half' }) })
  await bench.post('/api/artifacts', { content: 'New' })
  expect(tracesOf(bench, 'art_half')).toEqual([expect.stringMatching(/^artifacts\.json\.broken-\d+$/)])
})

test('a member’s artifact and its pages are theirs alone', async () => {
  await using bench = await start()
  await using team = await members(bench)
  const { acme, ann, bob } = team
  allowWriting(acme)
  const { id, versions } = await ann.post('/api/artifacts', { content: 'Mine' })
  expect(acme.store.fileMeta(versions[0].fileId)?.owner).toBe('ann@acme.example')
  for (const path of ['', '/download'])
    await expect(bob.get(`/api/artifacts/${id}${path}`)).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.post(`/api/artifacts/${id}/version`, { content: 'a' })).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.delete(`/api/artifacts/${id}`)).rejects.toMatchObject(NOT_FOUND)
  expect(await resultOf(bob, 'get_artifact', { id })).toContain(`No artifact ${id}.`)
  expect(await bob.get('/api/artifacts')).toEqual({ artifacts: [] })
  expect((await ann.get('/api/artifacts')).artifacts).toMatchObject([{ id, currentVersion: 1 }])
})

async function startWithPrivateArtifact() {
  const bench = await start()
  const chat = await bench.post('/api/chats', { private: true })
  const { id } = await makeArtifact(bench, { name: SECRET, content: SECRET }, chat.id)
  await bench.post(`/api/artifacts/${id}/version`, { content: `${SECRET} at eight` })
  return { bench, chat, id }
}

test('a private chat’s artifact is on no disk, unknown to other chats, and ends with its last branch', async () => {
  const { bench, chat, id } = await startWithPrivateArtifact()
  await bench.post('/api/artifacts', { content: 'For the list to be written' })
  expect(await resultOf(bench, 'list_artifacts', {}, chat.id)).toContain(SECRET)
  await callTool(bench, 'list_artifacts')
  expect(await callTool(bench, 'get_artifact', { id })).toMatchObject({ status: 'error' })
  bench.app.store.flushAll()
  expect(tracesOf(bench, SECRET)).toEqual([])

  const branch = await bench.post(`/api/chats/${chat.id}/fork`)
  await bench.delete(`/api/chats/${chat.id}`)
  expect((await bench.get(`/api/artifacts/${id}`)).content).toContain('at eight')
  await bench.delete(`/api/chats/${branch.id}`)
  await expect(bench.get(`/api/artifacts/${id}`)).rejects.toMatchObject(NOT_FOUND)
  await expect(bench.post('/api/artifacts', { content: SECRET, chatId: chat.id })).rejects.toThrow(
    'Chat not found',
  )
  expect(bench.app.store.privateFiles.size).toBe(0)
  await bench.quit()
  expect(tracesOf(bench, SECRET)).toEqual([])
})

test('saved to the history, a private chat takes its artifact along', async () => {
  const { bench, chat, id } = await startWithPrivateArtifact()
  await bench.app.store.persistPrivateChat(chat.id)
  await expect.poll(() => bench.app.store.privateFiles.size).toBe(0)
  await bench.restart()
  const { versions } = await bench.get(`/api/artifacts/${id}`)
  expect(versions).toMatchObject(
    [SECRET, `${SECRET} at eight`].map((text) => ({ content: sanitizeArtifact(text) })),
  )
})
