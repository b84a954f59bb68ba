import { X } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './buttons.tsx'
import { useEscape } from './layers.ts'

export interface ModalDialogProps {
  open: boolean
  onClose(): void
  title: string
  /** Room for a list and a sheet of its own, which scroll by themselves. */
  wide?: boolean
  children: ReactNode
}

/**
 * Lies over the window, takes the focus, keeps it and gives it back. Approval cards and toasts stay above it
 * and in reach. The element with `autoFocus` gets the focus, otherwise the dialog itself.
 */
export function ModalDialog({ open, ...rest }: ModalDialogProps) {
  return open ? createPortal(<OpenDialog {...rest} />, document.body) : null
}

function OpenDialog({ onClose, title, wide = false, children }: Omit<ModalDialogProps, 'open'>) {
  const layer = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLElement>(null)
  const [focusedBefore] = useState(() => document.activeElement)
  useEscape(true, onClose)

  useLayoutEffect(() => {
    const [ownLayer, ownPanel] = [layer.current!, panel.current!]
    openDialogs.push(ownLayer)
    if (!ownPanel.contains(document.activeElement)) ownPanel.focus()
    shutInBehind()
    return () => {
      openDialogs.splice(openDialogs.indexOf(ownLayer), 1)
      shutInBehind()
      // Whoever has moved the focus on purpose keeps it.
      const active = document.activeElement
      const isOurs = !active || active === document.body || ownLayer.contains(active)
      if (isOurs && focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
    }
  }, [focusedBefore])

  /** Tab past either end goes on at the other one. */
  const wrap = (end: 0 | -1) => {
    const stops = [...panel.current!.querySelectorAll<HTMLElement>(TAB_STOPS)]
    stops
      .filter((stop) => stop.tabIndex >= 0 && stop.checkVisibility())
      .at(end)
      ?.focus()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
    <div
      ref={layer}
      className="dim"
      onMouseDown={(event) => event.target === event.currentTarget && onClose()}
    >
      <EndStop onFocus={() => wrap(-1)} />
      <section
        ref={panel}
        className={`dialog float ${wide ? 'wide' : ''}`}
        role="dialog"
        aria-label={title}
        tabIndex={-1}
      >
        <header>
          <h2>{title}</h2>
          <IconButton icon={X} label="Close" onClick={onClose} />
        </header>
        <div className="dialog-body">{children}</div>
      </section>
      <EndStop onFocus={() => wrap(0)} />
    </div>
  )
}

const TAB_STOPS = ':is(a[href], button, input, select, textarea, summary, iframe, [tabindex]):not(:disabled)'

// biome-ignore lint/a11y/noNoninteractiveTabindex: it passes the focus on
const EndStop = ({ onFocus }: { onFocus(): void }) => <span tabIndex={0} onFocus={onFocus} />

const openDialogs: HTMLElement[] = []

/** Everything behind the newest dialog is out of reach, for the keyboard and for screen readers. */
function shutInBehind(): void {
  const window = document.getElementById('window')
  if (window) window.inert = openDialogs.length > 0
  for (const dialog of openDialogs) dialog.inert = dialog !== openDialogs.at(-1)
}
