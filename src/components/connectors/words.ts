import type { ConnectorType, FailureClass, McpCatalogEntry, McpStatus } from '../../../common/connectors.ts'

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

export const connectorFailures: Record<FailureClass, { label: string; hint: string }> = {
  network: { label: 'Network', hint: 'Check your internet and that the address is right, then Reconnect.' },
  auth: { label: 'Sign-in', hint: 'Sign in again with Sign in / Reconnect.' },
  timeout: {
    label: 'Timeout',
    hint: 'The server is slow or stuck. Reconnect; if it keeps timing out, remove it and add it again.',
  },
  protocol: {
    label: 'Protocol',
    hint: 'The server answered in the wrong format. Reconnect; if it keeps happening, remove it and add it again.',
  },
  'missing-runtime': {
    label: 'Missing runtime',
    hint: 'The program this connector needs is missing. Install it, then Reconnect.',
  },
  program: {
    label: 'Program',
    hint: 'It ended by itself. Below you can give it what it asks for, such as a key under Variables.',
  },
}
