import { expect, test } from 'vitest'
import type { Agent } from '../../../common/agents/agent.ts'
import { start } from '../../start.ts'

test('an attached file that a model calls by its name reaches the tables, the reader and agents', async () => {
  await using bench = await start()
  const { id: fileId } = await bench.upload('sales.csv', 'City,Sum\nBonn,5')
  const { id } = await bench.post('/api/chats')
  const calls = [
    { name: 'sheet_profile', args: { file_id: 'sales.csv' } },
    { name: 'read_file', args: { path: 'sales.csv' } },
    { name: 'spawn_agent', args: { name: 'Ada', task: 'Check it', attachment_ids: ['sales.csv'] } },
  ]
  bench.model.reply({ tools: calls }, 'Done.')
  const { parts } = await bench.ask(id, 'Check this', { attachmentIds: [fileId] })
  const [profile, text] = parts.flatMap((part) => (part.type === 'tool' ? part.result : []))
  expect(profile).toContain('Sheet "sales.csv": 1 rows')
  expect(text).toContain('Bonn,5')
  const [agent]: Agent[] = bench.app.agents.agents.values().toArray()
  expect(agent.attachments).toMatchObject([{ id: fileId }])
})
