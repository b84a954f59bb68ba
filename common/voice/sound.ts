/** Sound as mono samples from −1 to 1, and as WAV files of 16 bits. */

/** Samples a second. */
export const TRANSCRIPT_RATE = 16_000
export const PROFILE_RATE = 24_000

export const WAV_HEADER = 44
export const SAMPLE_BYTES = 2
const FULL_SCALE = 32_767
/** More bytes than this do not fit into the arguments of one call. */
const SLICE = 32_768

/** Louder than this is speech. */
export const SPEECH_LEVEL = 0.02
/** Seconds. */
const WINDOW = 0.02

/** The root mean square. */
export const loudness = (samples: Float32Array): number =>
  Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length)

export function wavHeader(rate: number, dataBytes: number): Uint8Array {
  const header = new TextEncoder().encode('RIFF....WAVEfmt ....................data....')
  const view = new DataView(header.buffer)
  view.setUint32(4, WAV_HEADER - 8 + dataBytes, true)
  view.setUint32(16, 16, true) // the length of the format block
  view.setUint16(20, 1, true) // PCM
  view.setUint16(22, 1, true) // one channel
  view.setUint32(24, rate, true)
  view.setUint32(28, rate * SAMPLE_BYTES, true)
  view.setUint16(32, SAMPLE_BYTES, true)
  view.setUint16(34, 8 * SAMPLE_BYTES, true)
  view.setUint32(40, dataBytes, true)
  return header
}

/** A lower rate takes the mean of neighbouring samples, a higher one repeats them. */
export function encodeWavBase64(samples: Float32Array, sourceRate: number, targetRate: number): string {
  const ratio = sourceRate / targetRate
  const count = Math.floor(samples.length / ratio)
  const bytes = new Uint8Array(WAV_HEADER + count * SAMPLE_BYTES)
  bytes.set(wavHeader(targetRate, count * SAMPLE_BYTES))
  const data = new DataView(bytes.buffer, WAV_HEADER)
  for (let index = 0; index < count; index++) {
    const from = Math.floor(index * ratio)
    const to = Math.max(from + 1, Math.floor((index + 1) * ratio))
    let sum = 0
    for (let at = from; at < to; at++) sum += samples[at] ?? 0
    data.setInt16(index * SAMPLE_BYTES, Math.max(-1, Math.min(1, sum / (to - from))) * FULL_SCALE, true)
  }
  let text = ''
  for (let at = 0; at < bytes.length; at += SLICE)
    text += Reflect.apply(String.fromCharCode, null, bytes.subarray(at, at + SLICE))
  return btoa(text)
}

/** Positions in the samples; `end` is the first one behind it. */
export interface Segment {
  start: number
  end: number
}

/** The stretches of speech in a long recording, for callers of `/api/dictate/segment`. */
export function segmentAudio(
  samples: Float32Array,
  sampleRate = TRANSCRIPT_RATE,
  { silenceMs = 500, maxMs = 4000, threshold = SPEECH_LEVEL } = {},
): Segment[] {
  const window = Math.max(1, Math.floor(sampleRate * WINDOW))
  const timeOf = (count: number) => (count * 1000) / sampleRate
  const segments: Segment[] = []
  let open: Segment | undefined
  for (let start = 0; start < samples.length; start += window) {
    const end = Math.min(start + window, samples.length)
    if (loudness(samples.subarray(start, end)) > threshold) {
      if (open) open.end = end
      else segments.push((open = { start, end }))
    }
    if (open && (timeOf(end - open.end) >= silenceMs || timeOf(open.end - open.start) > maxMs))
      open = undefined
  }
  return segments.length || !samples.length ? segments : [{ start: 0, end: samples.length }]
}
