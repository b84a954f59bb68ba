import { X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from './buttons.tsx'
import { useIsMobile } from './hooks.ts'

interface SidePanelProps extends Omit<ComponentProps<'aside'>, 'title'> {
  title: string
  /** A badge beside the title. */
  badge?: ReactNode
  /** Buttons at the end of the title line. */
  actions?: ReactNode
}

/** The frame of a right-hand panel: a landmark with a title line over content that scrolls. */
export function SidePanel({ title, badge, actions, className = '', children, ...rest }: SidePanelProps) {
  const isNarrow = useIsMobile()
  const { setUi } = useAppStore.getState()
  return (
    <aside className={`side ${className}`} aria-label={title} tabIndex={-1} {...rest}>
      <header>
        <h2>{title}</h2>
        {badge}
        <div className="actions">
          {actions}
          {isNarrow && <IconButton icon={X} label="Close panel" onClick={() => setUi({ right: null })} />}
        </div>
      </header>
      {children}
    </aside>
  )
}
