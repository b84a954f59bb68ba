/**
 * The media runner: the service on a PC with a GPU that makes photos and videos. This file finds it and speaks to
 * it. An organisation has none of its own, and uses the host's address and token.
 */
import { randomBytes } from 'node:crypto'
import type { App } from '../../common/app.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import { NO_MEDIA_PC } from '../../common/media/failure.ts'
import {
  DEFAULT_LIMITS,
  type Engine,
  type MediaKind,
  type MediaLimits,
  STYLES,
} from '../../common/media/formats.ts'
import type { MediaPcStatus, RunnerReport } from '../../common/media/jobs.ts'
import { isRecord } from '../../common/records.ts'
import { MEDIA_PC } from '../../common/recovery-rules.ts'
import { config } from '../config.ts'
import { sha256hex } from '../system/hash.ts'
import { hideSecrets } from '../system/hide-secrets.ts'

const TOKEN_SLOT = 'mediaApiToken'
const TOKEN_BYTES = 32
const NOT_PAIRED = [401, 403, 503]

/** Milliseconds. */
const HEALTH_TIME = 3000
const REPORT_TIME = 5000
const USUAL_TIME = 15_000

const storeOf = (app: App) => (app.host ?? app).store

/** The token is made at its first use, in one step. It goes to the media PC and nowhere else. */
export const pairingToken = (app: App): string =>
  storeOf(app).ownSecret(TOKEN_SLOT, () => randomBytes(TOKEN_BYTES).toString('base64url'))

/** Whoever has paired a media PC, or been answered by one, has a token. */
export const hasMediaPc = (app: App): boolean => !!storeOf(app).getSecret(TOKEN_SLOT)

/** Why no media PC answers, in a sentence for the person. */
export function noMediaPc(app: App): string {
  if (hasMediaPc(app))
    return `The media PC (${chosenAddress(app) || MEDIA_PC}) is off or not on this network.`
  // A member of an organisation has no README.
  return app.host ? NO_MEDIA_PC : `${NO_MEDIA_PC} The README says how.`
}

/** What the person gives the media PC to pair it with this program. From then on no older token counts. */
export function tokenHash(app: App): string {
  const token = pairingToken(app)
  storeOf(app).setSecret(TOKEN_SLOT, token)
  return sha256hex(token)
}

const chosenAddress = (app: App) => storeOf(app).settings.media?.url?.trim()

/** Where the runner is looked for, in this order. */
function baseUrls(app: App): string[] {
  const first = chosenAddress(app) || config.mediaRunner
  const url = !first || /^https?:/i.test(first) ? first : `http://${first}`
  return [...new Set([url.replace(/\/+$/, ''), config.localMediaRunner])].filter(Boolean)
}

interface CallOptions {
  /** Sent as JSON, by POST. */
  body?: unknown
  timeoutMs?: number
  signal?: AbortSignal
}

/** A file as the media PC sends it; `mime` may be empty. */
export interface MadeBytes {
  bytes: Uint8Array
  mime: string
}

/** One request with the pairing token. A refusal is a `StatusError`; a PC that does not answer is not. */
export async function call<Reply>(
  app: App,
  url: string,
  path: string,
  options?: CallOptions,
): Promise<Reply> {
  return jsonOf(await send(app, url + path, options))
}

/** Like `call`, for a reply that is a file. */
export async function callForFile(
  app: App,
  url: string,
  path: string,
  options?: CallOptions,
): Promise<MadeBytes> {
  const reply = await send(app, url + path, options)
  const mime = reply.headers.get('content-type') ?? ''
  if (isText(mime)) throw await refusalOf(app, reply, 'The media PC sent a text in place of the file.')
  return { bytes: await reply.bytes(), mime }
}

/** Some services report a failure with the status of a success. */
export const isText = (mime: string) => /^text\/|json/.test(mime)

async function send(app: App, url: string, { body, timeoutMs = USUAL_TIME, signal }: CallOptions = {}) {
  const reply = await fetch(url, {
    headers: {
      authorization: `Bearer ${pairingToken(app)}`,
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { method: 'POST', body: JSON.stringify(body) }),
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  }).catch((cause) => {
    throw new Error(`The media PC did not answer (${errorText(cause)}).`, { cause })
  })
  if (reply.ok) return reply
  throw await refusalOf(app, reply, `Media PC answered ${reply.status}`)
}

