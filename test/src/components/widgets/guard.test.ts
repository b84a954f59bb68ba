import { expect, test } from 'vitest'
import type { ToolPart } from '../../../../common/chats/messages.ts'
import { start } from '../../../start.ts'
import { openChat, pressText } from '../../window.ts'

const step = (id: string, fields: object) =>
  ({
    type: 'tool',
    id,
    name: 'web_search',
    args: { query: id },
    status: 'done',
    startedAt: 2,
    ...fields,
  }) as ToolPart

/** No text can be made of it. */
const UNREADABLE = { toString: null }

test('a step that cannot be drawn leaves the other steps, the answer and the chat', async () => {
  await using bench = await start()
  const { id } = await bench.post('/api/chats')
  const chat = bench.app.store.getChat(id)!
  chat.messages.push(
    { id: 'q', role: 'user', text: 'Look it up', attachments: [], createdAt: 1 },
    {
      ...{ id: 'a', role: 'assistant', status: 'done', createdAt: 2, model: chat.model },
      parts: [
        step('tides', {}),
        step('spoils its own line', { status: 'error', result: UNREADABLE }),
        { type: 'text', text: 'Between the steps.' },
        step('spoils its run', { status: 'running', progress: UNREADABLE }),
        { type: 'text', text: 'After the steps.' },
      ],
    },
  )
  const page = await openChat(bench, chat)
  const parts = () => page.$$eval('[data-agent-part]', (all) => all.map((part) => part.textContent.trim()))
  await expect
    .poll(parts)
    .toEqual([
      expect.stringContaining('Show steps (2)'),
      'Between the steps.',
      'This could not be shown.',
      'After the steps.',
    ])

  await pressText(page, 'Show steps')
  const steps = () => page.$$eval('[data-agent-part] li', (all) => all.map((li) => li.textContent.trim()))
  await expect.poll(steps).toEqual([expect.stringContaining('tides'), 'This could not be shown.'])
})
