import { expect, test } from 'vitest'
import type { McpServerConfig } from '../../../common/connectors.ts'
import { localConnector, remoteConnector } from '../../fakes/connectors.ts'
import { start } from '../../start.ts'

const notes = localConnector('my.notes', ['notes.js', '--token', 'abc-123-def'], { command: 'node' })
const wiki = remoteConnector('wiki', 'https://wiki.example/mcp')
const OURS = ['write_file', 'wiki__edit']
const ALL = [...OURS, 'my_notes__add']

test.each<[string, McpServerConfig[], string[]]>([
  ['another variable', [wiki, { ...notes, env: { TEAM: 'blue' }, enabled: false }], ALL],
  ['another key', [wiki, { ...notes, args: ['notes.js', '--token', 'new-456-key'] }], ALL],
  ['another program', [wiki, { ...notes, args: ['other.js'] }], OURS],
  [
    'another address',
    [remoteConnector('wiki', 'https://other.example/mcp'), notes],
    ['write_file', 'my_notes__add'],
  ],
  ['a removed connector', [wiki], OURS],
])('the tools of a connector are trusted as long as its server is the same: %s', async (_, list, trusted) => {
  await using bench = await start()
  await bench.put('/api/settings', { mcpServers: [wiki, notes] })
  await bench.put('/api/settings', { alwaysAllow: ALL })
  expect((await bench.put('/api/settings', { mcpServers: list })).alwaysAllow).toEqual(trusted)
  // What was trusted under a name that is free again does not wait there for the next.
  bench.app.store.settings.alwaysAllow = [...ALL, 'new__run']
  await bench.put('/api/settings', { mcpServers: [...list, localConnector('new', [])] })
  expect(bench.app.store.settings.alwaysAllow).not.toContain('new__run')
})
