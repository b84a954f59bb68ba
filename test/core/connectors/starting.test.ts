import { expect, test } from 'vitest'
import { remoteConnector, toolServer } from '../../fakes/connectors.ts'
import { start } from '../../start.ts'
import { toolsOf } from '../agents/crew.ts'

test('a connector that failed last time holds nobody up', async () => {
  const server = await toolServer({})
  server.held = new Promise(() => {})
  const mcpServers = [remoteConnector('web', server.url)]
  const failed = {
    lastChecked: 1,
    consecutiveFailures: 1,
    degraded: false,
    lastError: '',
    failureClass: null,
  }
  await using bench = await start({ settings: { mcpServers, mcpHealth: { web: failed } } })
  bench.app.mcp.startAll()
  expect(bench.app.mcp.starting).toBeUndefined()
  bench.model.reply('Fine.')
  await bench.ask((await bench.post('/api/chats')).id, 'Search the web')
})

test('no question waits for a connector but one that names it, or calls its tool', async () => {
  const server = await toolServer({ find_note: { readOnly: true, run: () => 'Buy milk' } })
  const first = Promise.withResolvers<void>()
  server.held = first.promise
  await using bench = await start({ settings: { mcpServers: [remoteConnector('notes', server.url)] } })
  const { id } = await bench.post('/api/chats')
  bench.app.mcp.startAll()
  bench.model.reply('4')
  await bench.ask(id, 'What is 2 + 2?')
  expect(toolsOf(bench.model.calls[0])).not.toContain('notes__find_note')
  // Nobody knows yet what this one can do.
  const looking = bench.ask(id, 'What do my Notes say?')
  await bench.get('/api/mcp/health')
  expect(bench.model.calls).toHaveLength(1)
  first.resolve()
  await looking
  expect(toolsOf(bench.model.calls[1])).toContain('notes__find_note')

  const second = Promise.withResolvers<void>()
  server.held = second.promise
  bench.options.settings = {}
  await bench.restart()
  bench.model.reply({ tools: [{ name: 'notes__find_note' }] }, 'Milk.')
  const answer = bench.ask(id, 'And what did I want to buy?')
  await bench.event('msg.part')
  second.resolve()
  expect((await answer).parts[0]).toMatchObject({ status: 'done', result: 'Buy milk' })
})
