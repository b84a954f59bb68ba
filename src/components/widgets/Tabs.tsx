import type { KeyboardEvent } from 'react'
import './tabs.css'

const ARROWS: Record<string, number | undefined> = { ArrowLeft: -1, ArrowRight: 1 }

interface TabsProps<Tab> {
  /** Names the list ("Schedule views"). */
  label: string
  tabs: readonly Tab[]
  tab: Tab
  onChange(tab: NoInfer<Tab>): void
  /** A tab's accessible name, where its word alone says too little. */
  nameOf?(tab: Tab): string
  /** What a tab reads, where that is more than its word. */
  wordsOf?(tab: Tab): string
}

/** The pages of a panel. The chosen one is drawn below, in a `tabpanel`. */
export function Tabs<Tab extends string>({ label, tabs, tab, onChange, nameOf, wordsOf }: TabsProps<Tab>) {
  function move({ key, currentTarget }: KeyboardEvent<HTMLElement>): void {
    const step = (ARROWS[key] ?? 0) * (currentTarget.matches(':dir(rtl)') ? -1 : 1)
    if (!step) return
    const next = (tabs.indexOf(tab) + step + tabs.length) % tabs.length
    onChange(tabs[next])
    currentTarget.querySelectorAll('button')[next].focus()
  }
  return (
    <div className="tabs" role="tablist" aria-label={label} onKeyDown={move}>
      {tabs.map((word) => (
        <button
          key={word}
          type="button"
          role="tab"
          aria-label={nameOf?.(word)}
          aria-selected={word === tab}
          onClick={() => onChange(word)}
        >
          {wordsOf?.(word) ?? word}
        </button>
      ))}
    </div>
  )
}
