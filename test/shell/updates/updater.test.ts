import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { config } from '../../../core/config.ts'
import { releaseIn, updateOf } from '../../../scripts/versions.mjs'
import { quit } from '../../../shell/quit.ts'
import { isIdleAndAway } from '../../../shell/relaunch.ts'
import type { Shell } from '../../../shell/shell.ts'
import { startAutoUpdate } from '../../../shell/updates/start.ts'
import { failTrial, mayStart } from '../../../shell/updates/trial.ts'
import { configure } from '../../config.ts'
import { holdAnswers, reaches, startAgent } from '../../core/agents/crew.ts'
import { serveFeed } from '../../fakes/update-feed.ts'
import { freshFolder, start } from '../../start.ts'
import { lockFile, putFiles } from './files.ts'

vi.mock('../../../shell/quit.ts', () => ({ quit: vi.fn() }))

const NEVER = 3_600_000

/** Version 1.9.0, installed, with a person at its window. Its feed's releases have next to nothing in them. */
async function installed() {
  const bench = await start()
  const [install, served] = [await freshFolder(), await freshFolder()]
  const feed = await serveFeed(served)
  putFiles(install, {
    'release.json': { version: '1.9.0' },
    'package.json': { version: '1.9.0' },
    'package-lock.json': lockFile('1.9.0'),
    'node_modules/tea/index.js': '',
    'dist/assets/Gallery-1.js': '',
    'dist/assets/Gallery-0.js': '',
  })
  const updateCheck = { first: NEVER, every: NEVER, afterWake: 1 }
  configure({ updateFeed: `${feed.origin}/stable`, updateCheck, awayPoll: 2, updateQuitDelay: 1 })
  const idleSeconds = vi.fn(async () => 0)
  const desktop = Object.assign(new EventEmitter(), { idleSeconds })
  const launch = { dataDir: bench.dir, args: [] }
  const shell = { launch, desktop, bridge: bench.bridge, core: bench.app } as unknown as Shell
  vi.mocked(quit).mockReset()
  onTestFinished(() => void (shell.quitting = true))

  async function publish(version: string, files = {}, description = {}) {
    const folder = await freshFolder()
    putFiles(join(folder, 'brennic-ai'), {
      'release.json': { version },
      'package-lock.json': lockFile(version),
      'scripts/prepare-update.mjs': '',
      ...files,
    })
    const archive = execFileSync('tar', ['-czf', '-', 'brennic-ai'], { cwd: folder })
    const file = `${version}.tar.gz`
    writeFileSync(join(served, file), archive)
    putFiles(served, { 'latest.json': { version, file, sha256: hash('sha256', archive), ...description } })
  }

  return {
    bench,
    shell,
    feed,
    install,
    idleSeconds,
    publish,
    begin: () => startAutoUpdate(shell, install),
    versions: () => (existsSync(join(install, '.versions')) ? readdirSync(join(install, '.versions')) : []),
    log: () =>
      readFileSync(join(bench.dir, 'logs', 'updater.log'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => line.replace(/^\d{4}-\S+Z /, '')),
    /** Waits until the updater has asked itself a few more times whether it may restart. */
    async attempts() {
      const before = idleSeconds.mock.calls.length
      await vi.waitUntil(() => idleSeconds.mock.calls.length > before + 2)
    },
    restarted: () => vi.waitUntil(() => vi.mocked(quit).mock.calls.length),
  }
}

type Copy = Awaited<ReturnType<typeof installed>>

test('it restarts only once nobody types and nothing works, and says so', async () => {
  const { bench, shell, install, idleSeconds, publish, begin, log, attempts, restarted } = await installed()
  const held = holdAnswers(bench.model)
  const updater = begin()
  await publish('1.10.0')
  shell.desktop.emit('wake')
  await bench.event('app.update', ({ status }) => status === 'ready')
  const told = bench.events.flatMap(({ type, data }) => (type === 'app.update' ? data.status : []))
  expect([...new Set(told)]).toEqual(['checking', 'downloading', 'ready'])
  const waits = async () => {
    await attempts()
    expect(updater.state()).toMatchObject({ status: 'ready', version: '1.10.0', percent: 100 })
  }
  await waits()

  // The person types in Quick Ask.
  shell.quickAsk = { window: { state: { focused: true } } } as never
  bench.bridge.windowActive = false
  await waits()

  await startAgent(bench, 'Work')
  idleSeconds.mockResolvedValue(120)
  await waits()
  const { id } = await bench.post('/api/chats')
  await bench.post(`/api/chats/${id}/send`, { text: 'Talk' })
  await held.answer('Work')
  await bench.event('agent.status', ({ status }) => status === 'done')
  await waits()
  expect(updateOf(install)).toBeUndefined()

  await held.answer('Talk')
  await restarted()
  expect(bench.app.restarting).toBe(true)
  expect(updateOf(install)).toBe(join(install, '.versions', '1.10.0'))
  expect(bench.bridge.notices).toContainEqual({
    title: 'Brennic AI is updating',
    body: 'Restarting into version 1.10.0. Running work pauses and picks up after.',
  })
  expect(log().slice(-2)).toEqual([
    'info paused for restart: {"agents":0,"chats":0,"jobs":0}',
    'info restarting into 1.10.0',
  ])
})

test('the waiting version outlasts failures and an empty feed; a newer one replaces it, and a quit installs that', async () => {
  const { feed, install, publish, begin, versions, log } = await installed()
  const updater = begin()
  await publish('1.9.0')
  expect(await updater.check()).toEqual({
    status: 'current',
    current: '1.9.0',
    checkedAt: expect.any(Number),
  })

  await publish('2.0.0')
  for (const [name, date] of [
    ['Gallery-0.js', '2026-01-01'],
    ['Gallery-1.js', '2026-02-01'],
  ] as const)
    utimesSync(join(install, 'dist/assets', name), new Date(date), new Date(date))
  await Promise.all([updater.check(), updater.check()])
  expect(await updater.check()).toMatchObject({ status: 'ready', version: '2.0.0' })
  expect(feed.requests.filter(({ path }) => path === '/stable/2.0.0.tar.gz')).toHaveLength(1)
  expect(statSync(join(install, 'node_modules/tea/index.js')).nlink).toBe(2)
  // A page that was opened before the update still finds its parts, however long that version was the newest.
  const parts = ['Gallery-1.js', 'Gallery-0.js'].map((name) => `.versions/2.0.0/dist/assets/${name}`)
  expect(parts.map((part) => existsSync(join(install, part)))).toEqual([true, false])

  await publish('2.0.1', {}, { sha256: 'none' })
  expect(await updater.check()).toMatchObject({ status: 'ready', error: expect.stringContaining('sha256') })
  await publish('1.8.0')
  expect(await updater.check()).toMatchObject({ status: 'ready', version: '2.0.0', error: undefined })

  await publish('2.1.0', { 'package-lock.json': lockFile('2.1.0', { 'node_modules/milk': {} }) })
  expect(await updater.check()).toMatchObject({ status: 'ready', version: '2.1.0' })
  expect(log()).toContain('info 2.1.0 replaces the waiting 2.0.0')
  expect(versions()).toEqual(['2.1.0'])
  expect(existsSync(join(install, '.versions/2.1.0/node_modules'))).toBe(false)

  updater.installWaiting()
  expect(updateOf(install)).toBe(join(install, '.versions', '2.1.0'))
  // A still newer version is unpacked over the install by hand.
  putFiles(install, { 'release.json': { version: '3.0.0' } })
  expect(updateOf(install)).toBeUndefined()
})

test('an update that never got up in two starts gives way, whatever ended them', async () => {
  const { install, publish, begin } = await installed()
  await publish('2.0.0')
  const updater = begin()
  await updater.check()
  updater.installWaiting()
  const folder = updateOf(install)!
  expect([1, 2, 3].map(() => mayStart(folder))).toEqual([true, true, false])
  expect(failTrial(folder)).toContain('1.9.0 takes over')
  expect(updateOf(install)).toBeUndefined()
  expect(await begin().check()).toMatchObject({ status: 'current', error: expect.stringContaining('2.0.0') })
  await publish('2.0.1')
  expect(await begin().check()).toMatchObject({ status: 'ready', version: '2.0.1' })
})

test('neither a private chat nor a comparison is lost to a restart', async () => {
  const { bench, shell } = await installed()
  vi.mocked(shell.desktop.idleSeconds).mockResolvedValue(120)
  const { id } = await bench.post('/api/chats', { private: true })
  expect(await isIdleAndAway(shell)).toBe(true)
  bench.model.answer = 'Fine.'
  await bench.post(`/api/chats/${id}/send`, { text: 'Talk' })
  await vi.waitUntil(() => bench.model.calls.length && !bench.app.chats.active.size)
  expect(await isIdleAndAway(shell)).toBe(false)
  await bench.app.store.deleteChat(id)

  const held = Promise.withResolvers<undefined>()
  vi.spyOn(bench.app.compare.runs.kind, 'pipeline').mockReturnValue(held.promise)
  const { model } = bench.app.store.getChat((await bench.post('/api/chats')).id)!
  const compared = bench.post('/api/compare', {
    prompt: 'Tea?',
    models: [model, { ...model, id: 'fake/small-free' }],
  })
  await bench.event('compare.created')
  expect(await isIdleAndAway(shell)).toBe(false)
  held.resolve(undefined)
  await compared
  expect(await isIdleAndAway(shell)).toBe(true)
})

test('after a kill it waits for the set-up that lives on, and trusts nothing that lies there', async () => {
  const { install, publish, begin } = await installed()
  const folder = join(install, '.versions', '2.0.0')
  await publish('2.0.0')
  await begin().check()
  putFiles(folder, { 'release.json': '', '.setup': String(process.pid) })

  const updater = begin()
  expect(await updater.check()).toMatchObject({ error: 'An earlier set-up of 2.0.0 is still at work.' })
  rmSync(join(folder, '.setup'))
  expect(await updater.check()).toMatchObject({ status: 'ready' })
  expect(releaseIn(folder)).toBe('2.0.0')
})

test.each<[string, (copy: Copy) => unknown]>([
  [
    'The download of latest.json broke off',
    ({ feed }) => feed.on('GET ', (_, res) => void res.write('{', () => res.socket?.end())),
  ],
  ['EEXIST', ({ publish }) => publish('2.0.0', { '.ready': '' })],
  ['does not match its checksum', ({ publish }) => publish('2.0.0', {}, { sha256: hash('sha256', '') })],
  [
    'does not hold version 2.0.0',
    ({ publish }) => publish('2.0.0', { 'release.json': { version: '1.9.0' } }),
  ],
  [
    'Setting up 2.0.0 failed: No room',
    ({ publish }) =>
      publish('2.0.0', { 'scripts/prepare-update.mjs': 'console.error("No room"); process.exitCode = 1' }),
  ],
  ['version must be three numbers', ({ publish }) => publish('2.0.0', {}, { version: '../..' })],
  ['file must be the name of a file', ({ publish }) => publish('2.0.0', {}, { file: '//example.com/a' })],
  ['answered 404 for latest.json', () => {}],
  [
    'not from http://updates.example',
    ({ bench }) => putFiles(bench.dir, { 'update-feed.json': { url: 'http://updates.example' } }),
  ],
  [
    'not from http://mirror.example',
    ({ feed }) =>
      feed.on('GET ', (_, res) => void res.writeHead(302, { location: 'http://mirror.example/a' }).end()),
  ],
])('never ready, and nothing is left: %s', async (error, arrange) => {
  const copy = await installed()
  await arrange(copy)
  const updater = copy.begin()
  expect(await updater.check()).toMatchObject({ status: 'error', error: expect.stringContaining(error) })
  updater.installWaiting()
  expect(copy.versions()).toEqual([])
  expect(copy.log().at(-1)).toMatch(/^error /)
})

test.each<[string, () => Promise<never>]>([
  ['info paused for restart: {"timedOut":true}', () => new Promise(() => {})],
  ['warn pauseForRestart failed: Disk full', () => Promise.reject(new Error('Disk full'))],
])('a pause that does not succeed holds nothing back: %s', async (line, pause) => {
  const { bench, publish, begin, log, restarted } = await installed()
  configure({ updatePausePatience: 1 })
  vi.spyOn(bench.app.agents, 'pauseForRestart').mockImplementation(pause)
  bench.bridge.windowActive = false
  await publish('2.0.0')
  await begin().check()
  await restarted()
  expect(log().slice(-2)).toEqual([line, 'info restarting into 2.0.0'])
  expect(bench.app.restarting).toBe(true)
})

test.each(['2.0.0', '2.0.1'])(
  'when the install fails, the paused work goes on, and the next check fetches %s',
  async (next) => {
    const { bench, install, publish, begin } = await installed()
    const updater = begin()
    const held = holdAnswers(bench.model)
    const { id } = await startAgent(bench, 'Work')
    await held.asked('Work')
    await bench.post('/api/app/prepare-update')
    bench.model.answer = 'Done.'
    await publish('2.0.0')
    await updater.check()
    rmSync(join(install, '.versions'), { recursive: true })
    bench.bridge.windowActive = false

    await reaches(bench, id, 'done')
    expect(updater.state()).toMatchObject({ status: 'ready', error: 'The folder of 2.0.0 is gone.' })
    expect([bench.app.restarting, vi.mocked(quit).mock.calls]).toEqual([false, []])
    await publish(next)
    await updater.check()
    await expect.poll(() => updateOf(install)).toBe(join(install, '.versions', next))
  },
)

test('a broken override is ignored, and without a feed nothing is tried', async () => {
  const { bench, feed, publish, begin, log } = await installed()
  await publish('1.9.0')
  putFiles(bench.dir, { 'update-feed.json': '{"url":' })
  expect(await begin().check()).toMatchObject({ status: 'current' })
  const url = config.updateFeed
  configure({ updateFeed: '' })
  expect(await begin().check()).toEqual({ status: 'idle', current: '1.9.0' })
  putFiles(bench.dir, { 'update-feed.json': { url } })
  expect(await begin().check()).toMatchObject({ status: 'current' })
  expect(log()).toEqual(['info no update feed is set', `info feed override: ${url}`])
  expect(feed.requests).toHaveLength(2)
})

test('a git checkout and a folder that cannot be written are never touched', async () => {
  const { bench, feed, install, publish, begin, versions } = await installed()
  await publish('2.0.0')

  chmodSync(install, 0o555)
  // Root may write everywhere, and the system asks for the real user.
  const script = `
    const { startAutoUpdate } = await import(${JSON.stringify(import.meta.resolve('../../../shell/updates/start.ts'))})
    if (process.getuid() === 0) process.setuid(65534)
    console.log((await startAutoUpdate({}, ${JSON.stringify(install)}).check()).status)`
  const status = execFileSync(process.execPath, ['--eval', script], { encoding: 'utf8' })
  chmodSync(install, 0o755)
  expect(status).toBe('managed\n')

  putFiles(install, { '.git/HEAD': '' })
  expect(await begin().check()).toEqual({ status: 'dev', current: '1.9.0' })
  expect([feed.requests, versions(), existsSync(join(bench.dir, 'logs', 'updater.log'))]).toEqual([
    [],
    [],
    false,
  ])
})
