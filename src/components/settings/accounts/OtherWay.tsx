import type { ReactNode } from 'react'
import { useAppStore } from '../../../store/store.ts'

interface OtherWayProps {
  title: string
  /** The slot of the key that it asks for. */
  secret: string
  children: ReactNode
}

/** Another way to connect, folded away below the usual one unless its key has to be entered anew. */
export function OtherWay({ title, secret, children }: OtherWayProps) {
  const isLost = useAppStore((state) => state.lostKeys.includes(secret))
  return (
    <details open={isLost}>
      <summary>{title}</summary>
      <div className="pt-3">{children}</div>
    </details>
  )
}
