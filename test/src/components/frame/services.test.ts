import { expect, test } from 'vitest'
import type { AppStatus } from '../../../../common/state.ts'
import { serviceItems } from '../../../../src/components/frame/status/services.ts'

const item = (id: string, status: unknown, isLimited = false) =>
  serviceItems(status as AppStatus, isLimited).find((item) => item.id === id)

const DEGRADED = 'An MCP connector is degraded; open Connectors'

test.each([
  [[], 'off', 'DADUV', 'DADUV connector'],
  [[{ id: 'daduv', status: 'connected' }], 'ok', 'DADUV', 'DADUV connector'],
  [
    [
      { id: 'daduv', status: 'connected' },
      { id: 'notes', consecutiveFailures: 3 },
    ],
    'warn',
    'MCP degraded',
    DEGRADED,
  ],
  [
    [
      { id: 'daduv', status: 'needs_auth' },
      { id: 'notes', degraded: true },
    ],
    'warn',
    'DADUV · sign in',
    DEGRADED,
  ],
])('connectors %j', (mcp, tone, label, title) => {
  expect(item('connectors', { mcp })).toMatchObject({ tone, label, title })
})

test('a missing service is off, but not before the first answer', () => {
  expect(item('local', null)).toMatchObject({ tone: 'off', label: 'Local AI' })
  expect(item('openrouter', null)).toMatchObject({ tone: 'off', title: 'OpenRouter' })
  expect(item('local', {})).toMatchObject({ tone: 'off', label: 'Local AI off' })
  expect(item('openrouter', {})).toMatchObject({
    tone: 'warn',
    title: expect.stringContaining('not connected'),
  })
  const local = { up: true, models: [{ name: 'a' }, { name: 'q4', status: 'loaded' }] }
  expect(item('local', { local })?.label).toBe('Local AI · q4')
})

test('a member of an organisation sees nothing of this PC', () => {
  expect(serviceItems(null, true).map(({ id }) => id)).toEqual([
    'openrouter',
    'github',
    'cloudflare',
    'connectors',
  ])
})
