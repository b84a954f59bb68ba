import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../common/text.ts'
import { openMicrophone } from './microphone.ts'
import { record, transcribe } from './recording.ts'

export type DictationState = 'idle' | 'listening' | 'writing'

/** The voice as it is, but for noise: the voice profile learns from it. */
const UNCHANGED = { echoCancellation: false, noiseSuppression: true, autoGainControl: false }

/**
 * Records until the person pauses or `stop` is called, and gives the words to `onText`. When the component goes
 * away, the microphone goes off, and what was said until then is still written down.
 */
export function useDictation(
  onText: (text: string) => void,
  toast: (text: string, kind: 'bad') => void,
  { isPrivate = false } = {},
) {
  const [state, setState] = useState<DictationState>('idle')
  const running = useRef<AbortController>(undefined)
  const newest = useRef({ onText, isPrivate })
  newest.current = { onText, isPrivate }
  useEffect(() => () => running.current?.abort(), [])

  async function start(): Promise<void> {
    if (running.current) return
    const end = (running.current = new AbortController())
    try {
      const microphone = await openMicrophone(UNCHANGED, end.signal)
      setState('listening')
      const speech = await record(microphone, end.signal)
      end.abort()
      if (!speech) return
      setState('writing')
      const text = await transcribe(speech, !newest.current.isPrivate)
      if (text) newest.current.onText(text)
    } catch (error) {
      toast(`Dictate failed: ${errorText(error)}`, 'bad')
    } finally {
      running.current = undefined
      setState('idle')
    }
  }

  return { state, start, stop: (): void => running.current?.abort() }
}
