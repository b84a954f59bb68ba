import { expect, test } from 'vitest'
import { fitFor } from '../../../common/models/local-catalog.ts'
import type { LocalServer } from '../../../common/models/models.ts'
import { deleteModel, listAll, listInstalled, unloadModel } from '../../../core/models/local-models.ts'
import { cancelPull, getJobs, startPull } from '../../../core/models/pull.ts'
import { playOllama } from '../../fakes/ollama.ts'
import { modelApp } from './model-app.ts'

async function hub() {
  const it = await modelApp()
  const server = (id: string): LocalServer => ({ id, name: id, url: it.model.url, context: 8192 })
  it.app.store.saveSettings({
    localServers: [server('plain'), server('heron'), { ...server('gateway'), url: '' }],
  })
  return Object.assign(it, { ollama: playOllama(it.model) })
}

test('what the servers have installed', async () => {
  await using it = await hub()
  it.model.models = [{ id: 'm1' }]
  const { servers, diskGb } = await listAll(it.app)
  expect(diskGb).toBe(4)
  expect(servers).toMatchObject([
    {
      server: { id: 'plain', ollama: false },
      managed: false,
      installed: [{ name: 'm1', sizeGb: null }],
      down: false,
    },
    {
      server: { id: 'heron', ollama: true },
      managed: true,
      installed: [{ name: 'practice', sizeGb: 4, digest: 'f00d', loaded: true }],
      running: ['practice'],
    },
  ])
  it.model.on('GET /api/tags', () => Promise.reject(new Error('out of order')))
  expect(await listInstalled(it.app, 'heron')).toMatchObject({ down: true, error: 'HTTP 500', installed: [] })
  it.app.store.saveSettings({ localServers: [] })
  expect(await listInstalled(it.app)).toMatchObject({ server: null, down: true })
  expect(() => startPull(it.app, { model: 'qwen3:8b' })).toThrow('Downloads are only available for Ollama')
})

test('a download reports its progress and ends as it ended', async () => {
  await using it = await hub()
  it.ollama.progress.splice(1, 0, 'garbage\n')
  const job = startPull(it.app, { server: 'heron', model: ' acme/coder:7b-q4 ' })
  expect(job).toMatchObject({ status: 'downloading', message: 'Starting…', received: 0 })
  await expect.poll(() => job.status).toBe('done')
  expect(job).toMatchObject({ model: 'acme/coder:7b-q4', received: 1000, total: 1000, message: 'Downloaded' })
  expect(it.events.filter((event) => event.type === 'localmodels').length).toBeGreaterThan(5)

  it.ollama.progress = [{ status: 'pulling' }, '{"error":"no space left"}']
  const failed = startPull(it.app, { server: 'heron', model: 'qwen3:8b' })
  await expect.poll(() => failed.status).toBe('error')
  expect(failed.message).toBe('no space left')
  expect(getJobs()).toContain(failed)

  it.ollama.progress = [{ status: 'pulling', total: 1000, completed: 400 }]
  const cutShort = startPull(it.app, { server: 'heron', model: 'qwen3:8b' })
  await expect.poll(() => cutShort.status).toBe('error')
})

test('only sound tags go to servers that can download', async () => {
  await using it = await hub()
  for (const model of ['Qwen3:8B', '-rf', '', 'a b', '../x', `a${'b'.repeat(128)}`, undefined])
    expect(() => startPull(it.app, { server: 'heron', model }), String(model)).toThrow(
      'Model tag is not valid.',
    )
  expect(() => startPull(it.app, { server: 'plain', model: 'qwen3:8b' })).toThrow('only available for Ollama')
  await expect(deleteModel(it.app, { server: 'plain', name: 'm' })).rejects.toThrow('Only Ollama models')
})

test('cancelling takes the oldest download that fits', async () => {
  await using it = await hub()
  it.ollama.progress = [{ status: 'pulling' }, new Promise(() => {})]
  const [older, newer] = [1, 2].map(() => startPull(it.app, { server: 'heron', model: 'qwen3:4b' }))
  await expect.poll(() => newer.message).toBe('pulling')
  expect(cancelPull(it.app, { server: 'heron', model: 'other' })).toBe(false)
  expect(cancelPull(it.app, { server: 'heron', model: 'qwen3:4b' })).toBe(true)
  await expect.poll(() => older.message).toBe('Cancelled')
  expect([older.status, newer.status]).toEqual(['cancelled', 'downloading'])
  expect(cancelPull(it.app, { id: newer.id })).toBe(true)
  await expect.poll(() => it.model.requests.filter((request) => request.dropped)).toHaveLength(2)
})

test('models are unloaded and deleted', async () => {
  await using it = await hub()
  expect(await unloadModel(it.app, { server: 'heron', model: 'practice' })).toEqual({
    ok: true,
    model: 'practice',
    server: 'heron',
  })
  expect(it.ollama.loaded).toEqual([])
  await deleteModel(it.app, { server: 'heron', name: 'practice' })
  expect(it.ollama.installed).toEqual([])
  await expect(deleteModel(it.app, { server: 'heron', name: 'practice' })).rejects.toThrow(
    'Delete failed (404)',
  )
  const told = it.events.map((event) => event.data)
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
