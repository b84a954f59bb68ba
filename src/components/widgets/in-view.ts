import { useEffect, useRef, type WheelEvent } from 'react'

/** A `ref` for what may appear out of sight: it is scrolled to, and no further than needed. */
export const bringIntoView = (element: Element | null | undefined): void =>
  void element?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/** A mouse's wheel moves a row that scrolls sideways: most mice have no other way to its end. */
export function turnSideways({ currentTarget: row, deltaX, deltaY }: WheelEvent): void {
  if (!deltaX) row.scrollBy({ left: row.matches(':dir(rtl)') ? -deltaY : deltaY })
}

/** The distance of a float from the text and from the window's edges, in pixels. */
const MARGIN = 8
/** With less room below the text, a float stands above it. */
const ROOM_BELOW = 180

/** Places what belongs to a line of text below or above it, and whole inside the window. */
export function placeBeside(float: HTMLElement, line: DOMRect, left = line.left): void {
  const { offsetWidth: width, offsetHeight: height } = float
  const within = (wanted: number, room: number) => `${Math.max(MARGIN, Math.min(wanted, room - MARGIN))}px`
  const isAbove = line.bottom + ROOM_BELOW > innerHeight
  float.style.left = within(left, innerWidth - width)
  float.style.top = within(isAbove ? line.top - MARGIN - height : line.bottom + MARGIN, innerHeight - height)
}

/** The `ref` of an option in a list, which is brought into view whenever it becomes the selected one. */
export function useInViewWhen<Shown extends Element>(isSelected: boolean) {
  const element = useRef<Shown>(null)
  useEffect(() => {
    if (isSelected) bringIntoView(element.current)
  }, [isSelected])
  return element
}
