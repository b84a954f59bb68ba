import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import {
  allAgents,
  holdAnswers,
  numbered,
  ownDownloads,
  reaches,
  startAgent,
  startSwarm,
  taskOf,
} from '../../../core/agents/crew.ts'
import { freshFolder, start } from '../../../start.ts'
import { obstacles } from '../../inspect.ts'
import {
  doubleClick,
  gone,
  named,
  openChat,
  openWindow,
  press,
  pressNamed,
  pressText,
  see,
} from '../../window.ts'

const labels = (page: Page, selector: string) =>
  page.$$eval(selector, (found) => found.map(({ ariaLabel }) => ariaLabel!))

test('an agent is started from the form, watched, sent on and removed', async () => {
  await using bench = await start()
  const rest = Promise.withResolvers()
  bench.model.reply({ text: ['Looking ', 'closely. ', rest.promise, 'All is well.'] })
  const page = await openWindow(bench)
  await see(page, 'No agents yet')
  await pressText(page, 'New agent')
  await page.waitForSelector('#agents-panel textarea:focus')
  await page.keyboard.type('Audit   the repo now please')
  expect(await obstacles(page)).toEqual([])
  for (const chip of await page.$$('.agents-form .chip')) await chip.click()
  await page.waitForSelector('#agents-panel [type=submit]:disabled')
  await pressText(page, 'Memory')
  await pressText(page, 'Start agent')

  await see(page, 'Looking closely.')
  await see(page, '1 working')
  await page.waitForSelector(`${named('Hide agents')} ::-p-text(1)`)
  expect(await allAgents(bench)).toMatchObject([{ name: 'Audit the repo now', tools: ['memory'] }])
  rest.resolve(null)
  await see(page, 'Final report')
  await see(page, 'Agent finished: Audit the repo now')
  await press(page, 'Compact agent Audit the repo now')
  await see(page, 'Not compacted: ')
  expect(await obstacles(page)).toEqual([])

  // Enter pressed twice ends nothing.
  const [pressed, more] = [Promise.withResolvers(), 'Still well.']
  bench.model.reply({ text: ['Hm. ', pressed.promise, more] })
  await page.type(named('Follow-up for this agent'), 'And now?\n')
  await see(page, 'Hm.')
  await page.keyboard.press('Enter')
  pressed.resolve(null)
  await page.waitForSelector('.agents-report ::-p-text(Still well.)')
  // Whoever types on writes to the agent, and not into the chat.
  await page.waitForSelector(`${named('Follow-up for this agent')}:focus`)
  await press(page, 'Back to all agents')
  await see(page, 'started by you')
  await press(page, 'Open Audit the repo now')
  await press(page, 'Remove agent')
  await pressNamed(page, 'Remove')
  await see(page, 'No agents yet')
})

test('a double click on Stop does not remove the agent, and a half-written follow-up waits', async () => {
  await using bench = await start()
  holdAnswers(bench.model)
  const page = await openWindow(bench)
  await startAgent(bench, 'Read', { name: 'Reader' })
  await press(page, 'Open Reader')
  const removable = () => page.waitForSelector(named('Remove agent'))
  // The icon that comes in its place lies at its end.
  await doubleClick(page, '.agents-panel > .side:last-child header .danger', removable, { fromEnd: 8 })
  const field = named('Follow-up for this agent')
  await page.type(field, 'And now')
  await press(page, 'Back to all agents')
  await press(page, 'Open Reader')
  expect(await page.$eval(field, (line) => (line as HTMLInputElement).value)).toBe('And now')
})

test('an agent whose model is busy says when it is asked again, and forgets it when it is sent on', async () => {
  await using bench = await start()
  const rest = Promise.withResolvers()
  const page = await openWindow(bench)
  bench.model.reply({ status: 429, retryAfter: 120 }, { text: ['Here I am.', rest.promise] })
  await startAgent(bench, 'Read')
  await see(page, 'Rate limited. Trying again…')
  await press(page, 'Open Read')
  await see(page, 'Rate limited. Retrying in')
  await press(page, 'Back to all agents')
  await press(page, 'Stop Read')
  await press(page, 'Open Read')
  await page.type(named('Follow-up for this agent'), 'And now?\n')
  await see(page, 'Here I am.')
  await press(page, 'Back to all agents')
  await page.waitForSelector('.agents-card ::-p-text(Here I am.)')
  rest.resolve(null)
})

