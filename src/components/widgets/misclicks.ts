import { type MouseEvent, useLayoutEffect, useRef } from 'react'

/** Milliseconds that a person needs to see that something has changed under the mouse. */
const REACTION = 500

/** Milliseconds from one click of a double click to the next. Who clicks steadily, row after row, takes longer. */
const DOUBLE_CLICK = 300

let lastClick = -Infinity
let sinceLast = Infinity
const note = ({ timeStamp }: Event) => {
  sinceLast = timeStamp - lastClick
  lastClick = timeStamp
}
globalThis.addEventListener?.('click', note, true)

/**
 * An `onClick` that a double click sets off once. By its second click another button, or that of another row, may
 * lie under the pointer.
 */
export const onFirstClick =
  (act: () => unknown) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2 || sinceLast >= DOUBLE_CLICK) act()
  }

/**
 * For questions that come, go and move by themselves: `onClickCapture` around their buttons drops a click that
 * comes right after another question took the place of the one that was meant. `shown` names what stands there.
 */
export function useMisclickGuard(shown: string) {
  const since = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time counts from its change
  useLayoutEffect(() => {
    since.current = performance.now()
  }, [shown])
  return (event: MouseEvent) => {
    const isByMouse = event.detail > 0
    if (isByMouse && event.timeStamp - since.current < REACTION) event.stopPropagation()
  }
}
