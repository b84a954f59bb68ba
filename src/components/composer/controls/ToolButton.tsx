import type { ComponentProps, ComponentType } from 'react'

interface ToolButtonProps extends ComponentProps<'button'> {
  icon: ComponentType
  /** Its accessible name; what is written on it otherwise. */
  label?: string
}

/** A button in the row under the message box. */
export function ToolButton({ icon: Icon, label, className = '', children, ...rest }: ToolButtonProps) {
  return (
    <button type="button" className={`composer-tool ${className}`} aria-label={label} {...rest}>
      <Icon />
      {children}
    </button>
  )
}
