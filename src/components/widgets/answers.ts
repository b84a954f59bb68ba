import { useEffect, useEffectEvent, useState } from 'react'

/** How long the typing must rest. */
const REST = 150

/**
 * What the server answers to a text that is being typed. It is asked once the typing rests, never for an empty
 * text, and an answer to an older text is dropped. Undefined when there is none: not yet, or it failed.
 */
export function useAnswer<Answer>(
  question: string,
  ask: (question: string, signal: AbortSignal) => Promise<Answer>,
): Answer | undefined {
  const [answer, setAnswer] = useState<Answer>()
  const askNow = useEffectEvent(ask)
  useEffect(() => {
    if (!question) return setAnswer(undefined)
    const stale = new AbortController()
    const timer = setTimeout(async () => {
      const fresh = await askNow(question, stale.signal).catch(() => undefined)
      if (!stale.signal.aborted) setAnswer(fresh)
    }, REST)
    return () => {
      clearTimeout(timer)
      stale.abort()
    }
  }, [question])
  return answer
}
