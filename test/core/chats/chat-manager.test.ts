import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import type { AssistantMessage, UserMessage } from '../../../common/chats/messages.ts'
import { config } from '../../../core/config.ts'
import { startProcess } from '../../core-process.ts'
import { lastUserText } from '../../fakes/model-server.ts'
import { wordFile } from '../../fakes/office-files.ts'
import { type Bench, freshFolder, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'

config.resumeDelay = 20
config.noteWait = 20
config.chatSaveDelay = 50

const read = (bench: Pick<Bench, 'get'>, id: string): Promise<Chat> => bench.get(`/api/chats/${id}`)
const answerOf = (chat: Chat) =>
  chat.messages.findLast(({ role }) => role === 'assistant') as AssistantMessage
const textOf = (answer: AssistantMessage) =>
  answer.parts.map((part) => (part.type === 'text' ? part.text : '')).join('')
const types = (bench: Bench) =>
  bench.events.map(({ type }) => type).filter((type) => /^(chat|msg)\./.test(type))

const named = (bench: Bench) => bench.event('chat.meta', (meta) => meta?.title === 'A scripted chat')

test('after a kill no word of an edited question or of its answer is lost', async () => {
  const dir = await freshFolder()
  try {
    await using bench = await start({ dir, settings: { toolsEnabled: false } })
    const { id: silent } = await bench.post('/api/chats')
    const { id: begun } = await bench.post('/api/chats')
    for (const id of [silent, begun]) await bench.ask(id, 'Plan a trip')
    await bench.quit()

    const core = await startProcess(dir)
    const rewrite = async (id: string) => {
      const [{ id: msgId }] = (await read(core, id)).messages
      await core.post(`/api/chats/${id}/edit`, { msgId, text: 'Plan a trip to Prague' })
    }
    const calls = bench.model.calls.length
    bench.model.reply({ text: 'Day 1', ends: 'stalled' }, { text: '', ends: 'stalled' })
    await rewrite(begun)
    await core.event('msg.delta')
    await expect.poll(() => readFile(join(dir, 'chats', `${begun}.json`), 'utf8')).toContain('Day 1')
    await rewrite(silent)
    await expect.poll(() => bench.model.calls.length).toBe(calls + 2)
    await core.kill()

    await bench.launch()
    const edited = [{ text: 'Plan a trip to Prague' }, { status: 'interrupted' }]
    expect((await read(bench, begun)).messages).toMatchObject(edited)
    expect((await read(bench, silent)).messages).toMatchObject([
      { text: 'Plan a trip' },
      { status: 'done' },
      ...edited,
    ])
    await bench.post(`/api/chats/${begun}/restore-earlier`)
    expect((await read(bench, begun)).messages).toMatchObject([{ text: 'Plan a trip' }, { status: 'done' }])
  } finally {
    await rm(dir, { recursive: true, force: true })
  }
})

/** A chat whose answer has said "Half" and says no more. */
async function halfAnswered(bench: Bench): Promise<string> {
  bench.model.reply({ text: 'Half', ends: 'stalled' })
  const { id } = await bench.post('/api/chats')
  await bench.post(`/api/chats/${id}/send`, { text: 'Tell me' })
  await bench.event('msg.delta', (delta) => delta.chatId === id)
  return id
}

test('an answer streams, is stored, and ends in order', async () => {
  await using bench = await start()
  const words = 'One two three four five.'
  const firstShown = bench.event('msg.delta')
  bench.model.reply({ text: [words.slice(0, 4), firstShown, words.slice(4)] })
  const { id } = await bench.post('/api/chats')
  const answer = await bench.ask(id, 'Count  to\nfive')
  await named(bench)

  const deltas = bench.events.flatMap(({ type, data }) => (type === 'msg.delta' ? data : []))
  expect(deltas.length).toBeGreaterThan(1)
  expect(deltas.map(({ text }) => text).join('')).toBe(words)
  expect(textOf(answer)).toBe(words)
  expect(types(bench).slice(-5)).toEqual(['msg.delta', 'msg.done', 'chat.busy', 'chat.meta', 'chat.meta'])
  const first = bench.events.find(({ type, data }) => type === 'chat.message' && 'meta' in data)
  expect(first?.data).toMatchObject({ meta: { title: 'Count to five' } })
})

test('a later request repeats the earlier one word for word', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  for (const text of ['First', 'Second', 'Third']) await bench.ask(id, text)
  const [first, second, third] = bench.model.calls.map((call) => call.body.messages)
  expect(second.slice(0, first.length)).toEqual(first)
  expect(third.slice(0, second.length)).toEqual(second)
  expect(third.at(-1).content).toMatch(/^Third\n\n\[Local time: \d+:\d\d [AP]M\]$/)
})

