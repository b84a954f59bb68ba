import { readdir } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Chat } from '../../../common/chats/chats.ts'
import type { AnswerStatus, AssistantMessage, ToolPart } from '../../../common/chats/messages.ts'
import type { Reply } from '../../fakes/model-server.ts'
import { type Bench, start } from '../../start.ts'
import { fakeTool } from '../loop/fake-tool.ts'

const LOCAL = { provider: 'local', id: 'fake/small-free', server: 'fake' } as const

const read = (bench: Bench, id: string): Promise<Chat> => bench.get(`/api/chats/${id}`)
const contents = (bench: Bench): string[] =>
  bench.model.calls.at(-1)!.body.messages.map(({ content }: { content: string }) => content.split('\n\n[')[0])

async function chatWith(bench: Bench, ...texts: string[]): Promise<Chat> {
  const { id } = await bench.post('/api/chats')
  for (const text of texts) await bench.ask(id, text)
  return read(bench, id)
}

/** Waits for the turn that an operation has started. */
async function nextAnswer(bench: Bench, operation: () => Promise<unknown>): Promise<void> {
  const ended = () => bench.events.filter(({ type }) => type === 'msg.done').length
  const before = ended()
  await operation()
  await bench.event('msg.done', () => ended() > before)
}

test('regenerating replaces an answer and tells the model once what was wrong with it', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  const regenerate = (msgId: string, note?: string) =>
    bench.post(`/api/chats/${id}/regenerate`, { msgId, note })
  await expect(regenerate(messages[1].id, 'x'.repeat(501))).rejects.toMatchObject({ status: 400 })
  expect((await read(bench, id)).messages).toHaveLength(4)

  await nextAnswer(bench, () => regenerate(messages[3].id, 'Too long'))
  expect(contents(bench).slice(1)).toEqual([
    'One',
    'You said: One',
    'Two',
    '[Feedback on the previous answer] Too long. Regenerate the answer incorporating this feedback.',
  ])
  await nextAnswer(bench, () => regenerate(messages[0].id))
  expect(contents(bench).slice(1)).toEqual(['One'])
  const after = await read(bench, id)
  expect(after.messages.map(({ role }) => role)).toEqual(['user', 'assistant'])
  expect(after.pendingFeedbackNote).toBeUndefined()

  // A local model is sent its talk again in the same words, but for what was said of an answer that is gone.
  const { id: local } = await bench.post('/api/chats', { model: LOCAL })
  bench.model.answer = 'Yes.'
  await bench.ask(local, 'One')
  const [, { id: msgId }] = (await read(bench, local)).messages
  await nextAnswer(bench, () => bench.post(`/api/chats/${local}/regenerate`, { msgId, note: 'Too long' }))
  await bench.ask(local, 'Two')
  const said = bench.model.calls.slice(-2).map(({ body }) => JSON.stringify(body.messages))
  expect(said.map((text) => text.includes('Too long'))).toEqual([true, false])
})

test('after a crash, what had waited behind an answer is answered next, be that written anew or its question edited', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One')
  const [question, answer] = messages
  const again = async (operation: string, body: object) => {
    const chat = bench.app.store.getChat(id)!
    chat.messages.splice(2, Infinity, {
      id: 'm_waited',
      role: 'user',
      text: 'Two',
      attachments: [],
      createdAt: 1,
    })
    const calls = bench.model.calls.length
    await bench.post(`/api/chats/${id}/${operation}`, body)
    await vi.waitUntil(() => !bench.app.chats.isBusy(id) && bench.model.calls.length === calls + 2)
    const roles = (await read(bench, id)).messages.map(({ role }) => role)
    expect(roles).toEqual(['user', 'assistant', 'user', 'assistant'])
  }
  await again('regenerate', { msgId: answer.id })
  expect(contents(bench).slice(1)).toEqual(['One', 'You said: One', 'Two'])
  await again('edit', { msgId: question.id, text: 'Uno' })
  expect(contents(bench).slice(1)).toEqual(['Uno', 'You said: Uno', 'Two'])
})

test('an edited message is answered afresh; while an answer runs nothing of this happens', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  await nextAnswer(bench, () => bench.post(`/api/chats/${id}/edit`, { msgId: messages[0].id, text: 'Uno' }))
  expect((await read(bench, id)).messages).toMatchObject([{ text: 'Uno' }, { status: 'done' }])
  await expect(bench.post(`/api/chats/${id}/edit`, { msgId: messages[1].id, text: '' })).rejects.toThrow(
    'Message not found',
  )

  bench.model.reply({ text: 'Half', ends: 'stalled' })
  await bench.post(`/api/chats/${id}/send`, { text: 'Three' })
  for (const operation of ['regenerate', 'edit', 'fork'])
    await expect(bench.post(`/api/chats/${id}/${operation}`, { msgId: messages[0].id })).rejects.toThrow(
      'Stop the current answer first.',
    )
  expect(await bench.post(`/api/chats/${id}/compact`)).toMatchObject({ compacted: false, reason: 'busy' })
})

