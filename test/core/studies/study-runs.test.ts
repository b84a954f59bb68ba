import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { App } from '../../../common/app.ts'
import { temporaryName } from '../../../core/store/json.ts'
import { failureNote, postOnce } from '../../../core/studies/notes.ts'
import type { StudyRun } from '../../../core/studies/run.ts'
import { type StudyKind, StudyRuns } from '../../../core/studies/study-runs.ts'
import { isUrgent } from '../../../core/system/background.ts'
import { configure } from '../../config.ts'
import { start } from '../../start.ts'
import { members } from '../playbooks/members.ts'

const trials = (app: App, pipeline: StudyKind<StudyRun>['pipeline'], more?: Partial<StudyKind<StudyRun>>) =>
  new StudyRuns<StudyRun>(app, {
    noun: 'trial',
    folder: 'trials',
    pipeline,
    ...more,
  })

const trial = (chatId: string | null): StudyRun => ({
  ...{ id: 't_1', name: 'Trial', goal: '', chatId, startedAt: 0 },
  ...{ status: 'running', stage: 'starting', cp: { today: '' } },
})

test('a note that reached the chat just before a kill is not posted again', async () => {
  await using bench = await start()
  const { id: chatId } = await bench.post('/api/chats')
  const post: StudyKind<StudyRun>['pipeline'] = async (runs, run) =>
    void (await postOnce(runs, run, { text: 'Done.', source: 'trial', meta: {} }))
  const run = trials(bench.app, post).start(trial(chatId))
  const file = join(bench.dir, 'trials', 't_1.json')
  const unposted = readFileSync(file)
  await run.work
  writeFileSync(file, unposted)

  const again = trials(bench.app, post)
  expect([await again.resume(), await again.resume()]).toEqual([1, 0])
  await again.get('t_1')!.work
  expect((await bench.get(`/api/chats/${chatId}`)).messages).toHaveLength(1)
})

test('a failure during a pause for an update is none: without a restart the run goes on', async () => {
  configure({ stagePoll: 5 })
  await using bench = await start()
  const { app } = bench
  // The start's own resumption ends a pause, too.
  await vi.waitUntil(() => app.restarting === false)
  app.restarting = true
  const pipeline = vi.fn().mockRejectedValueOnce(new Error('Paused'))
  const run = trials(app, pipeline).start(trial(null))
  await vi.waitUntil(() => pipeline.mock.settledResults.length)
  expect(run.status).toBe('running')
  app.restarting = false
  await run.work
  expect([run.status, pipeline.mock.calls.length]).toEqual(['done', 2])
})

test('a run that ended while the disk was full is not done again', async () => {
  configure({ saveRetry: 20 })
  vi.spyOn(console, 'error').mockReturnValue()
  await using bench = await start()
  const file = join(bench.dir, 'trials', 't_1.json')
  const fillDisk = async () => void mkdirSync(temporaryName(file))
  await trials(bench.app, fillDisk).start(trial(null)).work
  const saved = () => JSON.parse(readFileSync(file, 'utf8')).status
  expect(saved()).toBe('running')
  rmSync(temporaryName(file), { recursive: true })
  await expect.poll(saved).toBe('done')
})

test('a start takes no file apart whose run is over', async () => {
  await using bench = await start()
  const runs = trials(bench.app, async () => undefined)
  await runs.start(trial(null)).work
  const file = join(bench.dir, 'trials', 't_1.json')
  // Parsed, it would be set aside.
  const cutOff = readFileSync(file, 'utf8').slice(0, -1)
  writeFileSync(file, cutOff)
  expect(await trials(bench.app, async () => undefined).resume()).toBe(0)
  expect(readFileSync(file, 'utf8')).toBe(cutOff)
})

test('members hear only of their own runs that were picked up', async () => {
  await using bench = await start()
  await using org = await members(bench)
  const waits = () => new Promise<undefined>(() => {})
  const runs = trials(org.acme, waits)
  for (const [id, owner] of Object.entries({ t_1: 'ann', t_2: 'bob', t_3: 'bob' }))
    runs.start({ ...trial(null), id, owner: `${owner}@acme.example` })
  expect(await trials(org.acme, waits).resume()).toBe(3)
  const heard = [org.ann, org.bob].map(async (member) => (await member.event('toast')).text)
  expect(await Promise.all(heard)).toEqual([
    'Picked up 1 trial where it left off',
    'Picked up 2 trials where they left off',
  ])
})

test('a run stands behind the person, unless they watch it', async () => {
  await using bench = await start()
  const pipeline = async () => (isUrgent() ? 'first' : 'behind')
  const runs = [{}, { watched: true }].map((kind) => trials(bench.app, pipeline, kind).start(trial(null)))
  await Promise.all(runs.map(({ work }) => work))
  expect(runs.map(({ stage }) => stage)).toEqual(['behind', 'first'])
})

test('without a chat, a failure is told in a toast', async () => {
  await using bench = await start()
  const failed = failureNote('Trial', 'trial', 'trialId')
  trials(bench.app, () => Promise.reject(new Error('No.')), { failed }).start(trial(null))
  expect(await bench.event('toast')).toEqual({
    kind: 'bad',
    text: 'Trial "Trial" stopped with an error: No.',
  })
})

test("a private chat's run gets its file when the chat is saved", async () => {
  await using bench = await start()
  const { id: chatId } = await bench.post('/api/chats', { private: true })
  await trials(bench.app, async () => undefined).start(trial(chatId)).work
  const saved = () => JSON.parse(readFileSync(join(bench.dir, 'trials', 't_1.json'), 'utf8'))
  expect(saved).toThrow('ENOENT')
  await bench.app.store.persistPrivateChat(chatId)
  await expect.poll(saved).toMatchObject({ status: 'done' })
})
