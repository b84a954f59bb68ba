import {
  BRAND_CONNECTOR_ID,
  isWebAddress,
  lacksAddress,
  type McpStatus,
  noAddress,
} from '../../../common/connectors.ts'
import { useAppStore } from '../../store/store.ts'
import { SettingsSection } from '../settings/SettingsSection.tsx'
import { ActionButton } from '../widgets/buttons.tsx'
import { SwitchRow } from '../widgets/fields.tsx'
import { Badge } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'
import { askConnector, changeConnectors, connectConnector, removeConnector } from './actions.ts'
import { SetupFields } from './SetupFields.tsx'
import { StateBadge } from './StateBadge.tsx'

function describe({ id, url, command }: McpStatus): string | undefined {
  if (id !== BRAND_CONNECTOR_ID) return url || command
  const host = URL.parse(url ?? '')?.host
  return `DADUV fleet connector${host ? ` (${host})` : ''}: list devices, run PowerShell on fleet nodes, read the audit log. Same sign-in as the Claude connector.`
}

/** How one connector is set up. */
export function ConnectorSection({ connector }: { connector: McpStatus }) {
  const { id, name, type, status, error, tools, authUrl, builtin, missing } = connector
  const entry = useAppStore((state) => state.settings?.mcpServers.find((entry) => entry.id === id))
  const { busy, run } = useWork()
  const isConnected = status === 'connected'
  const isRemote = type === 'http'
  const lacksSignIn = (status === 'needs_auth' || status === 'error') && !authUrl
  const isMissing = lacksAddress(connector)
  const setEnabled = (enabled: boolean) =>
    changeConnectors((list) => list.map((entry) => (entry.id === id ? { ...entry, enabled } : entry)))
  return (
    <SettingsSection
      title={name}
      desc={<span className="wrap-anywhere">{describe(connector)}</span>}
      right={
        <span className="actions">
          {builtin && <Badge tone="accent">Built in</Badge>}
          <StateBadge connector={connector} />
        </span>
      }
    >
      {isMissing && <p>{noAddress(name)}</p>}
      {error && !isConnected && !isMissing && (
        <p className={`whitespace-pre-line wrap-anywhere ${status === 'error' ? 'text-bad' : ''}`}>
          {error}{' '}
          {isWebAddress(authUrl) && (
            <a href={authUrl} target="_blank" rel="noreferrer" className="underline">
              Open the sign-in page
            </a>
          )}
        </p>
      )}
      {tools.length > 0 && (
        // A server may have hundreds; its card lists them all.
        <p className="connectors-names line-clamp-4">Tools: {tools.join(', ')}</p>
      )}
      {entry && !builtin && <SetupFields entry={entry} missing={missing} lacksSignIn={lacksSignIn} />}
      <SwitchRow label="Connect at startup" checked={entry?.enabled !== false} onChange={setEnabled} />
      <div className="actions">
        <ActionButton
          variant={isConnected ? 'default' : 'primary'}
          className="max-w-full whitespace-normal wrap-anywhere"
          disabled={!!busy || isMissing}
          onClick={() => run('connect', () => connectConnector(id))}
        >
          {isConnected ? 'Reconnect' : isRemote ? `Sign in to ${name}` : 'Connect'}
        </ActionButton>
        {isConnected && isRemote && (
          <ActionButton
            variant="ghost"
            disabled={!!busy}
            onClick={() => run('sign out', () => askConnector(id, 'signout'))}
          >
            Sign out
          </ActionButton>
        )}
        {!builtin && (
          <ActionButton variant="danger" className="ms-auto" onClick={() => removeConnector(id)}>
            Remove
          </ActionButton>
        )}
      </div>
    </SettingsSection>
  )
}