test('messages sent meanwhile go out together, as the last one wants it', async () => {
  await using bench = await start()
  const { promise, resolve } = Promise.withResolvers<void>()
  bench.model.reply({ text: 'First answer.', wait: promise }, 'Both answered.')
  const { id } = await bench.post('/api/chats')
  const send = (text: string, more = {}): Promise<UserMessage> =>
    bench.post(`/api/chats/${id}/send`, { text, ...more })
  await send('One', { clientId: 'one' })
  const two = await send('Two', { reasoningEffort: 'high' })
  const gone = await send('Gone')
  const three = await send('Three', { reasoningEffort: 'low', clientId: 'three' })
  expect([two.queued, three.queued]).toEqual([true, true])
  expect((await send('Again', { clientId: 'three' })).id).toBe(three.id)
  await bench.post(`/api/chats/${id}/unqueue`, { msgId: gone.id })
  await expect(bench.post(`/api/chats/${id}/unqueue`, { msgId: gone.id })).rejects.toThrow('not waiting')

  resolve()
  await vi.waitFor(async () => expect(textOf(answerOf(await read(bench, id)))).toBe('Both answered.'))
  const [, { body }] = bench.model.calls
  expect(body.messages.slice(1).map(({ content }: { content: string }) => content.split('\n')[0])).toEqual([
    'One',
    'First answer.',
    'Two',
    'Three',
  ])
  expect(body.reasoning).toEqual({ effort: 'low' })
  expect(bench.model.calls).toHaveLength(2)
  expect((await read(bench, id)).messages).toHaveLength(5)
  await named(bench)
})

test('a stopped answer keeps its text, and what waited goes out', async () => {
  await using bench = await start()
  const id = await halfAnswered(bench)
  await bench.post(`/api/chats/${id}/send`, { text: 'Next' })
  expect(await bench.post(`/api/chats/${id}/stop`)).toEqual({ stopped: true })
  expect(await bench.event('msg.done')).toMatchObject({ status: 'stopped', error: null })
  await bench.event('msg.done', ({ status }) => status === 'done')
  const [, half, , next] = (await read(bench, id)).messages as AssistantMessage[]
  expect([textOf(half), half.recovery]).toEqual(['Half', undefined])
  expect(textOf(next)).toContain('You said: Next')
  await named(bench)
})

test('a failed answer says why, without secrets', async () => {
  await using bench = await start()
  bench.model.reply({ status: 400, message: 'api_key=abc123 is wrong' })
  const { id } = await bench.post('/api/chats')
  const answer = await bench.ask(id, 'Hello')
  expect(answer.status).toBe('error')
  expect(answer.error).toContain('[redacted] is wrong')
  expect(answer.recovery).toMatchObject({ workSafe: 'saved' })
  expect(JSON.stringify(bench.events)).not.toContain('abc123')
})

test('a full disk neither hides the end of an answer nor swallows a message', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  await bench.ask(id, 'One')
  const { chatsDir } = bench.app.store
  const { promise, resolve } = Promise.withResolvers<void>()
  bench.model.reply({ text: 'Two.', wait: promise })
  const asked = bench.ask(id, 'Two')
  await vi.waitFor(() => expect(bench.model.calls).toHaveLength(2))
  await bench.post(`/api/chats/${id}/send`, { text: 'Waiting' })
  // The chat's title may be written at this moment.
  await rm(chatsDir, { recursive: true, maxRetries: 5 })
  const lost = { text: 'Three', clientId: 'three' }
  await expect(bench.post(`/api/chats/${id}/send`, lost)).rejects.toThrow('ENOENT')
  resolve()
  expect((await asked).status).toBe('done')
  expect((await bench.event('toast')).text).toContain('could not be saved')
  expect((await bench.event('msg.done', ({ error }) => !!error)).error).toContain('ENOENT')

  await mkdir(chatsDir)
  expect(textOf(await bench.ask(id, 'Three', lost))).toContain('You said: Three')
})

