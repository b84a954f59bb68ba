/*
 * Starts short actions on a selected text over HTTP, with a fake model behind them, and compares
 * what the request returns, what the events report and what a later GET shows. The helper fills in
 * an action and a text that each test can override. To look at a run halfway, a test leaves its
 * promise unawaited, lets the dictated words out step by step and awaits the run afterwards. Model
 * replies are queued in the order in which the runs will take them.
 */
import { expect, test } from 'vitest'
import type { Client } from '../../client.ts'
import { dictate } from '../../fakes/model-stream.ts'
import { start } from '../../start.ts'
import { members, NOT_FOUND } from '../playbooks/members.ts'

const run = (client: Client, body: object) =>
  client.post('/api/inline/start', { action: 'explain', text: 'E = mc²', ...body })

test('the answer grows, and all that is asked about one selection stands in one chat', async () => {
  await using bench = await start()
  const words = dictate(['Mass ', 'is energy.'])
  bench.model.reply({ text: words.text }, 'Masse ist Energie.')
  // 13,003 characters go in and 12,000 reach the model: the pattern below wants the three
  // backticks and 11,997 x. The fence around them needs four backticks or more, since the text
  // itself would close one of three.
  const first = run(bench, { id: 'i_first', text: `\`\`\`${'x'.repeat(13_000)}` })
  const begun = words.next()
  await bench.event('inline.delta', ({ id, text }) => id === 'i_first' && text === begun)
  expect(await bench.get('/api/inline/i_first')).toMatchObject({ status: 'streaming', text: begun })
  const text = words.rest()
  const { chatId } = await first
  expect(await bench.event('inline.done')).toEqual({ id: 'i_first', text, chatId })

  const { messages, tools } = bench.model.calls[0].body
  expect(tools).toBeUndefined()
  expect(messages[1].content).toMatch(/^Explain .*\n\n(`{4,})\n```x{11997}\n\1$/)

  const second = await run(bench, { action: 'translate', question: 'German', chatId })
  expect(second).toMatchObject({ chatId, status: 'done', text: 'Masse ist Energie.' })
  const chat = await bench.get(`/api/chats/${chatId}`)
  expect(chat.messages.map(({ role }: { role: string }) => role).join()).toBe('user,assistant,user,assistant')
  expect(chat.messages[2].text).toContain('into German')
  await bench.ask(chatId, 'Go on')
  expect(JSON.stringify(bench.model.calls.at(-1)!.body.messages)).toContain('Masse ist Energie.')
})

test('a private text, a stop and a failure leave no chat', async () => {
  await using bench = await start()
  const words = dictate(['Mass ', 'is energy.'])
  bench.model.reply('Between us.', { text: words.text }, { status: 400, message: 'No such model' })
  expect(await run(bench, { private: true })).toMatchObject({ text: 'Between us.', chatId: null })

  const stopped = run(bench, { id: 'i_stopped' })
  // One piece must be out before the stop, so that the stopped run has a partial text to return.
  words.next()
  await bench.event('inline.delta', ({ id }) => id === 'i_stopped')
  // The id is still in use, so this start has to fail before it asks the model. Otherwise it would
  // take the failing reply that is queued for the run after the stop.
  await expect(run(bench, { id: 'i_stopped' })).rejects.toMatchObject({ status: 409 })
  await bench.post('/api/inline/i_stopped/stop')
  expect(await stopped).toMatchObject({ status: 'stopped', text: 'Mass ', chatId: null })
  expect(await bench.event('inline.error')).toMatchObject({ id: 'i_stopped', code: 'stopped' })

  await expect(run(bench, {})).rejects.toThrow('No such model')
  await bench.event('inline.error', ({ code }) => code === 'failed')
  await expect(run(bench, { text: ' ' })).rejects.toThrow('Select some text first.')
  await expect(run(bench, { action: 'obey' })).rejects.toMatchObject({ status: 400 })
  expect(bench.app.store.listChats(true)).toEqual([])
})

test("a run is its caller's alone, and no web user writes to this PC's clipboard", async () => {
  await using bench = await start()
  await using people = await members(bench)
  const { acme, ann, bob } = people
  const { id, chatId } = await run(ann, {})
  expect(acme.store.chatOwner(chatId)).toBe('ann@acme.example')
  expect(await ann.get(`/api/inline/${id}`)).toMatchObject({ status: 'done', chatId })
  await expect(bob.get(`/api/inline/${id}`)).rejects.toMatchObject(NOT_FOUND)
  await expect(bob.post(`/api/inline/${id}/stop`)).rejects.toMatchObject(NOT_FOUND)
  expect(JSON.stringify(bob.events)).not.toContain('mc²')
  // Naming somebody else's chat raises no error; the answer just does not land in that chat.
  expect((await run(bob, { chatId })).chatId).not.toBe(chatId)

  await bench.post('/api/inline/restore-clipboard', { text: 'Mine' })
  await expect(ann.post('/api/inline/restore-clipboard', { text: 'Hers' })).rejects.toThrow(
    'copy it yourself',
  )
  expect(bench.bridge.clipboard).toBe('Mine')
})
