import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

/** A redraw is followed by a pause of this many times its length. */
const PAUSE = 3

/**
 * The text as fast as it can be drawn. Without the pause, events would pile up behind a block that takes long
 * to draw, and the window would stand still.
 */
export function usePaced(text: string, isLive: boolean): string {
  const [shown, show] = useState(text)
  const newest = useRef(text)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const cost = useRef(0)

  useEffect(() => {
    newest.current = text
    if (!isLive) return
    timer.current ??= setTimeout(() => {
      timer.current = undefined
      const start = performance.now()
      flushSync(() => show(newest.current))
      cost.current = performance.now() - start
    }, cost.current * PAUSE)
  }, [text, isLive])

  useEffect(
    () => () => {
      clearTimeout(timer.current)
      timer.current = undefined
    },
    [],
  )

  return isLive ? shown : text
}
