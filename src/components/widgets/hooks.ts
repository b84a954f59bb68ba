import { startTransition, useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { NARROW_WIDTH } from '../../constants.ts'

const SECOND = 1000

/** Whether a media query holds, live. */
export function useMedia(query: string): boolean {
  const media = useMemo(() => globalThis.matchMedia?.(query), [query])
  const subscribe = useCallback(
    (changed: () => void) => {
      media?.addEventListener('change', changed)
      return () => media?.removeEventListener('change', changed)
    },
    [media],
  )
  return useSyncExternalStore(subscribe, () => media?.matches ?? false)
}

export const IS_NARROW = `(max-width: ${NARROW_WIDTH}px)`

/** The window is so narrow that panels cover the chat. */
export const useIsMobile = () => useMedia(IS_NARROW)

/**
 * How many of `count` parts of a long list to draw: the first at once, the others some at a time, so that the
 * window can be used meanwhile.
 */
export function useGrowing(count: number, step: number): number {
  const [drawn, setDrawn] = useState(1)
  const next = Math.max(1, Math.min(count, drawn + step))
  useEffect(() => {
    if (next !== drawn) startTransition(() => setDrawn(next))
  }, [next, drawn])
  return drawn
}

/** Counts down to a time; 0 once it has come. */
export function useSecondsUntil(time = 0): number {
  useNow(Date.now() < time)
  return Math.max(0, Math.ceil((time - Date.now()) / SECOND))
}

/** The time, refreshed while `active`. */
export function useNow(active: boolean, intervalMs = SECOND): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return
    const timer = setInterval(() => setNow(Date.now()), intervalMs)
    return () => clearInterval(timer)
  }, [active, intervalMs])
  return now
}
