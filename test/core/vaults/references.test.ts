import { expect, test } from 'vitest'
import type { App } from '../../../common/app.ts'
import { start } from '../../start.ts'
import { organisationVault } from './organisation-vault.ts'

const SITE = 'site-password-0123456789'

test('a reference is looked up in one vault after the other, and only among the logins of who asks', async () => {
  const vault = await organisationVault({ 'Websites/example.com': SITE })
  await using bench = await start({ settings: { vaultImport: { at: 1, imported: [], skipped: [] } } })
  const { app } = bench
  const login = { id: 'CRED_GMAIL', service: 'Gmail', label: 'Work' }
  const seenBy = (owner?: string | null) => (owner && owner !== 'ada@example.com' ? [] : [login])
  app.credentials = {
    list: ({ owner }: { owner?: string | null }) => [{ entries: seenBy(owner) }],
    async secret(reference: string, { owner }: { owner?: string | null }) {
      if (!seenBy(owner).length || !/gmail/i.test(reference))
        throw new Error(`No credential found for "${reference}".`)
      return `login ${reference}`
    },
  } as unknown as App['credentials']
  app.brenvault = {
    has: (name: string) => ['SHARED', 'LOCKED'].includes(name),
    get: async (name: string) =>
      name === 'SHARED' ? 'shared' : Promise.reject(new Error('No key on this PC.')),
  } as App['brenvault']
  for (const name of ['SHARED', 'LOCKED', 'TEMP', 'CRED_GMAIL_PASSWORD'])
    app.store.setSecret(`vault:${name}`, 'slot')
  await bench.post('/api/mcp/daduv/connect')
  const resolve = (reference: string, owner?: string) =>
    app.resolveVaultSecret!(reference, { owner }).catch(({ message }) => message)

  const cases: [reference: string, outcome: string, owner?: string][] = [
    [' gmail/work:Username ', 'login gmail/work:Username'],
    ['cred:TEMP', 'No credential found for "cred:TEMP".'],
    ['BRV:SHARED', 'shared'],
    ['LOCKED', 'No key on this PC.'],
    ['TEMP', 'slot'],
    ['Websites/example.com', SITE],
    ['CRED_GMAIL_PASSWORD', 'slot', 'ada@example.com'],
    ['gmail', 'No vault value found for "gmail".', 'bob@example.com'],
    ['brv:CRED_GMAIL_PASSWORD', 'No vault value found for "brv:CRED_GMAIL_PASSWORD".', 'bob@example.com'],
  ]
  for (const [reference, outcome, owner] of cases) expect(await resolve(reference, owner)).toBe(outcome)
  expect(vault.calls.map(({ name }) => name)).toEqual(['vault_get_secret', 'vault_get_secret'])

  await bench.post('/api/mcp/daduv/signout')
  expect(await resolve('Websites/example.com')).toBe('DADUV is not signed in, so the vault is not reachable.')
})
