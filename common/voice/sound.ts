/** Sound as mono samples from −1 to 1, and as WAV files of 16 bits. */
import { clamp } from '../numbers.ts'

/** Samples a second. */
export const TRANSCRIPT_RATE = 16_000
export const PROFILE_RATE = 24_000

export const WAV_HEADER = 44
export const SAMPLE_BYTES = 2
const FULL_SCALE = 32_767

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
    data.setInt16(index * SAMPLE_BYTES, clamp(sum / (to - from), -1, 1) * FULL_SCALE, true)
  }
  return bytes.toBase64()
}
