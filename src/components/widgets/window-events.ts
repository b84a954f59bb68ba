import { useEffect, useEffectEvent } from 'react'

const answering: string[] = []

/**
 * Answers an event that commands and keys send on `window` (`WINDOW_EVENTS`). The commands are offered while
 * somebody answers, so a control brings its command along.
 */
export function useWindowEvent(name: string, answer: (event: Event) => void): void {
  const answerNow = useEffectEvent(answer)
  useEffect(() => {
    const listener = (event: Event) => answerNow(event)
    answering.push(name)
    window.addEventListener(name, listener)
    return () => {
      answering.splice(answering.indexOf(name), 1)
      window.removeEventListener(name, listener)
    }
  }, [name])
}

export const isAnswered = (name: string) => answering.includes(name)
export const sendWindowEvent = (name: string) => window.dispatchEvent(new Event(name))
