import { type RefObject, useEffect, useEffectEvent } from 'react'
import { messageElementId } from '../../constants.ts'
import { useAppStore } from '../../store/store.ts'

/** In milliseconds. */
const SETTLING = 150
const TINTED = 1800
const CLEARED = 2000
/** Frames: a message that has not moved for so long stands still, and none is followed for longer. */
const STILL = 4
const PATIENCE = 60

/**
 * Brings a message into the middle. What lies between gets its real size only when it comes near, so the place
 * is looked for until it no longer moves.
 */
async function bringToMiddle(element: Element): Promise<void> {
  let [top, still] = [Number.NaN, 0]
  for (let frame = 0; frame < PATIENCE && still < STILL && element.isConnected; frame++) {
    element.scrollIntoView({ block: 'center', behavior: 'instant' })
    await new Promise(requestAnimationFrame)
    const now = element.getBoundingClientRect().top
    still = Math.abs(now - top) < 1 ? still + 1 : 0
    top = now
  }
}

function tint(element: Element): void {
  element.setAttribute('data-tinted', '')
  setTimeout(() => element.removeAttribute('data-tinted'), TINTED)
}

/** Shows the messages that other places on the screen point at. `isHere` tells whether the chat has its messages. */
export function useJumps(
  chatId: string | null,
  isHere: boolean,
  view: RefObject<HTMLElement | null>,
  leaveEnd: () => void,
): void {
  const jumpId = useAppStore((state) => state.ui.jumpMsgId)
  const highlight = useAppStore((state) => (state.highlight?.chatId === chatId ? state.highlight : null))

  const show = useEffectEvent((msgId: string): boolean => {
    const element = view.current?.querySelector(`#${CSS.escape(messageElementId(msgId))}`)
    if (!element) return false
    leaveEnd()
    void bringToMiddle(element)
    tint(element)
    return true
  })

  useEffect(() => {
    if (isHere && jumpId && show(jumpId)) useAppStore.getState().setUi({ jumpMsgId: undefined })
  }, [jumpId, isHere])

  useEffect(() => {
    if (!highlight || !isHere) return
    const timer = setTimeout(() => {
      show(highlight.messageId)
      setTimeout(() => {
        // A newer one has a time of its own.
        if (useAppStore.getState().highlight === highlight) useAppStore.setState({ highlight: null })
      }, CLEARED)
    }, SETTLING)
    return () => clearTimeout(timer)
  }, [highlight, isHere])
}
