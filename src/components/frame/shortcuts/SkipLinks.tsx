import { focusElement } from './focus-element.ts'
import { skipLinks } from './help.ts'

/** The first things in the tab order; each shows while it has the focus. */
export function SkipLinks() {
  return (
    <nav className="skip-links" aria-label="Skip links">
      {skipLinks.map(({ target, label }) => (
        <a
          key={target}
          className="button sm"
          href={`#${target}`}
          onClick={(event) => {
            event.preventDefault()
            focusElement(target)
          }}
        >
          {label}
        </a>
      ))}
    </nav>
  )
}
