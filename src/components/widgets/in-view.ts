import { useEffect, useRef, type WheelEvent } from 'react'

/** A `ref` for what may appear out of sight: it is scrolled to, and no further than needed. */
export const bringIntoView = (element: Element | null | undefined): void =>
  void element?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** A mouse's wheel moves a row that scrolls sideways: most mice have no other way to its end. */
export function turnSideways({ currentTarget: row, deltaX, deltaY }: WheelEvent): void {
  if (!deltaX) row.scrollBy({ left: row.matches(':dir(rtl)') ? -deltaY : deltaY })
}

/** The `ref` of an option in a list, which is brought into view whenever it becomes the selected one. */
export function useInViewWhen<Shown extends Element>(isSelected: boolean) {
  const element = useRef<Shown>(null)
  useEffect(() => {
    if (isSelected) bringIntoView(element.current)
  }, [isSelected])
  return element
}
