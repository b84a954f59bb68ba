import { expect, test, vi } from 'vitest'
import { config } from '../../../core/config.ts'
import type { StagedRun } from '../../../core/studies/run.ts'
import { type Stage, stage } from '../../../core/studies/stage.ts'
import { StudyRuns } from '../../../core/studies/study-runs.ts'
import { configure } from '../../config.ts'
import { describeModel, FAKE_MODELS } from '../../fakes/model-server.ts'
import { type Bench, start } from '../../start.ts'
import { holdAnswers, numbered, taskOf } from '../agents/crew.ts'

/** A kind of run whose only step is one stage over these tasks. */
function runStage({ app }: Bench, tasks: string[], more: Partial<Stage<string>> = {}, name = 'Trial') {
  const values = Promise.withResolvers<(string | undefined)[]>()
  const specs = tasks.map((task) => ({ name: task, task, allow: [] }))
  const accept = (result: string) => JSON.parse(result).found
  const runs = new StudyRuns<StagedRun>(app, {
    noun: 'trial',
    folder: 'trials',
    pipeline: async (runs, run) =>
      void values.resolve(await stage(runs, run, { title: 'looking', specs, accept, ...more })),
    failed: (_, { error }) => values.reject(error),
  })
  const run = runs.start({
    ...{ id: 't_1', name, goal: '', chatId: null, startedAt: 0, stage: 'starting' },
    ...{ status: 'running', swarms: [], unfinished: {}, cp: { today: '', stages: {} } },
  })
  /** Waits until the runner has looked at its agents a few more times. */
  async function looks(): Promise<void> {
    for (let round = 0; round < 3; round++) {
      run.note = ''
      await vi.waitUntil(() => run.note, { interval: 5 })
    }
  }
  return { runs, run, values: values.promise, looks }
}

const found = (what: string) => JSON.stringify({ found: what })
const statuses = ({ app }: Bench, swarmId: string) => app.agents.members(swarmId).map(({ status }) => status)

test('what fails or is not usable goes down the ladder, and only that', async () => {
  await using bench = await start()
  bench.model.models = [...FAKE_MODELS, describeModel('openrouter/free', 'Free')]
  const long = `Only the last model can do this task, whose name is longer than an agent's`
  bench.model.answer = (call) => {
    if (taskOf(call) === 'Never') return { status: 400, message: 'No.' }
    return taskOf(call) === 'Easy' || call.body.model === 'openrouter/free'
      ? found(call.body.model)
      : 'Words.'
  }
  const reasons: Record<number, unknown> = {}
  const { run, values } = runStage(bench, ['Easy', long, 'Never'], {
    onUnfinished: (position, { status }) => void Object.assign(reasons, { [position]: status }),
  })

  expect(await values).toEqual(['stealth/crouton-alpha', 'openrouter/free', undefined])
  expect(run.unfinished).toEqual({ looking: 1 })
  expect(reasons).toEqual({ 1: 'done', 2: 'error' })
  const swarms = run.swarms.map((id) => bench.app.agents.members(id))
  expect(swarms.map((members) => [members[0].swarmName, members.length])).toEqual([
    ['Trial: looking', 3],
    ['Trial: looking (try 2, Crouton)', 2],
    ['Trial: looking (try 3, Crouton)', 2],
    ['Trial: looking (try 4, Crouton)', 2],
    ['Trial: looking (try 5, free)', 2],
  ])
})

test('a long name leaves room for what its swarm does', async () => {
  await using bench = await start()
  bench.model.answer = found('It')
  const { run, values } = runStage(
    bench,
    ['Task'],
    {},
    'Is a balcony solar panel worth it for a flat facing east?',
  )
  await values
  expect(bench.app.agents.members(run.swarms[0])[0].swarmName).toBe(
    'Is a balcony solar panel worth it for a flat facin…: looking',
  )
})

test('a result of no use is judged once, however long the others take, and anew when its agent has gone on', async () => {
  configure({ stagePoll: 10 })
  await using bench = await start()
  const held = holdAnswers(bench.model)
  const accept = vi.fn((result: string) => (result === 'Words.' ? undefined : result))
  const { run, values, looks } = runStage(bench, numbered(2), { accept })
  await held.answer('Task 1', 'Words.')
  await vi.waitUntil(() => accept.mock.calls.length)
  await looks()
  expect(accept).toHaveBeenCalledTimes(1)
  await bench.post(`/api/agents/${bench.app.agents.members(run.swarms[0])[0].id}/message`, { text: 'Again' })
  await held.answer('Task 1', 'Good.')
  await held.answer('Task 2', 'Fine.')
  expect(await values).toEqual(['Good.', 'Fine.'])
})

