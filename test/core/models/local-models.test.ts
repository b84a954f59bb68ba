import { expect, onTestFinished, test } from 'vitest'
import { fitFor } from '../../../common/models/local-catalog.ts'
import type { LocalServer } from '../../../common/models/models.ts'
import { deleteModel, listAll, unloadModel } from '../../../core/models/local-models.ts'
import { cancelPull, getJobs, startPull } from '../../../core/models/pull.ts'
import { startModelServer } from '../../fakes/model-server.ts'
import { modelApp } from './model-app.ts'

/** One server that only lists, an Ollama, one that is off, and one without an address. */
async function hub() {
  const it = await modelApp()
  const plain = (await startModelServer()).behaveLike({ kind: 'llama-server', models: { m1: {} } })
  onTestFinished(() => plain.close())
  const off = await startModelServer()
  await off.close()
  it.model.behaveLike({
    kind: 'ollama',
    models: { practice: {}, 'nomic-embed-text': { can: ['embedding'] } },
  })
  const server = (id: string, url: string): LocalServer => ({ id, name: id, url, context: 8192 })
  it.app.store.saveSettings({
    localServers: [
      server('heron', plain.url),
      server('mine', it.model.url),
      server('off', off.url),
      server('gateway', ''),
    ],
  })
  return Object.assign(it, { ollama: it.model.ollama! })
}

test('what the servers have installed: an Ollama is what answers as one', async () => {
  await using it = await hub()
  await it.app.models.quick({ provider: 'local', id: 'practice', server: 'mine' }, 'Hi')
  const { servers, diskGb } = await listAll(it.app)
  expect(diskGb).toBe(8)
  expect(servers).toMatchObject([
    {
      server: { id: 'heron', ollama: false },
      managed: false,
      installed: [{ name: 'm1', sizeGb: null }],
      down: false,
    },
    {
      server: { id: 'mine', ollama: true },
      managed: true,
      installed: [
        { name: 'practice', sizeGb: 4, loaded: true, embeds: false },
        { name: 'nomic-embed-text', loaded: false, embeds: true },
      ],
      running: ['practice'],
    },
    { down: true, error: expect.stringContaining('Nothing answers at this address.'), installed: [] },
  ])

  await it.model.close()
  const [, stopped] = (await listAll(it.app)).servers
  expect(stopped).toMatchObject({ server: { ollama: true }, managed: true, down: true, installed: [] })
  const wish = { server: 'mine', name: 'practice' }
  await expect(deleteModel(it.app, wish)).rejects.toThrow('Nothing answers at this address.')
  it.app.store.saveSettings({ localServers: [] })
  expect((await listAll(it.app)).servers).toEqual([])
  await expect(startPull(it.app, { model: 'qwen3:8b' })).rejects.toThrow('only available for Ollama')
})

test('a download reports its progress and ends as it ended', async () => {
  await using it = await hub()
  it.ollama.progress.splice(1, 0, 'garbage\n')
  const job = await startPull(it.app, { server: 'mine', model: ' acme/coder:7b-q4 ' })
  expect(job).toMatchObject({ status: 'downloading', message: 'Starting…', received: 0 })
  await expect.poll(() => job.status).toBe('done')
  expect(job).toMatchObject({ model: 'acme/coder:7b-q4', received: 1000, total: 1000, message: 'Downloaded' })
  expect(it.events.filter((event) => event.type === 'localmodels').length).toBeGreaterThan(5)

  it.ollama.progress = [{ status: 'pulling' }, '{"error":"no space left"}']
  const failed = await startPull(it.app, { server: 'mine', model: 'qwen3:8b' })
  await expect.poll(() => failed.status).toBe('error')
  expect(failed.message).toBe('no space left')
  expect(getJobs()).toContain(failed)

  it.ollama.progress = [{ status: 'pulling', total: 1000, completed: 400 }]
  const cutShort = await startPull(it.app, { server: 'mine', model: 'qwen3:8b' })
  await expect.poll(() => cutShort.status).toBe('error')
})

test('only sound tags go to servers that can download', async () => {
  await using it = await hub()
  for (const model of ['Qwen3:8B', '-rf', '', 'a b', '../x', `a${'b'.repeat(128)}`, undefined])
    await expect(startPull(it.app, { server: 'mine', model }), String(model)).rejects.toThrow(
      'Model tag is not valid.',
    )
  const foreign = { server: 'mine', model: 'hf.co/ann/Model-GGUF:Q4_K_M' }
  expect(await startPull(it.app, foreign)).toMatchObject(foreign)
  await expect(startPull(it.app, { server: 'heron', model: 'qwen3:8b' })).rejects.toThrow(
    'for Ollama servers',
  )
  await expect(deleteModel(it.app, { server: 'heron', name: 'm' })).rejects.toThrow('Only Ollama models')
})

test('cancelling takes the oldest download that fits', async () => {
  await using it = await hub()
  it.ollama.progress = [{ status: 'pulling' }, new Promise(() => {})]
  const older = await startPull(it.app, { server: 'mine', model: 'qwen3:4b' })
  const newer = await startPull(it.app, { server: 'mine', model: 'qwen3:4b' })
  await expect.poll(() => [older.message, newer.message]).toEqual(['pulling', 'pulling'])
  expect(cancelPull(it.app, { server: 'mine', model: 'other' })).toBe(false)
  expect(cancelPull(it.app, { server: 'mine', model: 'qwen3:4b' })).toBe(true)
  await expect.poll(() => older.message).toBe('Cancelled')
  expect([older.status, newer.status]).toEqual(['cancelled', 'downloading'])
  expect(cancelPull(it.app, { id: newer.id })).toBe(true)
  await expect.poll(() => it.model.requests.filter((request) => request.dropped)).toHaveLength(2)
})

test('models are unloaded and deleted', async () => {
  await using it = await hub()
  await it.app.models.quick({ provider: 'local', id: 'practice', server: 'mine' }, 'Hi')
  const running = async () => (await listAll(it.app)).servers[1].running
  expect(await running()).toEqual(['practice'])
  expect(await unloadModel(it.app, { model: 'practice' })).toEqual({
    ok: true,
    model: 'practice',
    server: 'mine',
  })
  expect(await running()).toEqual([])
  await deleteModel(it.app, { server: 'mine', name: 'practice' })
  expect(it.ollama.installed).toMatchObject([{ name: 'nomic-embed-text' }])
  await expect(deleteModel(it.app, { server: 'mine', name: 'practice' })).rejects.toThrow(
    'Delete failed (404)',
  )
  const told = it.events.flatMap(({ type, data }) => (type === 'localmodels' ? [data] : []))
  expect(told).toEqual([
    { action: 'unloaded', model: 'practice' },
    { action: 'deleted', name: 'practice' },
  ])
})

test('whether a model fits into the memory', () => {
  for (const [size, memory, fit] of [
    [8.1, 32, 'fits'],
    [15, 32, 'may'],
    [20, 32, 'wont'],
    [null, 32, 'may'],
    [20, 0, 'may'],
  ] as const)
    expect(fitFor(size, memory)).toBe(fit)
})
