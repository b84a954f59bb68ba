import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { Spinner } from './marks.tsx'

interface EmptyProps {
  /** Only where nothing else stands in the place. */
  icon?: LucideIcon
  title: string
  /** What will stand here, and how to get it. */
  children: ReactNode
  action?: ReactNode
}

/** A place with nothing in it yet. Where one sentence says all, that is a `<p className="empty">`. */
export const Empty = ({ icon: Icon, title, children, action }: EmptyProps) => (
  <div className="empty empty-place">
    {Icon && <Icon />}
    <strong>{title}</strong>
    <p>{children}</p>
    {action}
  </div>
)

/** A place whose content is on its way. */
export const Loading = ({ children }: { children: string }) => (
  <p className="empty empty-loading" role="status">
    <Spinner /> {children}
  </p>
)
