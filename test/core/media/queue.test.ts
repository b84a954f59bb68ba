import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { config } from '../../../core/config.ts'
import { sendJson } from '../../fakes/http-server.ts'
import { MediaPc } from '../../fakes/media-pc.ts'
import { start } from '../../start.ts'
import { studio } from './studio.ts'

test('the queue shows place and time left, by the runner where that reports, and sits out a bad poll', async () => {
  const { bench, pc, direct, jobs } = await studio()
  pc.holds = true
  await direct('a red lighthouse')
  const job = Object.assign(await pc.job(0), { ahead: 2 })
  await expect.poll(jobs).toMatchObject([{ label: 'a red lighthouse', position: 2, etaS: 75, pc: 'Atelier' }])

  const own = { source: 'brennic', jobId: 'j0', kind: 'photo', status: 'running' }
  const other = { source: 'studio', jobId: 'j0', kind: 'video', status: 'queued' }
  pc.report = () => ({ pc: 'Atelier', items: [{ ...own, elapsedS: 10, expectedS: 40, etaS: 30 }, other] })
  const told = await bench.event('media.jobs', ({ queue }) => !!queue)
  expect(told).toMatchObject({
    jobs: [{ status: 'running', progress: 0.25, etaS: 30 }],
    queue: { others: [other] },
  })

  let looks = 0
  pc.on(`GET /jobs/${job.id}`, (_, response) =>
    ++looks < 3 ? sendJson(response, 500, {}) : { status: 'done' },
  )
  await bench.event('media.jobs', ({ jobs, queue }) => jobs[0].status === 'done' && !queue)
})

test('run times are learned and outlast a restart; a finished job leaves after half an hour', async () => {
  await using bench = await start()
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pass = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
  const newest = () => bench.app.mediaJobs!.snapshot().jobs[0]
  function run(seconds: number, status: 'running' | 'queued' = 'running') {
    const jobs = bench.app.mediaJobs!
    const { id } = jobs.add({})
    jobs.update(id, { status })
    pass(seconds)
    const view = newest()
    jobs.update(id, { status: 'done' })
    return view
  }
  expect(run(30)).toMatchObject({ expectedS: 25, elapsedS: 30, progress: 0.97, etaS: 5 })
  run(20)
  run(2)
  run(90, 'queued')
  const path = join(bench.dir, 'media-durations.json')
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ photo: [30, 20], video: [] })
  pass(30 * 60 + 1)
  expect(newest()).toBeUndefined()

  writeFileSync(path, '{"photo":[30,20],"video":["x"]}')
  await bench.restart()
  expect(run(1).expectedS).toBe(30)
  bench.app.mediaJobs!.add({ kind: 'video' })
  expect(newest().expectedS).toBe(178)
})

test('the runner is looked for at its address, then on this PC; the first that answers decides', async () => {
  const { bench, pc } = await studio()
  const away = await new MediaPc().listen()
  onTestFinished(() => away.close())
  config.localMediaRunner = pc.origin
  await bench.put('/api/settings', { media: { url: `${away.origin}/` } })
  expect(await bench.get('/api/media/status')).toMatchObject({
    reachable: true,
    url: away.origin,
    engines: null,
  })
  expect(pc.requests).toEqual([])
  expect(away.requests[0].headers.authorization).toBeUndefined()

  await away.close()
  await bench.restart()
  const status = await bench.get('/api/media/status')
  expect(status).toMatchObject({ url: pc.origin, engines: pc.engines, limits: { photo: { qwen: 2048 } } })
  const token = bench.app.store.getSecret('mediaApiToken')
  expect(token).toMatch(/^[\w-]{43}$/)
  expect(JSON.stringify([status, await bench.get('/api/state'), bench.events])).not.toContain(token)
})
