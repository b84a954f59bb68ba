/** One utterance: from the microphone to its words. */
import type { Dictated, DictationAudio } from '../../../common/voice/dictation.ts'
import { encodeWavBase64, PROFILE_RATE, SPEECH_LEVEL, TRANSCRIPT_RATE } from '../../../common/voice/sound.ts'
import { api } from '../../api/client.ts'
import { type Block, type Microphone, whenAborted } from './microphone.ts'

/** Milliseconds of sound: the pause that ends a recording, and the longest recording. */
const PAUSE = 3000
const LONGEST = 300_000
/** Quiet blocks that are kept on each side of the speech. */
const MARGIN = 2
/** Seconds. Of longer speech, two files would make a larger request than the core takes. */
const LONGEST_CLIP = 195

interface Speech {
  samples: Float32Array
  rate: number
}

/** Records until the speaker pauses, the signal fires or the microphone goes off. Nothing when nobody spoke. */
export function record(
  { listeners, rate, unrecorded, closed }: Microphone,
  until: AbortSignal,
): Promise<Speech | undefined> {
  const { promise, resolve } = Promise.withResolvers<Speech | undefined>()
  const blocks: Float32Array[] = []
  let lastLoud = -1
  let elapsed = 0

  function hear({ samples, level, ms }: Block): void {
    blocks.push(samples)
    elapsed += ms
    if (level > SPEECH_LEVEL) lastLoud = blocks.length - 1
    else if (lastLoud < 0 && blocks.length > MARGIN) blocks.shift()
    const hasPaused = lastLoud >= 0 && (blocks.length - 1 - lastLoud) * ms > PAUSE
    if (hasPaused || elapsed > LONGEST) finish()
  }

  function finish(): void {
    if (!listeners.delete(hear)) return
    const kept = blocks.splice(0).slice(0, lastLoud + 1 + MARGIN)
    resolve(lastLoud < 0 ? undefined : { samples: joined(kept), rate })
  }

  listeners.add(hear)
  unrecorded.splice(0).forEach(hear)
  whenAborted(AbortSignal.any([until, closed]), finish)
  return promise
}

function joined(blocks: Float32Array[]): Float32Array {
  const size = blocks[0].length
  const samples = new Float32Array(blocks.length * size)
  for (const [index, block] of blocks.entries()) samples.set(block, index * size)
  return samples
}

/** The words of it. With `mayKeep`, it also goes into the voice profile. */
export async function transcribe({ samples, rate }: Speech, mayKeep: boolean, signal?: AbortSignal) {
  const seconds = samples.length / rate
  const body: DictationAudio = { wav16: encodeWavBase64(samples, rate, TRANSCRIPT_RATE), seconds }
  if (mayKeep && seconds <= LONGEST_CLIP) body.wav24 = encodeWavBase64(samples, rate, PROFILE_RATE)
  const { text } = await api<Dictated>('/api/dictate', { method: 'POST', body, signal, long: true })
  return text
}