test('an old answer goes only when a new one stands', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  const again = () => bench.post(`/api/chats/${id}/regenerate`, { msgId: messages[1].id })
  const rewrite = (text: string) => bench.post(`/api/chats/${id}/edit`, { msgId: messages[0].id, text })

  bench.model.reply({ status: 400, message: 'No such thing' })
  await nextAnswer(bench, again)
  expect(await bench.event('chat.restored')).toMatchObject({
    chatId: id,
    error: expect.stringContaining('No such'),
  })
  expect((await read(bench, id)).messages).toEqual(messages)

  bench.model.reply({ reasoning: 'Half a thou', ends: 'stalled' })
  await nextAnswer(bench, async () => {
    await rewrite('Uno')
    await bench.event('msg.delta', ({ text }) => text.startsWith('Half'))
    await bench.post(`/api/chats/${id}/stop`)
  })
  expect((await read(bench, id)).messages).toEqual(messages)

  // A hosted model would be asked again and again for an empty answer.
  bench.app.store.getChat(id)!.model = LOCAL
  bench.model.reply('')
  await nextAnswer(bench, again)
  expect((await read(bench, id)).messages).toEqual(messages)
  await expect(rewrite(' ')).rejects.toThrow('An empty message cannot be sent.')

  for (const change of [again, () => rewrite('Uno')]) {
    vi.spyOn(bench.app.store, 'saveChat').mockImplementationOnce(() => {
      throw new Error('The disk is full.')
    })
    await expect(change()).rejects.toThrow('The disk is full.')
    expect((await read(bench, id)).messages).toEqual(messages)
  }

  await nextAnswer(bench, () => rewrite('Uno'))
  expect((await read(bench, id)).messages).toMatchObject([{ text: 'Uno' }, { status: 'done' }])
})

const writer = fakeTool('write_it', { run: async () => 'Written.' })

test.each<[string, Reply[], AnswerStatus, unknown]>([
  ['was stopped', [{ text: 'Day 1 in Prague', ends: 'stalled' }], 'stopped', { type: 'text' }],
  ['broke off', [{ text: 'Day 1 in Prague', ends: 'broken' }], 'error', { type: 'text' }],
  [
    'failed after a step',
    [{ tools: [{ name: 'write_it' }] }, { status: 400, message: 'No room' }],
    'error',
    { name: 'write_it', status: 'done' },
  ],
])('a new answer that %s stands, and the old one can be had back', async (_, replies, status, part) => {
  await using bench = await start({ tools: [writer] })
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  bench.model.reply(...replies)
  await nextAnswer(bench, async () => {
    await bench.post(`/api/chats/${id}/edit`, { msgId: messages[0].id, text: 'Uno' })
    if (status !== 'stopped') return
    await bench.event('msg.delta', ({ text }) => text.startsWith('Day'))
    await bench.post(`/api/chats/${id}/stop`)
  })
  expect(await bench.event('chat.replaced')).toEqual({ chatId: id, status })
  expect((await read(bench, id)).messages).toMatchObject([{ text: 'Uno' }, { status, parts: [part] }])

  await bench.post(`/api/chats/${id}/restore-earlier`)
  expect((await read(bench, id)).messages).toEqual(messages)
  await expect(bench.post(`/api/chats/${id}/restore-earlier`)).rejects.toMatchObject({ status: 409 })
})

test('an answer that stands is what the next try replaces, until the person writes on', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One')
  const again = () => bench.post(`/api/chats/${id}/regenerate`, { msgId: answerOf(id).id })
  const answerOf = (id: string) => bench.app.store.getChat(id)!.messages[1]
  bench.model.reply({ text: 'Better', ends: 'broken' }, { status: 400, message: 'No' }, 'Best')
  for (const text of ['Better', 'Better', 'Best']) {
    await nextAnswer(bench, again)
    expect(answerOf(id)).toMatchObject({ parts: [{ text }] })
  }
  await bench.ask(id, 'Two')
  expect((await read(bench, id)).replaced).toBeUndefined()
  await expect(bench.post(`/api/chats/${id}/restore-earlier`)).rejects.toThrow('gone by now')
  expect(messages).toHaveLength(2)
})

