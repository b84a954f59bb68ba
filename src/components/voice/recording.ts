/** One utterance: from the microphone to its words. */
import type { Dictated, DictationAudio } from '../../../common/voice/dictation.ts'
import { encodeWavBase64, PROFILE_RATE, TRANSCRIPT_RATE } from '../../../common/voice/sound.ts'
import { speechLevel } from '../../../common/voice/speech-level.ts'
import { post } from '../../api/client.ts'
import { type Block, type Microphone, whenAborted } from './microphone.ts'

/** Milliseconds of sound: the pause that ends a recording, and the longest recording. */
const PAUSE = 3000
/** Milliseconds between two words of one sentence, and of loud sound that are more than a cough. */
const BREATH = 1000
const FEW_WORDS = 500
const LONGEST = 300_000
/** Quiet blocks that are kept on each side of the speech. */
const MARGIN = 2
/** Seconds. Of longer speech, two files would make a larger request than the core takes. */
const LONGEST_CLIP = 195

/** Blocks, some ten seconds: how loud speech is depends on what was heard lately. */
const LATELY = 120

export interface Speech {
  samples: Float32Array
  rate: number
  /** The recording was ended in mid-sentence, for its length. */
  isCut: boolean
}

/**
 * Records until the speaker pauses, the signal fires or the microphone goes off. Nothing when nobody spoke; yet what
 * somebody ended by hand is given whole, since they may have spoken too softly to be noticed.
 */
export function record(microphone: Microphone, until: AbortSignal): Promise<Speech | undefined> {
  const { listeners, rate, unrecorded, closed } = microphone
  const { promise, resolve } = Promise.withResolvers<Speech | undefined>()
  const blocks: Block[] = []
  let lastLoud = -1
  let elapsed = 0

  function hear(block: Block): void {
    blocks.push(block)
    elapsed += block.ms
    if (block.level > levelIn(blocks.slice(-LATELY))) lastLoud = blocks.length - 1
    const hasPaused = lastLoud >= 0 && (blocks.length - 1 - lastLoud) * block.ms > PAUSE
    if (hasPaused || elapsed > LONGEST) finish()
  }

  function finish(): void {
    if (!listeners.delete(hear)) return
    microphone.isRecorded = false
    const isByHand = until.aborted && blocks.some(({ level }) => level)
    const level = levelIn(blocks)
    const first = blocks.findIndex((block) => block.level > level)
    const kept = blocks.slice(Math.max(0, first - MARGIN), isByHand ? undefined : lastLoud + 1 + MARGIN)
    const isSpeech = lastLoud >= 0 || isByHand
    resolve(isSpeech ? { samples: joined(kept), rate, isCut: elapsed > LONGEST } : undefined)
  }

  listeners.add(hear)
  microphone.isRecorded = true
  while (unrecorded.length && listeners.has(hear)) hear(unrecorded.shift()!)
  whenAborted(AbortSignal.any([until, closed]), finish)
  return promise
}

/** What was said in this sound, from the first word on; nothing when that was a cough. */
export function speechIn(blocks: Block[]): Block[] {
  const level = levelIn(blocks)
  const loud = blocks.filter((block) => block.level > level)
  const length = loud.reduce((sum, { ms }) => sum + ms, 0)
  return length < FEW_WORDS ? [] : blocks.slice(Math.max(0, blocks.indexOf(loud[0]) - MARGIN))
}

/** The speech that still goes on at the end of this sound, from its first word; nothing once it has ended. */
export function unfinishedSpeech(blocks: Block[]): Block[] {
  const level = levelIn(blocks.slice(-LATELY))
  let first = blocks.length
  let quiet = 0
  for (let at = first - 1; at >= 0 && quiet <= (first < blocks.length ? PAUSE : BREATH); at--) {
    const isLoud = blocks[at].level > level
    quiet = isLoud ? 0 : quiet + blocks[at].ms
    if (isLoud) first = at
  }
  return first < blocks.length ? blocks.slice(Math.max(0, first - MARGIN)) : []
}

const levelIn = (blocks: Block[]) => speechLevel(blocks.map(({ level }) => level))

function joined(blocks: Block[]): Float32Array {
  const size = blocks[0].samples.length
  const samples = new Float32Array(blocks.length * size)
  for (const [index, block] of blocks.entries()) samples.set(block.samples, index * size)
  return samples
}

/** Fails with what is missing for words to be written down. */
export const prepareDictation = () => post('/api/dictate/prepare')

/** The words of what was said. With `mayKeep`, the sound also goes into the voice profile. */
export async function transcribe({ samples, rate }: Speech, mayKeep: boolean, signal?: AbortSignal) {
  const seconds = samples.length / rate
  const body: DictationAudio = { wav16: encodeWavBase64(samples, rate, TRANSCRIPT_RATE), seconds }
  if (mayKeep && seconds <= LONGEST_CLIP) body.wav24 = encodeWavBase64(samples, rate, PROFILE_RATE)
  const { text } = await post<Dictated>('/api/dictate', body, { signal })
  return text
}