test('the timeline is filtered, searched, replayed and exported without its secrets, also without its route', async () => {
  await using bench = await start()
  const read = { name: 'read_file', args: { path: '/nowhere/notes.txt', password: 'hunter2' } }
  bench.model.reply({ reasoning: 'Hm.', tools: [read] }, 'The harbour is closed.')
  const { id } = await startAgent(bench, 'Read')
  await reaches(bench, id, 'done')
  const page = await openWindow(bench)
  await press(page, 'Open Read')
  await press(page, 'Timeline tab')
  await page.select(named('Replay speed'), '4')
  await press(page, 'Play')
  await see(page, '6 of 6')
  await page.waitForSelector(named('Play'))
  expect(await obstacles(page)).toEqual([])
  await press(page, 'Filter Errors')
  await see(page, '1 of 1')
  await press(page, 'Transcript tab')
  await page.waitForSelector("[data-marked] ::-p-text(didn't work)")

  await page.setRequestInterception(true)
  page.on('request', (request) => (request.url().endsWith('/trace') ? request.abort() : request.continue()))
  await press(page, 'Timeline tab')
  await page.locator(named('Search timeline spans')).fill('HARBOUR')
  await see(page, 'Now: Text — done')
  await page.locator(named('Search timeline spans')).fill('hunter2')
  await see(page, 'No spans match this filter.')

  await page.evaluate(() =>
    addEventListener('click', async (event) => {
      if (!(event.target instanceof HTMLAnchorElement)) return
      event.preventDefault()
      document.title = event.target.download
    }),
  )
  await press(page, 'Export trace')
  await expect.poll(() => page.title()).toBe(`agent-${id}-trace.md`)
  const report = await (await bench.fetch(`/api/agents/${id}/trace.md`)).text()
  expect(report).toMatch(/^# Agent Timeline: Read\n.*"password":"\[redacted\]"/s)
  for (const path of ['agents/gone/trace', 'agents/gone/trace.md', 'swarms/gone/graph'])
    expect((await bench.fetch(`/api/${path}`)).status).toBe(404)
})

test('a swarm is steered, its straggler retried, and its answer opened and saved', async () => {
  const downloads = await ownDownloads()
  await using bench = await start()
  const model = holdAnswers(bench.model)
  const page = await openWindow(bench)
  const swarmId = await startSwarm(bench, ['A', 'B', 'C'], { reconcile: false })
  const summary = () => bench.get(`/api/swarms/${swarmId}/summary`)
  await press(page, 'Pause swarm')
  await press(page, 'Resume swarm')

  // What is being typed survives the summaries that other steering brings.
  await page.type('.agents-steering textarea', 'As a table')
  await bench.post(`/api/swarms/${swarmId}/steer`, { note: 'From elsewhere' })
  await see(page, 'steer: From elsewhere')
  await page.type('[placeholder^="One new assignment"]', 'D\n')
  await page.waitForSelector(named('Open Extra: D, Working'))
  await expect.poll(summary).toMatchObject({ instructions: 'As a table' })
  await page.type('.agents-steering textarea', '!')
  await press(page, 'Hide agents')
  await expect.poll(summary).toMatchObject({ instructions: 'As a table!' })
  await press(page, 'Show agents')
  expect(await obstacles(page)).toEqual([])

  await model.answer('A', { status: 400, message: 'Refused' })
  await model.asked('B', 'C', 'D')
  bench.model.answer = 'Merged and ready.'
  for (const task of ['B', 'C', 'D']) await model.answer(task)
  await see(page, "4 agents · 0 working · 3 finished · 1 didn't finish")
  await see(page, '3 of 4 agents finished, 1 did not')
  await press(page, 'Retry 1 stragglers')
  await page.waitForSelector(named('Open A, Done'))

  const merged = Promise.withResolvers()
  bench.model.answer = { text: ['Merged ', merged.promise, 'and ready.'] }
  // By the second click another button lies there.
  await doubleClick(page, named('Reconcile Crew'), () =>
    page.waitForSelector(named('Stop all agents in Crew')),
  )
  merged.resolve(undefined)
  await page.waitForSelector(`${named('Open the combined answer')} ::-p-text(Merged and ready.)`)
  expect((await allAgents(bench)).filter(({ role }) => role === 'reconciler')).toHaveLength(1)
  await pressText(page, 'Save to Downloads')
  await see(page, `Saved to ${downloads.slice(0, 4)}`)
  await press(page, 'Clear finished agents')
  await pressNamed(page, 'Remove')
  await see(page, 'No agents yet')
})

test('a combined answer says that it is older than an agent that was started again', async () => {
  await using bench = await start()
  const model = holdAnswers(bench.model)
  const page = await openWindow(bench)
  await startSwarm(bench, ['A', 'B'])
  await model.asked('A', 'B')
  // The steering opens by itself only for a swarm that it has seen at work.
  await page.waitForSelector(named('Pause swarm'))
  bench.model.answer = 'Merged without A.'
  await model.answer('A', { status: 400, message: 'Refused' })
  await model.answer('B')
  await page.waitForSelector('.agents-combined ::-p-text(Merged without A.)')
  expect(await page.$('::-p-text(Earlier combined answer)')).toBeNull()

  const rest = Promise.withResolvers()
  bench.model.answer = { text: ['Looking ', rest.promise, 'again.'] }
  await press(page, 'Retry 1 stragglers')
  await see(page, 'Earlier combined answer')
  rest.resolve(null)
})

test('what a study would ignore is not offered for its swarm', async () => {
  await using bench = await start()
  const model = holdAnswers(bench.model)
  const page = await openWindow(bench)
  const agents = numbered(2).map((task) => ({ name: task, task, staged: true }))
  const { swarmId } = await bench.app.agents.spawnSwarm({ name: 'Study', agents })
  await press(page, 'Pause swarm')
  await press(page, 'Resume swarm')
  expect(await page.$$eval('.agents-steering label', (all) => all.map((label) => label.textContent))).toEqual(
    ['Note to running agents'],
  )
  await model.answer('Task 1', { status: 400, message: 'Refused' })
  await model.answer('Task 2')
  await see(page, "2 agents · 0 working · 1 finished · 1 didn't finish")
  expect(await page.$('.agents-steering')).toBeNull()
  await pressText(page, 'Task 1')
  await see(page, 'What happened: ')
  expect(await page.$('::-p-text(Retry this step)')).toBeNull()
  for (const [action, body] of [['retry-stragglers'], ['add-worker', { task: 'More' }]] as const)
    await expect(bench.post(`/api/swarms/${swarmId}/${action}`, body)).rejects.toThrow('takes no more agents')
})

test('of 300 workers the card draws a page of rows, and the graph what is in view', async () => {
  await using bench = await start({ settings: { maxParallelAgents: 1 } })
  holdAnswers(bench.model)
  const agents = Array.from({ length: 300 }, (_, index) => ({ name: `W${index}`, task: 'Your area: Vans' }))
  await bench.post('/api/swarms', { name: 'Crowd', agents })
  const page = await openWindow(bench)
  await pressText(page, 'Hide steering')
  await pressText(page, 'Show all 300 agents')
  await see(page, 'Show 150 more (150 not shown)')

  await pressText(page, 'Graph')
  await press(page, 'area: Vans, status running. 0 done, 1 working, 0 failed')
  await page.waitForSelector(named('worker: W0, status running. Click to open'))
  expect((await labels(page, '.agents-node')).length).toBeLessThan(20)
  expect(await obstacles(page)).toEqual([])
  await pressText(page, 'running')
  expect(await labels(page, '.agents-node:not([data-dimmed])')).toHaveLength(3)
  await pressText(page, 'running')
  await page.type(named('Search graph nodes'), 'w119')
  await page.waitForSelector('[aria-label^="overflow: +180 more"][data-dimmed]')

  // Whoever comes back from a worker finds the graph where it was.
  await press(page, 'worker: W119, status queued. Click to open')
  await see(page, 'not started')
  await page.focus(named('Back to all agents'))
  await page.keyboard.press('Enter')
  const node = await page.waitForSelector('[aria-label^="worker: W119"]:focus')
  expect(await node!.isIntersectingViewport()).toBe(true)
  await press(page, 'Stop all agents in Crowd')
  await see(page, "300 didn't finish")
})

test('the keys and the palette lead to the panel, and a failed agent is retried from its card', async () => {
  await using bench = await start()
  bench.model.reply({ status: 400, message: 'Refused' }, 'Better now.')
  await reaches(bench, (await startAgent(bench, 'Try')).id, 'error')
  const page = await openWindow(bench)
  await pressText(page, 'Retry this step')
  await see(page, 'Better now.')

  await page.setViewport({ width: 900, height: 600 })
  await gone(page, '#agents-panel')
  await page.setViewport({ width: 1440, height: 920 })
  await page.waitForSelector('#agents-panel')

  const chord = async (...keys: ('Control' | 'Shift' | 'Alt' | 'KeyA' | 'KeyK' | 'Digit4')[]) => {
    for (const key of keys) await page.keyboard.down(key)
    for (const key of keys) await page.keyboard.up(key)
  }
  // In the message box these keys are the text's.
  await page.focus(named('Hide agents'))
  await chord('Alt', 'Digit4')
  await page.waitForSelector('#agents-panel:focus')
  await chord('Control', 'Shift', 'KeyA')
  await gone(page, '#agents-panel')
  await chord('Control', 'KeyK')
  await page.locator('[role=option] ::-p-text(Start a new agent)').click()
  await see(page, 'Reasoning effort')
})

test('a chat leads to its agent, whose sources keep their numbers in a follow-up', async () => {
  await using bench = await start()
  const folder = await freshFolder()
  const read = async (name: string) => {
    await writeFile(join(folder, name), `All about ${name}`)
    return { tools: [{ name: 'read_file', args: { path: join(folder, name) } }] }
  }
  const forAgent = [await read('tides.txt'), 'High [1].', await read('winds.txt'), 'Calm [2].']
  const forChat = [{ tools: [{ name: 'spawn_agent', args: { name: 'Sea', task: 'Look', wait: false } }] }]
  bench.model.answer = (call) => (taskOf(call) === 'Look' ? forAgent : forChat).shift() ?? 'Started.'
  const chat = await bench.post('/api/chats')
  await bench.ask(chat.id, 'Send somebody')
  const page = await openChat(bench, chat)
  await pressText(page, 'Watch the agent')
  await page.locator(named('Follow-up for this agent')).fill('And the wind?')
  await press(page, 'Send follow-up')
  await press(page, 'Show 2 sources for this report')
  await page.waitForSelector(`${named('Sources')} ::-p-text(winds.txt)`)
})