test('an attached Word file is read to its end and may be cited', async () => {
  await using bench = await start()
  const file = await bench.upload('Report.docx', wordFile(['Report', 'The middle', 'The very end']))
  const { id } = await bench.post('/api/chats')
  const answer = await bench.ask(id, '', { attachmentIds: [file.id, 'f_unknown'] })
  expect(lastUserText(bench.model.calls[0])).toMatch(/The very end\n```.*\(see attachments\)\n\n\[Local/s)
  expect(answer.sources).toMatchObject([{ n: 1, kind: 'attachment', title: 'Report.docx', fileId: file.id }])
  expect((await read(bench, id)).messages[0]).toMatchObject({ attachments: [{ id: file.id, kind: 'docx' }] })
})

test('a chat deleted while it answers stays deleted and asks no model again', async () => {
  await using bench = await start()
  const id = await halfAnswered(bench)
  await bench.post(`/api/chats/${id}/send`, { text: 'Waiting' })
  const note = bench.app.chats.postNote(id, 'A report', { source: 'compare' })
  await bench.delete(`/api/chats/${id}`)
  await bench.event('msg.done')
  expect(await note).toBeNull()
  await expect(read(bench, id)).rejects.toThrow('Not found')
  expect(bench.model.calls).toHaveLength(1)
  expect((await bench.get('/api/state')).chats).toEqual([])
})

test('notes of background work wait for the running answer', async () => {
  await using bench = await start()
  const { promise, resolve } = Promise.withResolvers<void>()
  bench.model.reply({ text: 'Answered.', wait: promise })
  const { id } = await bench.post('/api/chats')
  const asked = bench.ask(id, 'Go')
  await bench.event('chat.busy')
  const note = bench.app.chats.postNote(id, 'Report', { source: 'compare', meta: { compareId: 'x' } })
  resolve()
  await asked
  expect(await note).toMatchObject({ source: 'compare', compareId: 'x', status: 'done' })
  expect((await read(bench, id)).messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'assistant'])
  expect(await bench.app.chats.postNote('c_none', 'Report', { source: 'compare' })).toBeNull()
})

test('after a quit in the middle of an answer the conversation goes on by itself', async () => {
  const slow = fakeTool('slow_tool', { run: () => new Promise(() => {}) })
  await using bench = await start({ tools: [slow] })
  bench.model.reply({ text: 'Looking.', tools: [{ name: 'slow_tool' }] })
  const { id } = await bench.post('/api/chats')
  await bench.post(`/api/chats/${id}/send`, { text: 'Look it up' })
  await bench.event('msg.update', ({ patch }) => patch.status === 'running')
  await bench.restart()

  await vi.waitFor(async () => expect(answerOf(await read(bench, id)).status).toBe('done'))
  const { messages } = await read(bench, id)
  expect(messages).toMatchObject([
    { text: 'Look it up' },
    { status: 'interrupted', error: 'Brennic AI was closed before this answer was finished.' },
    {
      text: expect.stringMatching(
        /^\[Automatic message from Brennic AI\] The app was closed .* on this\. Cont/,
      ),
    },
    { status: 'done' },
  ])
  expect((messages[1] as AssistantMessage).parts[1]).toMatchObject({
    status: 'error',
    result: 'Interrupted when the app was closed.',
  })
})

test('only an answer that an update paused is said to be', async () => {
  await using bench = await start()
  const id = await halfAnswered(bench)
  bench.app.chats.pauseForRestart()
  expect(await bench.event('msg.done')).toMatchObject({ status: 'interrupted', error: null })
  bench.app.chats.continueAfterRestart(id)
  expect((await read(bench, id)).messages[2]).toMatchObject({
    text: expect.stringContaining('The app restarted for an update while'),
  })
})

test('whoever has written since the start goes on without an automatic message', async () => {
  await using bench = await start()
  const id = await halfAnswered(bench)
  bench.app.chats.continueAfterRestart(id)
  expect(answerOf(await read(bench, id)).status).toBe('streaming')
  await bench.post(`/api/chats/${id}/stop`)
  expect((await bench.event('msg.done')).status).toBe('stopped')
  bench.app.chats.continueAfterRestart(id)
  expect((await read(bench, id)).messages).toHaveLength(2)
})

test('after a kill no answer seems to stream and no message to wait for ever', async () => {
  const dir = await freshFolder()
  try {
    await using bench = await start({ dir, settings: { toolsEnabled: false } })
    await bench.quit()
    const core = await startProcess(dir)
    bench.model.reply({ text: 'Half', ends: 'stalled' })
    const { id } = await core.post('/api/chats')
    await core.post(`/api/chats/${id}/send`, { text: 'Tell me' })
    await core.event('msg.delta')
    await core.post(`/api/chats/${id}/send`, { text: 'And more' })
    const saved = () => readFile(join(dir, 'chats', `${id}.json`), 'utf8')
    await expect.poll(saved).toMatch(/"Half".*"And more"/s)
    bench.model.reply({ text: 'Late', ends: 'stalled' })
    const { id: newest } = await core.post('/api/chats')
    await core.post(`/api/chats/${newest}/send`, { text: 'Just sent' })
    await core.kill()

    await bench.launch()
    expect(answerOf(await read(bench, id))).toMatchObject({
      status: 'interrupted',
      parts: [{ text: 'Half' }],
    })
    const waited = (await read(bench, id)).messages.at(-1)
    expect(waited).not.toHaveProperty('queued')
    expect(waited).toMatchObject({ text: 'And more', unanswered: true })
    expect(answerOf(await read(bench, newest))).toMatchObject({ status: 'interrupted' })
    expect((await bench.get('/api/state')).busy).toEqual([])
  } finally {
    await rm(dir, { recursive: true, force: true })
  }
})
