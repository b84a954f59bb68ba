import { ChevronDown, ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'

interface FoldedSectionProps {
  title: string
  /** The name of the region, where it differs from the title. */
  label?: string
  count?: number
  /** Drawn only while the section is open. */
  children: ReactNode
}

/** A section of the sidebar that takes one line until it is opened, so that the chats stay in view. */
export function FoldedSection({ title, label = title, count, children }: FoldedSectionProps) {
  const [isOpen, setOpen] = useState(false)
  return (
    <section aria-label={label}>
      <h2>
        <button
          type="button"
          className="row -mx-2 w-auto flex-1 gap-1.5"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {title}
          {!!count && <small>{count}</small>}
          {isOpen ? <ChevronDown className="ms-auto" /> : <ChevronRight className="flip ms-auto" />}
        </button>
      </h2>
      {isOpen && children}
    </section>
  )
}
