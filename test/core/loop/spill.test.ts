import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AssistantMessage, ToolPart } from '../../../common/chats/messages.ts'
import { readSpilledResult, spillToolResult } from '../../../core/loop/spill.ts'
import { createTenantApp } from '../../../core/organisation.ts'
import { start } from '../../start.ts'

const MODEL = { provider: 'openrouter', id: 'm' } as const
const long = (word: string) => `${word} `.repeat(1000)

test('chats that use the same call id recall their own text each, by id and by file name', async () => {
  await using bench = await start()
  const [one, two] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const files: string[] = []
  for (const [chat, word] of [
    [one, 'first'],
    [two, 'second'],
  ] as const) {
    const spilled = await spillToolResult(bench.app, 'call/../0', long(word), { chatId: chat.id })
    files.push(spilled!.file)
  }
  expect(files[0]).toBe('call____0.txt')
  expect(await readdir(join(bench.dir, 'tool-results'))).toEqual(expect.arrayContaining(files))

  const recall = async (id: string) => {
    bench.model.reply({ tools: [{ name: 'recall_tool_result', args: { id } }] }, 'I see.')
    await bench.ask(one.id, 'What was it?')
    return bench.model.calls.at(-1)!.body.messages.at(-1).content
  }
  expect(await recall(files[0])).toBe(long('first'))
  expect(await recall(files[1].replace('.txt', ''))).toBe(long('second'))
  expect(await recall('call_9')).toBe('Error: No such tool result')
  expect(await recall('.txt')).toBe('Error: recall_tool_result needs an id')
})

test('how long a result must be', async () => {
  await using bench = await start()
  const { app } = bench
  const spills = async (length: number) => !!(await spillToolResult(app, 'x', 'x'.repeat(length), {}))
  expect([await spills(2000), await spills(2001)]).toEqual([false, true])
  app.store.settings.compaction.spillThreshold = 300
  expect([await spills(500), await spills(501)]).toEqual([false, true])
})

test('a member reads only what a step of their own names, private chats included', async () => {
  await using bench = await start()
  const app = createTenantApp(bench.app, { id: 'acme' })
  const spillFor = async (owner: string, options?: { private: true }) => {
    const chat = app.store.createChat(MODEL, owner, null, options ?? {})
    const { file } = (await spillToolResult(app, 'call_0', long(owner), { chatId: chat.id }))!
    const part = { type: 'tool', id: 'call_0', resultFile: file } as ToolPart
    chat.messages.push({
      id: 'm',
      role: 'assistant',
      parts: [part],
    } as Partial<AssistantMessage> as AssistantMessage)
    app.store.saveChat(chat, true)
    return file
  }
  const [anns, bobs, hidden] = [
    await spillFor('ann'),
    await spillFor('bob'),
    await spillFor('ann', { private: true }),
  ]

  const ann = { owner: 'ann' }
  expect(await readSpilledResult(app, anns, ann)).toBe(long('ann'))
  expect(await readSpilledResult(app, hidden, ann)).toBe(long('ann'))
  await expect(readSpilledResult(app, bobs, ann)).rejects.toThrow('No such tool result')
  await expect(readSpilledResult(app, hidden, { owner: 'bob' })).rejects.toThrow('No such tool result')
  expect(await readdir(join(app.store.dir, 'tool-results'))).toHaveLength(2)
})
