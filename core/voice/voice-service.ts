/** The voice service on the media PC. It stands beside the runner, and knows the same pairing token. */
import type { App } from '../../common/app.ts'
import { safeJson } from '../../common/json.ts'
import { MEDIA_PC } from '../../common/recovery-rules.ts'
import { config } from '../config.ts'
import { answeringUrl, hasMediaPc, isText, noMediaPc, pairingToken } from '../media/runner.ts'
import { hideSecrets } from '../system/hide-secrets.ts'

/** Milliseconds. */
const SPEECH_TIME = 600_000
const MUX_TIME = 300_000

/** The text as a WAV file, in the voice of that recording. */
export const speakAs = (app: App, voice: Uint8Array, text: string, signal?: AbortSignal) =>
  voiceCall(app, '/tts', { text, ref_wav_b64: voice.toBase64() }, SPEECH_TIME, signal)

/** The video as an MP4 file, with the speech laid over it. */
export const layOver = (app: App, video: Uint8Array, speech: Uint8Array, signal?: AbortSignal) =>
  voiceCall(app, '/mux', { video_b64: video.toBase64(), audio_b64: speech.toBase64() }, MUX_TIME, signal)

/** Where the voice is made: beside the photos, unless the settings name an address. */
export async function voiceService(app: App): Promise<{ url: string; pc: string }> {
  const chosen = app.store.settings.voice?.url?.replace(/\/+$/, '')
  if (chosen) return { url: chosen, pc: MEDIA_PC }
  const runner = await answeringUrl(app)
  const pc = runner === config.localMediaRunner ? 'this PC' : MEDIA_PC
  return { url: runner.replace(/:\d+$/, `:${config.voicePort}`), pc }
}

async function voiceCall(app: App, path: string, body: object, timeoutMs: number, signal?: AbortSignal) {
  if (!hasMediaPc(app)) throw new Error(noMediaPc(app))
  const { url, pc } = await voiceService(app)
  const service = `The voice service on ${pc}`
  const limit = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])])
  const { status, mime, bytes } = await post(app, url + path, body, limit).catch((cause) => {
    throw new Error(`${service} is off or not on this network.`, { cause })
  })
  const isRefused = status < 200 || status > 299
  if (isRefused || isText(mime)) {
    const message = safeJson(bytes.toString())?.message
    const reason = typeof message === 'string' && hideSecrets(app, message)
    const otherwise = isRefused ? `answered ${status}` : 'sent a text in place of the file'
    throw new Error(reason || `${service} ${otherwise}.`)
  }
  if (!bytes.length) throw new Error(`${service} sent an empty file.`)
  return bytes
}

/** Not by `fetch`, which gives up after five minutes of silence. */
async function post(app: App, url: string, body: object, signal: AbortSignal) {
  const { request } = await import('undici')
  const reply = await request(url, {
    method: 'POST',
    headers: { authorization: `Bearer ${pairingToken(app)}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    headersTimeout: 0,
    bodyTimeout: 0,
    signal,
  })
  const mime = String(reply.headers['content-type'] ?? '')
  return { status: reply.statusCode, mime, bytes: Buffer.from(await reply.body.arrayBuffer()) }
}
