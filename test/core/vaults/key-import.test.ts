import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { extractValue, readListing } from '../../../core/vaults/vault-answers.ts'
import { verifyKey } from '../../../core/vaults/verify-key.ts'
import { remoteConnector, toolServer } from '../../fakes/connectors.ts'
import { sendJson } from '../../fakes/http-server.ts'
import { start } from '../../start.ts'
import { connect } from '../connectors/connecting.ts'
import { organisationVault } from './organisation-vault.ts'

const [OLD, GITHUB, CLOUD, BRAVE] = ['ghp_old', 'ghp_new', 'cloud', 'brave'].map((key) => key.padEnd(40, '7'))

test('the first sign-in imports the keys that work, changes nothing in the vault and shows no value', async () => {
  const vault = await organisationVault({
    'GitHub/webhook': GITHUB,
    'GitHub/password': 'not-a-token-0123456789',
    'GitHub/old': OLD,
    'GitHub/token': GITHUB,
    CF_API_TOKEN: CLOUD,
    Brave: BRAVE,
  })
  const judged = (key: string) =>
    vault.requests.some(({ headers }) => headers.authorization === `Bearer ${key}`)
  vault.on('GET /user', ({ headers }, res) =>
    sendJson(res, headers.authorization?.endsWith(GITHUB) ? 200 : 401, { login: 'ada' }),
  )
  vault.on('GET /zones', () => ({ result: [] }))
  vault.on('GET /web/search', (_, res) => sendJson(res, 429, {}))
  await using bench = await start({ signedIn: false })

  const report = await bench.event('vault.import')
  expect(report).toMatchObject({
    imported: [
      { key: 'GitHub', from: 'GitHub/token' },
      { key: 'Cloudflare', from: 'CF_API_TOKEN' },
      { key: 'Brave Search', from: 'Brave' },
    ],
    skipped: [{ key: 'OpenRouter', reason: 'not in the vault' }],
  })
  expect(bench.app.store.getSecret('githubToken')).toBe(GITHUB)
  expect([judged(OLD), judged('not-a-token-0123456789')]).toEqual([true, false])
  expect(await bench.event('secrets')).toMatchObject({ githubToken: true, braveKey: true })
  expect((await bench.event('status')).github).toMatchObject({ connected: true, login: 'ada' })
  expect(new Set(vault.calls.map(({ name }) => name))).toEqual(new Set(['vault_list', 'vault_get_secret']))

  vault.calls = []
  await bench.post('/api/mcp/daduv/connect')
  const again = await bench.post('/api/vault/import')
  expect(again.skipped).toContainEqual({ key: 'GitHub', reason: 'already set' })
  expect(vault.calls).toEqual([{ name: 'vault_list', args: {} }])

  vault.on('GET /user', (_, res) => sendJson(res, 429, {}))
  vault.on('GET /zones', (_, res) => void res.destroy())
  expect((await bench.post('/api/vault/import', { overwrite: true })).skipped.slice(1)).toEqual([
    { key: 'GitHub', reason: 'no working value found' },
    { key: 'Cloudflare', reason: expect.stringMatching(/^check failed: /) },
  ])
  expect(bench.app.store.getSecret('githubToken')).toBe(GITHUB)
  const shown = JSON.stringify([
    bench.events,
    again,
    await readFile(join(bench.dir, 'settings.json'), 'utf8'),
  ])
  expect(shown).not.toContain('7'.repeat(20))

  expect(await verifyKey('braveKey', BRAVE)).toBe(true)
  expect(await verifyKey('openrouterKey', GITHUB)).toBe(false)
  expect([await verifyKey('cloudflareToken', CLOUD), await verifyKey('hermesKey', CLOUD)]).toEqual([
    null,
    null,
  ])
})

test('a connector that is signed out, or has no vault, says so', async () => {
  await using bench = await start()
  await expect(bench.post('/api/vault/import')).rejects.toThrow(
    'Sign in to DADUV first (Settings > Connectors).',
  )
  await connect(bench, remoteConnector('daduv', (await toolServer({ devices: { run: () => '' } })).url))
  expect(await bench.event('vault.import')).toMatchObject({
    note: 'The DADUV connector has no vault tools yet (it offers: devices), so no keys could be read.',
  })
  expect((await bench.event('settings', (settings) => !!settings.vaultImport)).vaultImport!.skipped).toEqual([
    { key: 'all', reason: 'DADUV MCP server exposes no vault tools' },
  ])
})

const VALUE = 'abcdefgh-12345678901'

test.for<[string, string | undefined]>([
  [`Here: {"data": {"value": "  ${VALUE} "}}`, VALUE],
  [`[{"token": "${'x'.repeat(16)}"}, {"secret": "${VALUE}"}]`, VALUE],
  [`\n ${VALUE}\n`, VALUE],
  [`Name: GitHub\ntoken = "${VALUE}"`, VALUE],
  [`{"value": "${VALUE.slice(0, 15)}"}`, undefined],
  ['There is no such entry in this vault.', undefined],
])('the value in %j is %s', ([text, value]) => {
  expect(extractValue(text)).toBe(value)
})

test.for<[string, object[]]>([
  [
    '1. OPENROUTER_API_KEY - for agents\n\n',
    [{ id: 'OPENROUTER_API_KEY', label: '1. OPENROUTER_API_KEY - for agents' }],
  ],
  ['{"names": ["a/b"]}', [{ id: 'a/b', label: 'a/b' }]],
  [
    `[{"id": 7, "service": "Brave", "token": "${VALUE}"}]`,
    [{ id: '7', idField: 'id', label: 'Brave', inline: VALUE }],
  ],
])('the listing %j', ([text, entries]) => {
  expect(readListing(text)).toEqual(entries)
})
