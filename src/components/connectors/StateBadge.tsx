import type { ConnectionState } from '../../../common/connectors.ts'
import { Badge, type BadgeTone, Spinner } from '../widgets/marks.tsx'

const STATES: Record<ConnectionState, [BadgeTone, string]> = {
  connected: ['ok', 'Connected'],
  connecting: ['accent', 'Connecting'],
  needs_auth: ['warn', 'Sign in needed'],
  error: ['bad', 'Error'],
  disconnected: ['muted', 'Off'],
}

export function StateBadge({ status }: { status: ConnectionState }) {
  const [tone, word] = STATES[status]
  return (
    <Badge tone={tone}>
      {status === 'connecting' && <Spinner size={12} />}
      {word}
    </Badge>
  )
}
