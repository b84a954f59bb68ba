import type { ConnectorType, McpCatalogEntry, McpStatus } from '../../../common/connectors.ts'

export const connectorAuthLabels: Record<McpCatalogEntry['auth'], string> = {
  none: 'No sign-in',
  oauth: 'Sign in (OAuth)',
  'api-key': 'API key',
}

export const connectorPlaces: Record<ConnectorType, string> = { stdio: 'local', http: 'remote' }

export const whyNothing = ({ missing }: McpStatus): string =>
  missing.length
    ? `It offers no tools. Below you can give it what it lacks: ${missing.join(', ')}.`
    : 'It offers no tools. It may lack a key or another setting: its README names them.'
