import { configure } from '../../config.ts'
import { toolServer } from '../../fakes/connectors.ts'

/** Plays the organisation's connector, with these entries in its vault, and the services that judge keys. */
export async function organisationVault(entries: Record<string, string>) {
  const server = await toolServer({
    vault_delete_secret: { required: ['path'], run: () => 'Deleted' },
    vaultRotateKeys: { run: () => 'Rotated' },
    run_with_secret: { required: ['command'], run: () => 'Ran' },
    install_ssh_key: { required: ['device'], run: () => 'Installed' },
    vault_list: { run: () => JSON.stringify({ items: Object.keys(entries).map((path) => ({ path })) }) },
    vault_get_secret: {
      required: ['path'],
      optional: ['reveal'],
      run: ({ path, reveal }) => JSON.stringify({ data: { value: reveal ? entries[path] : '***' } }),
    },
  })
  const { origin, url } = server
  configure({
    brandConnector: url,
    githubApi: origin,
    cloudflareApi: origin,
    braveSearch: origin,
  })
  return server
}
