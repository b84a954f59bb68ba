import { BRAND_CONNECTOR_ID, isDegraded, type McpStatus } from '../../../../common/connectors.ts'
import type { AppStatus } from '../../../../common/state.ts'
import type { DotTone } from '../../widgets/marks.tsx'

/** One service in the status bar. */
export interface ServiceItem {
  id: string
  tone: DotTone
  label: string
  title: string
  /** The tab of the settings where it is set up. */
  tab: string
}

/** What the bar says of each service: before the first answer only its name, then whatever is missing is off. */
export function serviceItems(status: Partial<AppStatus> | null, isLimited: boolean): ServiceItem[] {
  const { local, openrouter, github, cloudflare, mcp = [], hermes } = status ?? {}
  const ofThisPc: ServiceItem[] = [
    {
      id: 'local',
      tone: local?.up ? 'ok' : 'off',
      label: status ? localLabel(local) : 'Local AI',
      title: 'Local model server — manage downloads in Settings > Models',
      tab: 'models',
    },
  ]
  const everyones: ServiceItem[] = [
    {
      id: 'openrouter',
      tone: openrouter?.connected ? 'ok' : status ? 'warn' : 'off',
      label: openrouter?.shared ? 'OpenRouter · shared' : 'OpenRouter',
      title: status ? openrouterTitle(openrouter) : 'OpenRouter',
      tab: 'accounts',
    },
    {
      id: 'github',
      tone: !github?.connected ? 'off' : github.error ? 'warn' : 'ok',
      label: github?.connected && github.login ? `GitHub · ${github.login}` : 'GitHub',
      title: (github?.connected && github.error) || 'GitHub',
      tab: 'accounts',
    },
    {
      id: 'cloudflare',
      tone: cloudflare?.connected ? 'ok' : 'off',
      label: 'Cloudflare',
      title: 'Cloudflare',
      tab: 'accounts',
    },
    connectorItem(mcp),
  ]
  const agentServer: ServiceItem = {
    id: 'hermes',
    tone: hermes?.up ? 'ok' : 'off',
    label: 'Hermes',
    title: 'Hermes Agent',
    tab: 'hermes',
  }
  return isLimited ? everyones : [...ofThisPc, ...everyones, agentServer]
}

function localLabel(local: AppStatus['local'] | undefined): string {
  if (!local?.up) return 'Local AI off'
  const loaded = local.models?.find(({ status }) => status === 'loaded')
  return loaded ? `Local AI · ${loaded.name}` : 'Local AI'
}

function openrouterTitle(openrouter: AppStatus['openrouter'] | undefined): string {
  if (openrouter?.shared) return 'Shared OpenRouter key, free models only'
  return openrouter?.connected ? 'OpenRouter connected' : 'OpenRouter not connected — open Accounts'
}

/** The built-in connector speaks for all: a sign-in that it waits for comes before others' troubles. */
function connectorItem(connectors: McpStatus[]): ServiceItem {
  const status = connectors.find(({ id }) => id === BRAND_CONNECTOR_ID)?.status
  const anyDegraded = connectors.some(isDegraded)
  const tones: Record<string, DotTone> = {
    needs_auth: 'warn',
    connecting: 'busy',
    connected: anyDegraded ? 'warn' : 'ok',
  }
  return {
    id: 'connectors',
    tone: tones[String(status)] ?? 'off',
    label: status === 'needs_auth' ? 'DADUV · sign in' : anyDegraded ? 'MCP degraded' : 'DADUV',
    title: anyDegraded ? 'An MCP connector is degraded; open Connectors' : 'DADUV connector',
    tab: 'connectors',
  }
}