test('behind a whole answer the earlier one waits for a minute, behind one that was cut off for longer', async () => {
  await using bench = await start()
  const timers = vi.spyOn(globalThis, 'setTimeout')
  onTestFinished(() => timers.mockRestore())
  const passMinute = () => {
    for (const [tick, wait] of timers.mock.calls) if (wait === 60_000) (tick as () => void)()
  }
  for (const [reply, isKept] of [
    ['Better', false],
    [{ text: 'Half', ends: 'broken' }, true],
  ] as const) {
    const { id, messages } = await chatWith(bench, 'One')
    bench.model.reply(reply)
    timers.mockClear()
    await nextAnswer(bench, () => bench.post(`/api/chats/${id}/regenerate`, { msgId: messages[1].id }))
    await vi.waitUntil(() => !bench.app.chats.isBusy(id))
    expect(bench.app.store.getChat(id)!.replaced).toBeDefined()
    passMinute()
    expect(!!bench.app.store.getChat(id)!.replaced).toBe(isKept)
  }
})

test('a whole answer is still in reach behind several that were cut off, after a restart too', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One')
  const shown = async () => (await read(bench, id)).messages
  const cutOff = ['Half', 'Half of another']
  for (const text of cutOff) {
    bench.model.reply({ text, ends: 'broken' })
    const msgId = (await shown()).at(-1)!.id
    await nextAnswer(bench, () => bench.post(`/api/chats/${id}/regenerate`, { msgId }))
  }
  await bench.restart()
  expect(await shown()).toMatchObject([{}, { parts: [{ text: cutOff[1] }] }])
  await bench.post(`/api/chats/${id}/restore-earlier`)
  expect(await shown()).toMatchObject([{}, { parts: [{ text: cutOff[0] }] }])
  // The toast offers the way further back.
  await bench.event('chat.replaced')
  await bench.post(`/api/chats/${id}/restore-earlier`)
  expect(await shown()).toEqual(messages)
  await expect(bench.post(`/api/chats/${id}/restore-earlier`)).rejects.toThrow('gone by now')
})

const longReader = fakeTool('long_reader', { run: async () => `${'long '.repeat(1000)}end` })

test.each([false, true])('a branch lives on without its origin (private: %s)', async (isPrivate) => {
  await using bench = await start({ tools: [longReader] })
  bench.model.reply({ tools: [{ name: 'long_reader', id: 'call_0' }] }, 'Read it.')
  const { id } = await bench.post('/api/chats', { private: isPrivate })
  await bench.ask(id, 'A rather long question that becomes the title of this chat, I think')
  await bench.ask(id, 'Later')
  const { messages } = await read(bench, id)

  const branch: Chat = await bench.post(`/api/chats/${id}/fork`, { msgId: messages[1].id })
  await bench.delete(`/api/chats/${id}`)
  const copy = await read(bench, branch.id)
  expect(copy.messages).toHaveLength(2)
  expect(copy).toMatchObject({ parentChatId: id, forkedFromMessageId: messages[1].id })
  expect(copy.title).toMatch(/ \(branch\)$/)
  expect(copy.title.length).toBeLessThanOrEqual(60)
  expect(copy.private ?? false).toBe(isPrivate)
  const step = (copy.messages[1] as AssistantMessage).parts[0] as ToolPart
  const named = /with id "(.*)" to read it/.exec(step.result!)![1]
  expect(step.resultFile).toBe(`${named}.txt`)
  expect(await bench.app.store.readResult(step.resultFile!)).toMatch(/end$/)
})

test('Direct to media stays out of the conversation', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One')
  const direct = { id: 'm_direct', role: 'user' as const, text: 'A cat', attachments: [], createdAt: 1 }
  const chat = bench.app.store.getChat(id)!
  chat.messages.push({ ...direct, source: 'media-direct' })
  bench.app.store.saveChat(chat)
  for (const operation of ['regenerate', 'edit', 'fork'])
    await expect(bench.post(`/api/chats/${id}/${operation}`, { msgId: direct.id })).rejects.toThrow(
      'That came from Direct to media',
    )
  await bench.ask(id, 'Two')
  expect(contents(bench).slice(1)).toEqual(['One', 'You said: One', 'Two'])
  expect(messages).toHaveLength(2)
})

test('a private chat joins the history under its first words, and is named with the next answer', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats', { private: true })
  await bench.ask(id, 'A trip to Bonn?')
  expect((await bench.post(`/api/chats/${id}/save`)).title).toBe('A trip to Bonn?')
  bench.model.title = 'Travel plans'
  await bench.ask(id, 'And back?')
  await vi.waitUntil(async () => (await read(bench, id)).title === 'Travel plans')
})

