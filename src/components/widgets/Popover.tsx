import {
  type ComponentProps,
  cloneElement,
  Fragment,
  type ReactElement,
  type ReactNode,
  useId,
  useRef,
  useState,
} from 'react'
import { moveAmongRows } from './arrow-keys.ts'

interface PopoverProps {
  /** Opens and closes it. */
  button: ReactElement<ComponentProps<'button'>>
  label: string
  /** Drawn anew at every opening; gets what closes it. */
  children(close: () => void): ReactNode
}

/**
 * A small surface at the button that opens it: a list of `row` buttons, or a few fields. The browser closes
 * it on Escape and on a press elsewhere, and gives the focus back.
 */
export function Popover({ button, label, children }: PopoverProps) {
  const id = useId()
  const surface = useRef<HTMLDivElement>(null)
  /** The number of this opening, 0 while it is closed: whoever closes and opens it at once gets one event only. */
  const [opening, setOpening] = useState(0)
  return (
    <>
      {cloneElement(button, { popoverTarget: id, 'aria-expanded': opening > 0 })}
      <div
        ref={surface}
        id={id}
        className="popover float"
        popover="auto"
        role="dialog"
        aria-label={label}
        onKeyDown={moveAmongRows}
        onToggle={({ newState }) => setOpening((last) => (newState === 'open' ? last + 1 : 0))}
      >
        {opening > 0 && <Fragment key={opening}>{children(() => surface.current?.hidePopover())}</Fragment>}
      </div>
    </>
  )
}
