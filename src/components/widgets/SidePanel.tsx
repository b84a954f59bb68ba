import { X } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { useAppStore } from '../../store/store.ts'
import { IconButton } from './buttons.tsx'
import { useIsMobile } from './hooks.ts'

interface PanelHeaderProps {
  title: string
  /** A button before the title. */
  before?: ReactNode
  /** A badge beside the title. */
  badge?: ReactNode
  /** Buttons at the end of the title line. */
  actions?: ReactNode
  /** Names a close button that is always there. Without it, only a narrow window has one. */
  closeLabel?: string
}

type SidePanelProps = Omit<PanelHeaderProps, 'before'> & Omit<ComponentProps<'aside'>, 'title'>

/** The frame of a right-hand panel: a landmark with a title line over content that scrolls. */
export function SidePanel({
  title,
  badge,
  actions,
  closeLabel,
  className = '',
  children,
  ...rest
}: SidePanelProps) {
  return (
    <aside className={`side ${className}`} aria-label={title} tabIndex={-1} {...rest}>
      <PanelHeader {...{ title, badge, actions, closeLabel }} />
      {children}
    </aside>
  )
}

/** The title line alone, for a panel with several pages. It stands first in a `.side`. */
export function PanelHeader({ title, before, badge, actions, closeLabel }: PanelHeaderProps) {
  const isNarrow = useIsMobile()
  const { setUi } = useAppStore.getState()
  return (
    <header>
      {before}
      <h2>{title}</h2>
      {badge}
      <div className="actions">
        {actions}
        {(closeLabel || isNarrow) && (
          <IconButton icon={X} label={closeLabel ?? 'Close panel'} onClick={() => setUi({ right: null })} />
        )}
      </div>
    </header>
  )
}
