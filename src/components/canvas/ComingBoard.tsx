import { type RefObject, useLayoutEffect, useRef } from 'react'
import { isTypingTarget } from '../widgets/typing.ts'

/** Stands in for the board while its code is loaded, and holds the focus for it. */
export function ComingBoard() {
  const place = useRef<HTMLDivElement>(null)
  useFocusUnlessTyping(place)
  return <div ref={place} tabIndex={-1} role="status" aria-label="Loading the canvas board…" />
}

/** The tab that opened the board has gone, and the focus with it. A board that comes with a new chat takes no keys. */
export function useFocusUnlessTyping(place: RefObject<HTMLElement | null>): void {
  // Any later, the message box would catch the lost focus.
  useLayoutEffect(() => {
    if (!isTypingTarget(document.activeElement)) place.current!.focus()
  }, [place])
}
