import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { uid } from '../../../common/ids.ts'
import { useAppStore } from '../../store/store.ts'
import { openMicrophone, tellOnReturn } from './microphone.ts'
import { prepareDictation, record, type Speech, transcribe } from './recording.ts'

export type DictationState = 'idle' | 'listening' | 'writing'

/** The voice as it is, but for noise: the voice profile learns from it. */
const UNCHANGED = { echoCancellation: false, noiseSuppression: true, autoGainControl: false }

export const NOTHING_HEARD =
  'No words were understood. Try again a little louder, or closer to the microphone.'
const HIDDEN = 'Dictation ended, since its window was hidden. Press Dictate to go on.'
const LONG_ENOUGH = 'Dictation ends after five minutes. Press Dictate to go on.'

const app = useAppStore.getState

/**
 * Records until the person pauses or `stop` is called, and gives the words to `onText`. Meanwhile the next recording
 * may begin: the words come in the order in which they were said. When the component goes away, the microphone goes
 * off, and what was said until then is still written down.
 */
export function useDictation(onText: (text: string) => void, { isPrivate = false } = {}) {
  const [isListening, setListening] = useState(false)
  const [unfinished, setUnfinished] = useState(0)
  const running = useRef<AbortController>(undefined)
  const lastWritten = useRef(Promise.resolve())
  const newest = useRef({ onText, isPrivate, isGone: false })
  Object.assign(newest.current, { onText, isPrivate })
  useEffect(() => {
    newest.current.isGone = false
    return () => {
      newest.current.isGone = true
      running.current?.abort()
      // A private chat ends when one leaves it.
      if (newest.current.isPrivate) app().setUnwritten(app().unwritten.filter((speech) => !speech.isPrivate))
    }
  }, [])

  async function start(): Promise<void> {
    if (running.current) return
    const end = (running.current = new AbortController())
    try {
      // Nobody should speak for nothing.
      const [microphone] = await Promise.all([openMicrophone(UNCHANGED, end.signal), prepareDictation()])
      setListening(true)
      const speech = await record(microphone, end.signal)
      if (speech) write(speech, !newest.current.isPrivate)
      if (microphone.closed.reason === 'hidden') tellOnReturn(HIDDEN)
      else if (speech?.isCut) app().toast(LONG_ENOUGH)
      else if (!speech && !newest.current.isGone) app().toast(NOTHING_HEARD)
    } catch (error) {
      app().toast(`Dictate failed: ${errorText(error)}`, 'bad')
    } finally {
      end.abort()
      running.current = undefined
      setListening(false)
    }
  }

  function write(speech: Speech, mayKeep: boolean): void {
    setUnfinished((count) => count + 1)
    lastWritten.current = lastWritten.current
      .then(() => transcribe(speech, mayKeep))
      .then(
        (text) => (text ? newest.current.onText(text) : app().toast(NOTHING_HEARD)),
        (error) => keep(speech, mayKeep, errorText(error)),
      )
      .finally(() => setUnfinished((count) => count - 1))
  }

  function keep(speech: Speech, mayKeep: boolean, reason: string): void {
    const { isPrivate, isGone } = newest.current
    if (isPrivate && isGone) return
    const { unwritten, setUnwritten, web } = app()
    const one = { id: uid('u_'), user: web?.user, speech, reason, isPrivate, mayKeep }
    setUnwritten([...unwritten, one])
  }

  const state: DictationState = isListening ? 'listening' : unfinished ? 'writing' : 'idle'
  return { state, start, stop: (): void => running.current?.abort() }
}
