import { type ReactNode, useEffect, useRef } from 'react'
import { useAppStore } from '../../store/store.ts'

interface SettingsSectionProps {
  title: string
  desc?: ReactNode
  /** A badge or a control at the end of the title line. */
  right?: ReactNode
  /** The section's name among the places where things can be dropped. */
  dropTarget?: string
  children: ReactNode
}

export function SettingsSection({ title, desc, right, dropTarget, children }: SettingsSectionProps) {
  const isWanted = useAppStore((state) => state.ui.settingsSection === title)
  const section = useRef<HTMLElement>(null)
  useEffect(() => {
    if (!isWanted) return
    useAppStore.getState().setUi({ settingsSection: undefined })
    // Whoever types there already would type over their own words.
    if (section.current!.contains(document.activeElement)) return
    section.current!.scrollIntoView()
    const field = section.current!.querySelector<HTMLElement>('input, select')
    field?.focus({ preventScroll: true })
    if (field instanceof HTMLInputElement) field.select()
  }, [isWanted])
  return (
    <section ref={section} className="section" aria-label={title} data-drop-target={dropTarget}>
      <header className="actions justify-between gap-x-3 gap-y-1 settings-heading">
        <h3>{title}</h3>
        {right}
        {desc && <p>{desc}</p>}
      </header>
      {children}
    </section>
  )
}