test('ratings are kept on the answer and summed up by model', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  const rate = (msgId: string, rating: unknown, note?: string) =>
    bench.post(`/api/chats/${id}/messages/${msgId}/feedback`, { rating, note })
  await rate(messages[1].id, 'up')
  await rate(messages[3].id, 'down', 'Wrong')
  await expect(rate(messages[0].id, 'up')).rejects.toMatchObject({ status: 400 })
  expect(await bench.post('/api/feedback/summary')).toMatchObject({
    total: 2,
    helpfulPct: 50,
    byModel: [{ model: 'stealth/crouton-alpha', up: 1, down: 1, pct: 50 }],
    recentDown: [{ chatId: id, note: 'Wrong' }],
  })
  expect(await rate(messages[3].id, null)).toEqual({ ok: true, feedback: null })
  expect(await bench.post('/api/feedback/summary')).toMatchObject({ total: 1, recentDown: [] })
})

test('compacted turns are summed up, the summary can be corrected, and undo brings everything back', async () => {
  const compaction = { auto: false, threshold: 0.6, keepTurns: 2, spillThreshold: 2000 }
  await using bench = await start({ settings: { compaction } })
  const { id } = await chatWith(bench, 'One', 'Two', 'Three')
  bench.model.reply(JSON.stringify({ goal: 'Count', decisions: ['English'] }))
  expect(await bench.post(`/api/chats/${id}/compact`)).toMatchObject({ ok: true, compacted: true })
  await bench.patch(`/api/chats/${id}/compact`, { summaryText: 'Counting in English' })
  await bench.ask(id, 'Four')
  expect(contents(bench)[1]).toMatch(/^\[Checkpoint summary .*\nCounting in English$/s)
  expect(contents(bench).slice(2)).toEqual(['Two', 'You said: Two', 'Three', 'You said: Three', 'Four'])
  expect(await bench.get(`/api/chats/${id}/context`)).toMatchObject({ checkpointCount: 1, limit: 1_000_000 })

  expect(await bench.post(`/api/chats/${id}/compact/undo`)).toEqual({ ok: true, checkpoints: [] })
  await bench.ask(id, 'Five')
  expect(contents(bench).filter((_, i) => i % 2)).toEqual(['One', 'Two', 'Three', 'Four', 'Five'])
  await expect(bench.patch(`/api/chats/${id}/compact`, { summaryText: '' })).rejects.toThrow('No checkpoint')
})

test('the state of an interactive block stays with its part', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, 'One')
  const keep = (partIndex: number) =>
    bench.post(`/api/chats/${id}/structured`, {
      msgId: messages[1].id,
      partIndex,
      blockId: 'b1',
      state: { checked: [1] },
    })
  await keep(0)
  expect((await read(bench, id)).messages[1]).toMatchObject({
    parts: [{ structuredState: { b1: { checked: [1] } } }],
  })
  for (const bad of [1, 0.5]) await expect(keep(bad)).rejects.toMatchObject({ status: 400 })
})

test('what is ticked off later stands with the next question, and the rest is sent as before', async () => {
  await using bench = await start()
  const { id, messages } = await chatWith(bench, '- [ ] Milk', 'Two')
  const state = { kind: 'checklist', checkedRows: [true], shown: '- [x] Milk' }
  await bench.post(`/api/chats/${id}/structured`, {
    msgId: messages[1].id,
    partIndex: 0,
    blockId: 'b1',
    state,
  })
  for (const text of ['Three', 'Four']) await bench.ask(id, text)
  const [before, three, four] = bench.model.calls.slice(-3).map(({ body }) => body.messages)
  expect(three.slice(0, before.length)).toEqual(before)
  expect(three.at(-1).content).toMatch(/^Three\n\n.* It now reads:\]\n- \[x\] Milk\n/)
  expect(four.slice(0, three.length)).toEqual(three)
})

test('long results go with the answers that are replaced', async () => {
  await using bench = await start({ tools: [fakeTool('look', { run: async () => 'x'.repeat(5000) })] })
  const look = (id: string) => ({ tools: [{ name: 'look', id }] })
  bench.model.reply(look('first'), 'Seen.', look('second'), 'Seen.')
  const { id, messages } = await chatWith(bench, 'One', 'Two')
  const results = () => readdir(bench.app.store.resultsDir)
  await nextAnswer(bench, () => bench.post(`/api/chats/${id}/regenerate`, { msgId: messages[3].id }))
  await nextAnswer(bench, () => bench.post(`/api/chats/${id}/edit`, { msgId: messages[0].id, text: 'Uno' }))
  // Both answers can still be had back.
  expect(await results()).toEqual(['first.txt', 'second.txt'])
  await bench.ask(id, 'Three')
  expect(await results()).toEqual([])
})
