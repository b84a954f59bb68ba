import { BRAND_CONNECTOR_ID, lacksAddress, noAddress } from '../../../common/connectors.ts'
import type { VaultImport } from '../../../common/vault-import.ts'
import { post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { AccountBadge } from '../settings/accounts/AccountState.tsx'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { formatLocalDateTime } from '../widgets/date-time.ts'
import { Badge, Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { connectConnector } from './actions.ts'

/** The outcome comes as an event, like that of the import that starts by itself. */
const importKeys = () => post('/api/vault/import', { overwrite: true })

async function signIn(): Promise<void> {
  const next = 'Your browser opened DADUV. Approve access there; keys import automatically.'
  const { authUrl, error } = await connectConnector(BRAND_CONNECTOR_ID, next)
  if (error && !authUrl) throw new Error(error)
}

export function DaduvVaultCard() {
  const connector = useAppStore(({ mcp }) => mcp.find(({ id }) => id === BRAND_CONNECTOR_ID))
  const isConnected = connector?.status === 'connected'
  const isMissing = !!connector && lacksAddress(connector)
  const last = useAppStore((state) => state.settings?.vaultImport)
  const { busy, run } = useWork()
  return (
    <SettingsSection
      title="Fill in keys from the DADUV vault"
      desc="Reads your saved keys (OpenRouter, GitHub, Cloudflare, Brave) from the DADUV org vault, checks that each one works, and saves it here. Nothing to copy or paste."
      right={
        isMissing ? (
          <Badge>Not available</Badge>
        ) : (
          <AccountBadge connected={isConnected} otherwise="DADUV sign-in needed">
            DADUV signed in
          </AccountBadge>
        )
      }
    >
      {isMissing && <p>{noAddress('DADUV')}</p>}
      <div className="actions">
        <ActionButton
          variant="primary"
          disabled={!!busy || isMissing}
          onClick={() => (isConnected ? run('import', importKeys) : run('sign in', signIn))}
        >
          {busy && <Spinner />}
          {busy === 'import' ? 'Importing…' : isConnected ? 'Import keys from vault' : 'Sign in to DADUV'}
        </ActionButton>
        <ActionButton
          variant="ghost"
          onClick={() => useAppStore.getState().setUi({ settingsTab: 'connectors' })}
        >
          Connector details
        </ActionButton>
      </div>
      {last && <p>{lastImport(last)}</p>}
    </SettingsSection>
  )
}

function lastImport({ at, imported, skipped }: VaultImport): string {
  const taken = imported.length ? `imported ${imported.map(({ key }) => key).join(', ')}` : 'nothing new'
  const left = skipped.map(({ key, reason }) => `${key} (${reason})`).join(', ')
  return `Last import ${formatLocalDateTime(at)}: ${taken}${left && ` · skipped ${left}`}`
}
