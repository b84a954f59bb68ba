import { writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { MediaJob } from '../../../common/media/jobs.ts'
import { kindEnabled, type TrayNotification } from '../../../common/tray.ts'
import { SeenTracker } from '../../../core/tray/seen-tracker.ts'
import { stopAllAgents } from '../../../core/tray/stop-all.ts'
import { type Bench, start } from '../../start.ts'
import { holdAnswers, ownDownloads, reaches, startAgent, startSwarm, statuses } from '../agents/crew.ts'
import { fanOutScript } from '../fan-out/script.ts'
import { fakeTool } from '../loop/fake-tool.ts'

async function away(): Promise<Bench> {
  const bench = await start()
  bench.bridge.windowActive = false
  return bench
}

const noticesOf = ({ bridge }: Bench) => bridge.notices as TrayNotification[]
/** Takes the notices so far, as "title: body". */
const told = (bench: Bench) =>
  noticesOf(bench)
    .splice(0)
    .map(({ title, body }) => `${title}: ${body}`)

test('an answer is told once, and only to somebody who is away', async () => {
  await using bench = await start()
  const { id: chatId } = await bench.post('/api/chats')
  bench.model.reply('Hello.')
  const { id: msgId } = await bench.ask(chatId, 'Hi')
  expect(told(bench)).toEqual([])

  bench.bridge.windowActive = false
  const end = { chatId, msgId, endedAt: 1 }
  for (const status of ['stopped', 'interrupted', 'done', 'done'] as const)
    bench.app.events.emit('msg.done', { ...end, status })
  expect(noticesOf(bench).splice(0)).toEqual([
    {
      title: 'Chat answer finished',
      body: '',
      kind: 'finished',
      owner: null,
      data: { kind: 'finished', chatId },
    },
  ])
  bench.app.events.emit('msg.done', { ...end, status: 'error', error: ` No\n\tway ${'x'.repeat(200)}` })
  expect(told(bench)).toEqual([`Chat answer failed: No way ${'x'.repeat(132)}…`])
})

test('a notice says how an agent ended, and a swarm speaks only through its reconciler and its note', async () => {
  await ownDownloads()
  await using bench = await away()
  const model = holdAnswers(bench.model)
  const [good, bad, slow] = await Promise.all(['Good', 'Bad', 'Slow'].map((task) => startAgent(bench, task)))
  await model.answer('Good', '## Tea\n\n**Green** tea')
  await reaches(bench, good.id, 'done')
  await model.answer('Bad', { status: 400, message: 'Not like this' })
  await reaches(bench, bad.id, 'error')
  await model.asked('Slow')
  bench.app.agents.stop(slow.id)
  await reaches(bench, slow.id, 'stopped')
  expect(noticesOf(bench)[0].data).toEqual({ kind: 'finished', agentId: good.id })
  expect(told(bench)).toEqual([
    'Agent finished: Good: Tea Green tea',
    expect.stringMatching(/^Agent failed: Bad: .*Not like this/),
    'Agent stopped: Slow: Stopped by the user',
  ])

  const { id: chatId } = await bench.post('/api/chats')
  await startSwarm(bench, ['One', 'Two'], { chatId })
  for (const task of ['One', 'Two']) await model.answer(task)
  await bench.event('chat.message')
  expect(told(bench)).toEqual([
    'Swarm reconciled: Crew: Merged.',
    expect.stringMatching(/^Swarm finished: Swarm "Crew" finished\. 2 of 2/),
  ])
})

async function fanOut(bench: Bench, script: Parameters<typeof fanOutScript>[0]) {
  const { id } = await bench.post('/api/chats')
  const args = {
    name: 'Tea',
    goal: 'Tea',
    branches: ['Green'],
    engineers_per_branch: 1,
    agents_per_branch: 1,
  }
  bench.model.answer = fanOutScript(script)
  bench.model.reply({ tools: [{ name: 'fan_out', args }] })
  await bench.ask(id, 'Fan out')
  return bench.app.fanOuts!.list()[0]
}

test('a study that fails is not told as finished', async () => {
  // The study's results cannot be saved where a file stands in the folder's place.
  const downloads = await ownDownloads()
  writeFileSync(downloads, '')
  await using bench = await away()
  const { work } = await fanOut(bench, {})
  await work
  expect(noticesOf(bench).filter(({ title }) => title.startsWith('Swarm'))).toMatchObject([
    { kind: 'error', title: 'Swarm failed', body: expect.stringContaining('"Tea" stopped with an error') },
  ])
})

test('stopping all agents stops their study, which would start them anew', async () => {
  await using bench = await away()
  const run = await fanOut(bench, { engineer: () => new Promise(() => {}) })
  await vi.waitUntil(() => bench.app.agents.members(run.swarms[0])[0]?.status === 'running')
  await stopAllAgents(bench.app)
  expect(run.status).toBe('stopped')
  await run.work
  await expect.poll(() => statuses(bench)).toEqual(['stopped'])
})

test('the tray counts work and questions, also while the window is active', async () => {
  await using bench = await start({ tools: [fakeTool('paint_wall', { risk: 'exec' })] })
  const tray = (tooltip: string) => {
    bench.events.length = 0
    return bench.event('tray.update', (snapshot) => snapshot.tooltip === `Brennic AI: ${tooltip}`)
  }
  const model = holdAnswers(bench.model)
  const [, { id: agentId }] = await Promise.all([
    tray('1 working, 0 waiting'),
    startAgent(bench, 'Paint', { tools: ['web'] }),
  ])
  const asking = tray('1 working, 2 waiting')
  await model.answer('Paint', { tools: [{ name: 'paint_wall' }] })
  expect(await asking).toMatchObject({
    badge: 2,
    nextApproval: { tool: 'paint_wall', agentId, chatId: null },
  })
  const idle = tray('0 working, 0 waiting')
  bench.app.agents.remove(agentId)
  expect(await idle).toMatchObject({ latestFinished: null, nextApproval: null })
})

test('a media job is told when it is seen to end', async () => {
  await using bench = await away()
  const list = (...jobs: Partial<MediaJob>[]) => bench.app.events.emit('media.jobs', { jobs } as never)
  const old = { id: 'old', status: 'done' } as const
  list(old, { id: 'cat', status: 'running' }, { id: 'sea', status: 'queued' })
  for (let twice = 0; twice < 2; twice++)
    list(
      old,
      { id: 'cat', status: 'done', label: 'A cat' },
      { id: 'sea', status: 'failed', kind: 'video', error: 'Full' },
    )
  expect(told(bench)).toEqual(['Photo finished: A cat', 'Video failed: Full'])
})

test('nothing of a private chat goes into a notice', async () => {
  await using bench = await away()
  const { id } = await bench.post('/api/chats', { private: true })
  bench.model.reply('A secret report', { status: 400, message: 'A secret was refused' })
  await reaches(bench, (await startAgent(bench, 'A secret task', { parentChatId: id })).id, 'done')
  await bench.ask(id, 'A secret')
  await bench.app.chats.postNote(id, 'A secret result', { source: 'swarm' })
  expect(told(bench)).toEqual(['Agent finished: ', 'Chat answer failed: ', 'Swarm finished: '])
})

test('a notice that the desktop does not show becomes a toast, and one that is switched off nothing', async () => {
  await using bench = await away()
  const ask = (tool: string) => void bench.app.approvals.request({ tool, risk: 'exec' })
  const { notifications } = bench.app.store.settings
  bench.bridge.notify = () => 'shown' as never
  bench.app.store.saveSettings({ notifications: { ...notifications, approval: false } })
  ask('sand_wall')
  bench.app.store.saveSettings({ notifications })
  ask('paint_the_wall')
  expect(await bench.event('toast')).toEqual({ kind: 'info', text: 'Needs approval: Allow paint the wall?' })
})

test.each([
  [{ enabled: false, errors: true }, false],
  [{ errors: false }, false],
  [{ finished: false, errors: 'no' }, true],
  [null, true],
])('with the switches %j errors are told: %s', (switches, isTold) => {
  expect(kindEnabled(switches, 'error')).toBe(isTold)
})

test('the oldest key is forgotten first, also when it was repeated', () => {
  const seen = new SeenTracker(2)
  expect([...'abacba'].map((key) => seen.check(key))).toEqual([true, true, false, true, false, true])
})