test('clearing away the agents of a try stops nothing', async () => {
  await using bench = await start()
  const held = holdAnswers(bench.model)
  const { run, values } = runStage(bench, numbered(1))
  await held.asked('Task 1')
  bench.model.answer = found('next')
  bench.app.agents.remove(bench.app.agents.members(run.swarms[0])[0].id)
  expect(await values).toEqual(['next'])
})

test('stragglers are cut from 95 % on, but not while the program or their swarm is paused', async () => {
  configure({ stagePoll: 10, stragglerWait: 0 })
  await using bench = await start()
  const { app, model } = bench
  const held = holdAnswers(model)
  const tasks = numbered(20)
  const { run, values, looks } = runStage(bench, tasks)
  for (const task of tasks.slice(2)) await held.answer(task, found(task))
  await vi.waitUntil(() => run.note === 'looking, try 1: 18 of 20 finished')
  await looks()
  const [swarmId] = run.swarms
  expect(statuses(bench, swarmId).slice(0, 2)).toEqual(['running', 'running'])

  app.restarting = true
  await held.answer('Task 2', found('Task 2'))
  await vi.waitUntil(() => run.note?.includes('19 of 20'))
  await looks()
  app.agents.pauseSwarm(swarmId)
  app.restarting = false
  await looks()
  expect(statuses(bench, swarmId)[0]).toBe('running')

  model.answer = found('late')
  app.agents.resumeSwarm(swarmId)
  expect(await values).toEqual(['late', ...tasks.slice(1)])
  expect(run.swarms.map((id) => statuses(bench, id)[0])).toEqual(['stopped', 'done'])
})

test('a paused study goes on with nothing new, and only what works can be paused', async () => {
  configure({ stagePoll: 10 })
  await using bench = await start()
  const { agents } = bench.app
  const held = holdAnswers(bench.model)
  const { run, values } = runStage(bench, numbered(2))
  await held.asked('Task 1', 'Task 2')
  const [swarmId] = run.swarms
  agents.pauseSwarm(swarmId)
  await held.answer('Task 1', found('first'))
  await held.answer('Task 2', { status: 400, message: 'No.' })
  await vi.waitUntil(() => run.waitsFor === 'you have paused its agents')
  expect(run.swarms).toEqual([swarmId])

  bench.model.answer = found('next')
  agents.resumeSwarm(swarmId)
  expect(await values).toEqual(['first', 'next'])
  expect(run.waitsFor).toBeUndefined()
  // A worker of it has failed, but that one is seen to.
  expect(() => agents.pauseSwarm(swarmId)).toThrow('This swarm is finished')
})

test('a try that lasts too long is cut, however few have finished', async () => {
  configure({ stagePoll: 10, roundCap: config.roundCap })
  await using bench = await start({ settings: { maxParallelAgents: 1 } })
  const held = holdAnswers(bench.model)
  const { run, values } = runStage(bench, numbered(2))
  await held.asked('Task 1')
  const { roundCap } = config
  bench.model.answer = found('next')
  bench.app.events.listen((type) => type === 'agent.created' && Object.assign(config, { roundCap }))
  config.roundCap = 0

  expect(await values).toEqual(['next', 'next'])
  expect(statuses(bench, run.swarms[0])).toEqual(['stopped', 'stopped'])
})

test.each(['run', 'swarm'])('a stop of the %s ends the stage at once with what it has', async (what) => {
  await using bench = await start()
  const held = holdAnswers(bench.model)
  const { runs, run, values } = runStage(bench, numbered(2))
  await held.asked('Task 2')
  await held.answer('Task 1', found('one'))
  await bench.event('agent.status', ({ status }) => status === 'done')
  await (what === 'run' ? runs.stop(run) : bench.post(`/api/swarms/${run.swarms[0]}/stop`))

  expect(await values).toEqual(['one', undefined])
  await expect.poll(() => run.swarms.flatMap((id) => statuses(bench, id))).toEqual(['done', 'stopped'])
  expect(run).toMatchObject({ status: 'stopped', stage: 'stopped' })
})

test('a swarm that is stopped before its run is back at it gets no next try', async () => {
  await using bench = await start()
  const held = holdAnswers(bench.model)
  const { runs, run } = runStage(bench, numbered(2))
  await held.asked('Task 1', 'Task 2')
  const quit = bench.quit()
  runs.markForResume()
  await quit
  await bench.launch()
  const [swarmId] = run.swarms
  await expect.poll(() => statuses(bench, swarmId)).toEqual(['running', 'running'])
  await bench.post(`/api/swarms/${swarmId}/stop`)

  const again = new StudyRuns(bench.app, runs.kind)
  await again.resume()
  await expect.poll(() => again.get(run.id)).toMatchObject({ status: 'stopped', swarms: [swarmId] })
})
