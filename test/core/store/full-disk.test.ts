import { existsSync, mkdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { config } from '../../../core/config.ts'
import { shutDown } from '../../../core/lifecycle.ts'
import { writeIndexInSlices } from '../../../core/store/index-file.ts'
import { temporaryName } from '../../../core/store/json.ts'
import { Store } from '../../../core/store/store.ts'
import { runProgram } from '../../../core/system/platform.ts'
import { startProcess } from '../../core-process.ts'
import { freshFolder, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'
import { nextRequest } from '../memory/asking.ts'

test.runIf(process.platform === 'linux')('an upload that the disk cuts short is refused', async () => {
  await using core = await startProcess(await freshFolder())
  // Like a full disk, this limit lets a write succeed in part.
  expect(await runProgram('prlimit', [`--pid=${core.child.pid}`, '--fsize=1000'])).toMatchObject({ code: 0 })
  await expect(core.upload('a.bin', new Uint8Array(1500))).rejects.toMatchObject({ status: 500 })
})

test('what could not be saved of the settings does not hold either', async () => {
  const dir = await freshFolder()
  const store = new Store(dir)
  mkdirSync(temporaryName(join(dir, 'settings.json')))
  const approvalPolicy = { ...store.settings.approvalPolicy, exec: 'auto' as const }
  expect(() => store.saveSettings({ approvalPolicy })).toThrow('EISDIR')
  expect(store.settings.approvalPolicy.exec).toBe('ask')
})

test('an answer that ended on a full disk is saved once there is room', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(config, 'chatSaveDelay', 'get').mockReturnValue(20)
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  await bench.patch(`/api/chats/${id}`, { title: 'Named' })
  const file = join(bench.dir, 'chats', `${id}.json`)
  bench.model.reply(() => {
    mkdirSync(temporaryName(file))
    return 'Worth keeping.'
  })
  await bench.ask(id, 'Hello')
  expect(readFileSync(file, 'utf8')).not.toContain('Worth keeping.')
  rmSync(temporaryName(file), { recursive: true })
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('Worth keeping.'))
})

test('who makes a reminder or a to-do on a full disk hears of it, and both are saved once there is room', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(config, 'saveRetry', 'get').mockReturnValue(20)
  await using bench = await start()
  const files = ['schedules.json', 'tasks.json'].map((name) => join(bench.dir, name))
  for (const file of files) mkdirSync(temporaryName(file))
  const reminder = { title: 'Water', prompt: 'Water', kind: 'reminder', recurrence: { kind: 'daily' } }
  await bench.post('/api/schedules', reminder)
  await bench.post('/api/tasks', { text: 'Water' })
  for (const what of ['schedules', 'to-dos'])
    await bench.event('toast', ({ text }) => text.startsWith(`Your ${what} could not be saved`))
  for (const file of files) rmSync(temporaryName(file), { recursive: true })
  for (const file of files) await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('Water'))
})

test('a quit saves the reminders and to-dos that had no room before', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(config, 'saveRetry', 'get').mockReturnValue(60_000)
  await using bench = await start()
  const files = ['schedules.json', 'tasks.json'].map((name) => join(bench.dir, name))
  for (const file of files) mkdirSync(temporaryName(file))
  const reminder = { title: 'Water', prompt: 'Water', kind: 'reminder', recurrence: { kind: 'daily' } }
  await bench.post('/api/schedules', reminder)
  await bench.post('/api/tasks', { text: 'Water' })
  for (const file of files) rmSync(temporaryName(file), { recursive: true })
  await shutDown(bench.app)
  for (const file of files) expect(readFileSync(file, 'utf8')).toContain('Water')
})

test('a full disk keeps no playbook, person, template or gallery item from being used', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await using bench = await start()
  await bench.post('/api/playbooks', { title: 'Weekly sales report', steps: 'Open the ledger' })
  await bench.post('/api/people', { name: 'Anna Berg', fact: 'Likes tea' })
  const text = { title: 'Greeting', body: 'Dear {{name}}' }
  const template = await bench.post('/api/prompt-library', text)
  const item = await bench.post('/api/gallery', { kind: 'prompt', title: 'Hi', body: { text: 'Hello' } })
  for (const name of ['playbooks', 'people', 'prompts', 'gallery'])
    mkdirSync(temporaryName(join(bench.dir, `${name}.json`)))

  const sent = await nextRequest(bench, 'Make the weekly sales report for Anna Berg')
  expect([sent.includes('Open the ledger'), sent.includes('Likes tea')]).toEqual([true, true])
  const values = { name: 'Ann' }
  const { rendered } = await bench.post(`/api/prompt-library/${template.id}/use`, { values })
  expect(rendered).toBe('Dear Ann')
  expect(await bench.post(`/api/gallery/${item.id}/use`)).toMatchObject({ text: 'Hello' })
})

test('who cannot be forgotten on a full disk is remembered whole', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await using bench = await start()
  const fact = 'Anna Berg likes tea'
  await bench.post('/api/memory', { text: fact })
  const { id } = await bench.post('/api/people', { name: 'Anna Berg', fact })
  mkdirSync(temporaryName(join(bench.dir, 'people.json')))
  await expect(bench.delete(`/api/people/${id}`)).rejects.toThrow()
  expect(bench.app.store.settings.memory).toMatchObject([{ text: fact }])
})

test('a chat that has long waited at a card is listed as interrupted after a kill', async () => {
  await using bench = await start({ tools: [fakeTool('asks', { risk: 'exec' })] })
  const { store } = bench.app
  const { id } = await bench.post('/api/chats')
  bench.model.reply({ tools: [{ name: 'asks' }] })
  await bench.post(`/api/chats/${id}/send`, { text: 'Go' })
  await bench.event('approval.request')
  store.saveChat(store.getChat(id)!, true)
  utimesSync(join(store.chatsDir, `${id}.json`), 1, 1)
  await writeIndexInSlices(store)
  expect(new Store(bench.dir).listChats()).toMatchObject([{ id, status: 'interrupted' }])
})

test('a private chat that could not be saved stays whole, and is saved once there is room', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats', { private: true })
  const file = await bench.upload('notes.txt', 'Secret notes', { private: '1' })
  await bench.post(`/api/chats/${id}/send`, { text: 'Hello', attachmentIds: [file.id] })
  await bench.event('msg.done')
  const content = async () => (await bench.fetch(`/api/files/${file.id}`)).text()
  const upload = join(bench.dir, 'files', file.id)
  for (const full of [`${upload}.meta.json`, temporaryName(join(bench.dir, 'chats', `${id}.json`))]) {
    mkdirSync(full)
    await expect(bench.post(`/api/chats/${id}/save`)).rejects.toThrow('EISDIR')
    rmSync(full, { recursive: true })
    expect(existsSync(upload)).toBe(false)
    expect(await content()).toBe('Secret notes')
    expect(await bench.get(`/api/chats/${id}`)).toMatchObject({ private: true })
  }
  await bench.post(`/api/chats/${id}/save`)
  await bench.restart()
  expect(await content()).toBe('Secret notes')
})

test('an agent that ended on a full disk does not work again after a restart', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(config, 'agentSaveDelay', 'get').mockReturnValue(20)
  await using bench = await start()
  let file = ''
  bench.model.reply(() => {
    file = join(bench.dir, 'agents', `${bench.app.agents.list()[0].id}.json`)
    mkdirSync(temporaryName(file))
    return 'Found.'
  })
  await bench.post('/api/agents', { task: 'Look' })
  await bench.event('agent.status', ({ status }) => status === 'done')
  rmSync(temporaryName(file), { recursive: true })
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('"status": "done"'))
})
