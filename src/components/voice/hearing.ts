/** How the voice conversation gets one utterance: by this PC's speech to text, else by the browser's own. */

import { errorText } from '../../../common/errors.ts'
import { uid } from '../../../common/ids.ts'
import { isLimitedWebUser } from '../../store/start.ts'
import { useAppStore } from '../../store/store.ts'
import { type Microphone, whenAborted } from './microphone.ts'
import { prepareDictation, record, transcribe } from './recording.ts'

const RECOGNITION_TIME = 30_000

const BLOCKED = /not-allowed|audio-capture/i
const IS_BLOCKED = 'Microphone is muted or blocked. Allow microphone access, then press Start again.'

/** Gives the words, or none when nothing was said. Fails with a sentence for the person. */
export async function hear(microphone: Microphone, signal: AbortSignal): Promise<string> {
  const { web, setVoice } = useAppStore.getState()
  const isLimited = isLimitedWebUser(web)
  // What was said over a reply has that other voice in it.
  const mayKeep = !microphone.unrecorded.length
  let failure: unknown
  try {
    if (!isLimited) return await recordWithWhisper(microphone, signal, { mayKeep, keepsUnwritten: true })
  } catch (error) {
    failure = error
  }
  signal.throwIfAborted()
  setVoice({ mode: 'recognition' })
  try {
    return await recogniseOnce(signal)
  } catch (error) {
    if (isLimited) throw BLOCKED.test(errorText(error)) ? new Error(IS_BLOCKED) : error
    setVoice({ mode: 'push' })
    throw failure
  }
}

/** Hears on the side, in the way that worked last. Nothing is kept of what was heard, and a failure is silence. */
export function overhear(microphone: Microphone, signal: AbortSignal): Promise<string> {
  const byBrowser = useAppStore.getState().voice.mode === 'recognition'
  const aside = { ...microphone, unrecorded: [] }
  const heard = byBrowser ? recogniseOnce(signal) : recordWithWhisper(aside, signal, { mayKeep: false })
  return heard.catch(() => '')
}

async function recordWithWhisper(
  microphone: Microphone,
  signal: AbortSignal,
  { mayKeep = false, keepsUnwritten = false },
) {
  const isPrivate = () => !!useAppStore.getState().chat?.private
  const wasPrivate = isPrivate()
  const missing = new AbortController()
  const speaking = record(microphone, AbortSignal.any([signal, missing.signal]))
  // Nobody should speak for nothing.
  await prepareDictation().catch((error) => {
    missing.abort()
    throw error
  })
  const speech = await speaking
  signal.throwIfAborted()
  if (!speech) return ''
  const isSecret = wasPrivate || isPrivate()
  const mayLearn = mayKeep && !isSecret
  return transcribe(speech, mayLearn, signal).catch((error) => {
    if (keepsUnwritten && !signal.aborted) {
      const { unwritten, setUnwritten, web } = useAppStore.getState()
      const facts = { reason: errorText(error), isPrivate: isSecret, mayKeep: mayLearn }
      setUnwritten([...unwritten, { id: uid('u_'), user: web?.user, speech, ...facts }])
    }
    throw error
  })
}

interface Recognition {
  lang: string
  onresult(event: { results: { transcript: string }[][] }): void
  onerror(event: { error?: string }): void
  onend(): void
  start(): void
  stop(): void
  abort(): void
}

type Recognisers = Partial<Record<'SpeechRecognition' | 'webkitSpeechRecognition', new () => Recognition>>

async function recogniseOnce(signal: AbortSignal): Promise<string> {
  const { SpeechRecognition, webkitSpeechRecognition } = globalThis as Recognisers
  const Recogniser = SpeechRecognition ?? webkitSpeechRecognition
  if (!Recogniser) throw new Error('No speech recognition in this browser.')
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const recognition = new Recogniser()
  recognition.lang = navigator.language || 'en-US'
  recognition.onresult = ({ results }) => resolve(results[0][0].transcript)
  recognition.onerror = ({ error }) => {
    if (error === 'no-speech' || signal.aborted) resolve('')
    else reject(new Error(error || 'Speech recognition failed.'))
  }
  recognition.onend = () => resolve('')
  recognition.start()
  whenAborted(signal, () => recognition.abort())
  const timer = setTimeout(() => recognition.stop(), RECOGNITION_TIME)
  return promise.finally(() => clearTimeout(timer))
}
