import type { ReactNode } from 'react'

export interface SettingsSectionProps {
  title: string
  desc?: ReactNode
  /** A badge or a control at the end of the title line. */
  right?: ReactNode
  children: ReactNode
}

export function SettingsSection({ title, desc, right, children }: SettingsSectionProps) {
  return (
    <section className="section" aria-label={title}>
      <header className="settings-heading">
        <h3>{title}</h3>
        {right}
        {desc && <p>{desc}</p>}
      </header>
      {children}
    </section>
  )
}
