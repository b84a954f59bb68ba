import { expect, test } from 'vitest'
import type { ModelRef } from '../../../../common/models/models.ts'
import { start } from '../../../start.ts'
import { openChat, see } from '../../window.ts'

const OWN: ModelRef = { provider: 'local', id: 'fake/small-free', server: 'fake' }
const NEVER = new Promise<void>(() => {})
const TAKEN = 'Your model is still answering another chat.'
const READS = 'A model on this PC reads the whole chat before its first word.'

test('who waits for a model of this PC reads why, also after an answer was cut off and between two steps', async () => {
  await using bench = await start({
    localWindow: 8192,
    settings: { chatModel: OWN },
    server: { kind: 'llama-server', window: 8192, sharesRoom: true },
  })
  const [shown, other] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const page = await openChat(bench, shown)
  const text = 'Read this. '.repeat(1000)
  const end = Promise.withResolvers<void>()
  bench.model.reply({ text: ['Half of ', NEVER] })
  bench.model.answer = { text: 'All of it.', wait: end.promise }
  const answer = bench.ask(shown.id, text)
  await see(page, 'Half of')
  await bench.post(`/api/chats/${other.id}/send`, { text })
  await see(page, 'Working…')
  await see(page, TAKEN)
  end.resolve()
  expect(await answer).toMatchObject({ status: 'done' })

  const look = { name: 'list_directory', args: { path: bench.dir } }
  bench.model.reply({ text: 'Let me see.', tools: [look] })
  bench.model.answer = { text: 'It is full.', wait: NEVER }
  await bench.post(`/api/chats/${shown.id}/send`, { text: 'What is in this folder?' })
  await see(page, 'Looked at 1 file')
  await bench.post(`/api/chats/${other.id}/send`, { text: 'And you?' })
  await see(page, TAKEN)
})

test('a chat that waits for an "Allow" holds no model', async () => {
  await using bench = await start({ localWindow: 8192, settings: { chatModel: OWN } })
  const [shown, other] = [await bench.post('/api/chats'), await bench.post('/api/chats')]
  const page = await openChat(bench, shown)
  bench.model.answer = { text: 'It is late.', wait: NEVER }
  await bench.post(`/api/chats/${other.id}/send`, { text: 'Look around' })
  const ctx = { chatId: other.id }
  void bench.app.approvals.request({ tool: 'write_note', risk: 'write', ctx })
  await page.waitForSelector('[role=alertdialog]')
  await bench.post(`/api/chats/${shown.id}/send`, { text: 'How late is it?' })
  await see(page, READS)
})
