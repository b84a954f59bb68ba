import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

interface BarButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon
  /** Stands beside the icon where the window is very wide. */
  word: string
  /** Its name and, without a `title`, its tooltip. */
  label: string
  /** What it leads to is open. */
  active?: boolean
}

/** A button of the top bar. */
export function BarButton({ icon: Icon, word, label, active, children, ...rest }: BarButtonProps) {
  return (
    <button
      type="button"
      className={`icon-button ${active ? 'active' : ''}`}
      aria-label={label}
      title={label}
      {...rest}
    >
      <Icon />
      <span className="word">{word}</span>
      {children}
    </button>
  )
}
