import type { ReactNode } from 'react'
import { Badge, StatusDot } from '../../widgets/marks.tsx'

/** Whether an account is connected; `children` say as what. */
export function AccountBadge({ connected, children }: { connected?: boolean; children: ReactNode }) {
  if (connected === undefined) return <Badge>Checking…</Badge>
  if (!connected) return <Badge tone="warn">Not connected</Badge>
  return (
    <Badge tone="ok">
      <StatusDot tone="ok" />
      {children}
    </Badge>
  )
}

/** What is wrong with an account, read out when it shows up. */
export const AccountFault = ({ children }: { children: ReactNode }) => (
  <p role="alert" className="text-bad">
    {children}
  </p>
)
