import { useEffect, useState, useSyncExternalStore } from 'react'
import { NARROW_WIDTH } from '../../constants.ts'

const SECOND = 1000

/** Whether a media query holds, live. */
export function useMedia(query: string): boolean {
  return useSyncExternalStore(
    (changed) => {
      const media = globalThis.matchMedia?.(query)
      media?.addEventListener('change', changed)
      return () => media?.removeEventListener('change', changed)
    },
    () => globalThis.matchMedia?.(query).matches ?? false,
  )
}

export const IS_NARROW = `(max-width: ${NARROW_WIDTH}px)`

/** The window is so narrow that panels cover the chat. */
export const useIsMobile = () => useMedia(IS_NARROW)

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
