import { type RefObject, useLayoutEffect, useRef } from 'react'

/** For a form inside a message: at its end the focus goes on from the message. */
export function useFocusBack<Form extends HTMLElement>(): RefObject<Form | null> {
  const form = useRef<Form>(null)
  useLayoutEffect(() => {
    const element = form.current!
    const message = element.closest('article')
    return () => {
      if (element.contains(document.activeElement)) message?.focus({ preventScroll: true })
    }
  }, [])
  return form
}

/** When the focused message is gone, because it is written anew, the list keeps the focus. */
export function useKeptFocus(list: RefObject<HTMLElement | null>): void {
  const isInside = useRef(false)
  useLayoutEffect(() => {
    const element = list.current!
    // An element that is removed loses the focus without a word.
    const enter = () => {
      isInside.current = true
    }
    const leave = () => {
      isInside.current = false
    }
    element.addEventListener('focusin', enter)
    element.addEventListener('focusout', leave)
    return () => {
      element.removeEventListener('focusin', enter)
      element.removeEventListener('focusout', leave)
    }
  }, [list])
  useLayoutEffect(() => {
    if (isInside.current && document.activeElement === document.body)
      list.current!.focus({ preventScroll: true })
  })
}
