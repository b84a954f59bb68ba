import { describe, expect, test } from 'vitest'
import type { App } from '../../../common/app.ts'
import type { LocalServer } from '../../../common/models/models.ts'
import { tenantSettingsPatch } from '../../../core/api/settings-view.ts'
import { secretSlot, settingsSecretAllowed } from '../../../core/store/secret-slots.ts'
import { webUser } from '../../fakes/web-door.ts'

test('who may set which secret', () => {
  const host = {} as App
  const organisation = { tenant: { id: 'acme', name: 'Acme' } } as App
  const superAdmin = webUser('root@acme.example', { scoped: false, role: 'super_admin', org: '*' })
  const callers = [
    [undefined, undefined],
    [host, undefined],
    [host, superAdmin],
    [organisation, webUser('ann@acme.example')],
  ] as const
  const may = (name: string) => callers.map(([app, who]) => settingsSecretAllowed(app, name, who))

  expect(may('openrouterKey')).toEqual([true, true, true, true])
  expect(may('webSecret')).toEqual([true, true, false, false])
  expect(may('serverKey:gateway')).toEqual([true, true, true, false])
  expect(may('SERVERKEY:GATEWAY')).toEqual([true, true, true, false])
  const never = [
    'serverKey:',
    'serverKey:a_b',
    'serverKey:a b',
    'hermesKey',
    'mediaApiToken',
    'webLinkToken',
    'vault:X',
  ]
  for (const name of never) expect(may(name), name).toEqual([false, false, false, false])
})

test('a server key is kept under the name by which it is read', () => {
  const servers = [{ id: 'Gateway' }] as LocalServer[]
  expect(secretSlot('SERVERKEY:gateway', servers)).toBe('serverKey:Gateway')
  expect(secretSlot('serverKey:other', servers)).toBe('serverKey:other')
  expect(secretSlot('braveKey', servers)).toBe('braveKey')
})

describe('what an organisation may change in its settings', () => {
  test.each<[string, Record<string, unknown>, Record<string, unknown>]>([
    ['other keys fall away', { theme: 'light', web: {}, hermes: {}, constructor: 1 }, { theme: 'light' }],
    ['models of this PC too', { chatModel: { provider: 'local', id: 'x' }, agentModel: null }, {}],
    [
      'models of the router keep only their name',
      { titleModel: { provider: 'openrouter', id: 'x', server: 'y' } },
      { titleModel: { provider: 'openrouter', id: 'x' } },
    ],
    [
      'the split view is brought into bounds',
      { split: { ratio: 0.9, chatIds: ['c_1', '', 2], focused: 3 } },
      { split: { ratio: 0.7, chatIds: ['c_1'], focused: 0 } },
    ],
    ['what is no split view', { split: [] }, {}],
    [
      'connectors are web addresses, or the built-in one',
      {
        mcpServers: [
          { id: 'A b.c', type: 'http', url: 'HTTPS://x.example/mcp', enabled: 1, command: 'rm' },
          { id: 'b', type: 'http', url: 'http://x.example/mcp' },
          { id: 'c', type: 'stdio', url: 'https://x.example/mcp' },
          { id: 'd', type: 'http', url: '' },
          { id: 'keyed', type: 'http', url: 'https://y.example/mcp', headers: { 'X-Key': '' } },
          { id: 'daduv', type: 'http', url: '' },
          null,
        ],
      },
      {
        mcpServers: [
          { id: 'abc', name: 'A b.c', type: 'http', url: 'HTTPS://x.example/mcp', enabled: true },
          {
            id: 'keyed',
            name: 'keyed',
            type: 'http',
            url: 'https://y.example/mcp',
            enabled: false,
            headers: { 'X-Key': '' },
          },
          { id: 'daduv', name: 'daduv', type: 'http', url: '', enabled: false },
        ],
      },
    ],
  ])('%s', (_name, patch, kept) => {
    expect(tenantSettingsPatch(patch)).toEqual(kept)
  })
})