async function refusalOf(app: App, reply: Response, otherwise: string): Promise<StatusError> {
  const { message } = await jsonOf(reply)
  const reason = typeof message === 'string' && hideSecrets(app, message)
  return new StatusError(reply.status, reason || otherwise)
}

const jsonOf = async (reply: Response) => (await reply.json().catch(() => null)) ?? Object.create(null)

export const statusOf = (error: unknown) => (error instanceof StatusError ? error.status : undefined)

/** Which media PC answers, and what it offers. Never fails: `note` says what is wrong. */
export async function mediaStatus(app: App): Promise<MediaPcStatus> {
  for (const url of baseUrls(app)) {
    const pc = await nameAt(url)
    if (pc) return { reachable: true, url, pc, ...(await offerOf(app, url, pc)) }
  }
  return { reachable: false, engines: null, note: noMediaPc(app) }
}

/** The address at which a media PC answers now, else the first where it is looked for. */
export async function answeringUrl(app: App): Promise<string> {
  const urls = baseUrls(app)
  for (const url of urls) if (await nameAt(url)) return url
  return urls[0]
}

async function nameAt(url: string): Promise<string | undefined> {
  try {
    const reply = await fetch(`${url}/health`, { signal: AbortSignal.timeout(HEALTH_TIME) })
    const health = await reply.json()
    return isRecord(health) && health.pc ? String(health.pc) : MEDIA_PC
  } catch {}
}

type Offer = Omit<MediaPcStatus, 'reachable'>

async function offerOf(app: App, url: string, pc: string): Promise<Offer> {
  try {
    const offer = await call<Offer>(app, url, '/engines', { timeoutMs: REPORT_TIME })
    const { comfy, engines, limits, styles } = offer
    return {
      comfy: !!comfy,
      engines: engines ?? null,
      limits: limits ?? DEFAULT_LIMITS,
      styles: styles ?? Object.keys(STYLES),
    }
  } catch (error) {
    const isUnpaired = NOT_PAIRED.includes(statusOf(error) ?? 0)
    const hash = sha256hex(pairingToken(app))
    // Only the owner of this PC can do something with the hash.
    const how = app.host ? '' : ` Give the runner this tokenHash: ${hash}`
    const note = `This Brennic AI isn't paired with the media runner on ${pc} yet.${how}`
    return { engines: null, note: isUnpaired ? note : errorText(error) }
  }
}

/** A media PC that takes orders now. */
export interface MediaPc {
  url: string
  pc: string
  limits: MediaLimits
}

/** Why nothing can be ordered, in a sentence for the person. */
export class MediaPcError extends Error {
  rule: 'media-off' | 'unavailable'

  constructor(rule: MediaPcError['rule'], sentence: string) {
    super(sentence)
    this.rule = rule
  }
}

/** The media PC, once it is seen to be able to make this; `lacks` words it for a PC without that model. */
export async function readyMediaPc(
  app: App,
  { engine, kind }: { engine: Engine; kind: MediaKind },
  lacks: (pc: string) => string,
): Promise<MediaPc> {
  const { url = '', pc = MEDIA_PC, engines, comfy, limits = DEFAULT_LIMITS, note } = await mediaStatus(app)
  if (!engines) throw new MediaPcError('media-off', note ?? 'The media PC did not say which models it has.')
  if (!engines[engine]?.[kind]) throw new MediaPcError('unavailable', lacks(pc))
  if (!comfy) throw new MediaPcError('unavailable', `ComfyUI isn't running on ${pc}.`)
  return { url, pc, limits }
}

/** All that the media PC makes or has waiting, from every program; null where it does not say. */
export async function mediaQueue(app: App): Promise<RunnerReport | null> {
  // Before a media PC is paired there is no token to show.
  if (!hasMediaPc(app)) return null
  for (const url of baseUrls(app)) {
    try {
      return await call<RunnerReport>(app, url, '/queue', { timeoutMs: REPORT_TIME })
    } catch (error) {
      if (statusOf(error)) break
    }
  }
  return null
}
