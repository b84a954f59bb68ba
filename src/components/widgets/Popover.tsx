import {
  type ComponentProps,
  cloneElement,
  type ReactElement,
  type ReactNode,
  useId,
  useRef,
  useState,
} from 'react'
import { moveAmongRows } from './arrow-keys.ts'
import { worksByKey } from './typing.ts'

interface PopoverProps {
  /** Opens and closes the popover. */
  button: ReactElement<ComponentProps<'button'>>
  label: string
  /** Drawn anew at every opening; gets what closes the popover. */
  children(close: () => void): ReactNode
}

/**
 * A small surface at the button that opens it: a list of `row` buttons, or a few fields. Opened by mouse, it takes the
 * focus. The browser closes it on Escape and on a press elsewhere, and gives the focus back.
 */
export function Popover({ button, label, children }: PopoverProps) {
  const id = useId()
  const surface = useRef<HTMLDivElement>(null)
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      {cloneElement(button, { popoverTarget: id, 'aria-expanded': isOpen })}
      <div
        ref={surface}
        id={id}
        className="popover float"
        popover="auto"
        role="dialog"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={moveAmongRows}
        // Closing and opening at once gives one late `toggle` only: until then what the popover held must take no keys.
        onBeforeToggle={({ newState }) => newState === 'open' && setOpen(false)}
        onToggle={({ newState, currentTarget }) => {
          setOpen(newState === 'open')
          // Else Enter would send the message that one was writing before. By key one goes on from the button.
          if (newState === 'open' && !worksByKey()) currentTarget.focus()
        }}
      >
        {isOpen && children(() => surface.current?.hidePopover())}
      </div>
    </>
  )
}
