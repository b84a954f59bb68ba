import { type ConnectionInfo, type ConnectionState, offersNothing } from '../../../common/connectors.ts'
import { Badge, type BadgeTone, Spinner } from '../widgets/marks.tsx'

const STATES: Record<ConnectionState, [BadgeTone, string]> = {
  connected: ['ok', 'Connected'],
  connecting: ['accent', 'Connecting'],
  needs_auth: ['warn', 'Sign in needed'],
  error: ['bad', 'Error'],
  disconnected: ['muted', 'Off'],
}

export function StateBadge({ connector }: { connector: ConnectionInfo }) {
  const { status } = connector
  const [tone, word] = offersNothing(connector) ? (['warn', 'Connected, no tools'] as const) : STATES[status]
  return (
    <Badge tone={tone}>
      {status === 'connecting' && <Spinner size={12} />}
      {word}
    </Badge>
  )
}
