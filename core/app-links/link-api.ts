/** Requests to a linked app, with the token that it gave this PC. */
import type { App } from '../../common/app.ts'
import type { AppLink } from '../../common/app-links.ts'
import { errorText, StatusError } from '../../common/errors.ts'
import { isRecord, recordOf } from '../../common/records.ts'
import { textOf } from '../../common/text.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import type { AppLinks } from './app-links.ts'

const USER_AGENT = 'BrennicAI-AppLink/1.0'
const REFUSAL_SHOWN = 200

/** Milliseconds. */
const USUAL_TIME = 30_000
const DOWNLOAD_TIME = 120_000
const UPLOAD_TIME = 300_000

/** What both kinds of job have. The app may send more. */
export interface Job {
  id: string | number
  status?: string
  /** The PC that has claimed it. */
  deviceId?: string | number | null
}

type Queue = 'jobs' | 'media-jobs'

export interface Content {
  type: string
  bytes: string | ArrayBuffer
}

interface Sending {
  method?: 'GET' | 'POST'
  content?: Content
  token?: string
  timeoutMs?: number
  signal?: AbortSignal
}

export const tokenSlot = (linkId: string) => `applink:${linkId}`

export const isSameApp = (one: AppLink, other: AppLink) => one.base === other.base && one.app === other.app

/** The link as it is now, also when the app was paired anew meanwhile. */
export const currentLink = (links: AppLinks, link: AppLink): AppLink | undefined =>
  links.list().find((other) => isSameApp(other, link))

export const asJson = (body: object): Content => ({ type: 'application/json', bytes: JSON.stringify(body) })

/** Empty for a reply that holds no record. */
export async function recordIn(reply: Response): Promise<Record<string, unknown>> {
  return recordOf(await reply.json().catch(() => null))
}

/** A word of the app's as part of a file's name, where it cannot lead to another folder. */
export const safeInName = (word: unknown): string => String(word).replace(/[^\w-]/g, '_')

/** For the settings, a chat or the app: a failure may quote the token. */
export const failureText = (app: App, error: unknown): string => hideSecrets(app, errorText(error))

export function send(url: string, { method, content, token, timeoutMs = USUAL_TIME, signal }: Sending) {
  return fetch(url, {
    method,
    headers: {
      'user-agent': USER_AGENT,
      ...(token && { authorization: `Bearer ${token}` }),
      ...(content && { 'content-type': content.type }),
    },
    body: content?.bytes,
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  }).catch((error) => {
    throw new Error(`No answer from ${URL.parse(url)?.host ?? url} (${errorText(error)}).`)
  })
}

async function sendLinked(links: AppLinks, link: AppLink, path: string, sending: Sending) {
  const token = links.app.store.getSecret(tokenSlot((currentLink(links, link) ?? link).id))
  if (!token) throw new Error(`${link.app} has no device token on this PC; link it again.`)
  return send(link.base + path, { ...sending, token, signal: links.signal })
}

async function call(links: AppLinks, link: AppLink, path: string, sending: Sending = {}) {
  const reply = await sendLinked(links, link, path, sending)
  const content = await recordIn(reply)
  if (reply.ok) return content
  throw new StatusError(reply.status, textOf(content.message) || `${link.app} returned ${reply.status}.`)
}

const pathOf = (queue: Queue, { id }: Job) => `/link/${queue}/${encodeURIComponent(id)}`

const isJob = (value: unknown) => isRecord(value) && ['string', 'number'].includes(typeof value.id)

export async function listJobs<Kind extends Job>(links: AppLinks, link: AppLink, queue: Queue) {
  const { jobs } = await call(links, link, `/link/${queue}`)
  return (Array.isArray(jobs) ? jobs.filter(isJob) : []) as Kind[]
}

/** Gives the job as it is now; nothing when the app says no, because another PC was faster. */
export async function claimJob<Kind extends Job>(links: AppLinks, link: AppLink, queue: Queue, job: Kind) {
  try {
    const claimed = await call(links, link, `${pathOf(queue, job)}/claim`, { method: 'POST' })
    return isJob(claimed.job) ? (claimed.job as Kind) : job
  } catch (error) {
    if (!(error instanceof StatusError) || error.status >= 500) throw error
  }
}

export interface Report {
  status: 'claimed' | 'ready' | 'posting' | 'done' | 'failed' | 'cancelled'
  note: string
  url?: string
}

/** Never fails, and is not tried again. Gives whether the app has taken it. */
export const reportJob = (links: AppLinks, link: AppLink, queue: Queue, job: Job, report: Report) =>
  call(links, link, `${pathOf(queue, job)}/status`, { method: 'POST', content: asJson(report) }).then(
    () => true,
    () => false,
  )

export async function download(links: AppLinks, link: AppLink, path: string): Promise<Response> {
  // Behind the app's address, "@other.host/x" would take the token to another host.
  if (!path.startsWith('/')) throw new Error(`${link.app} named a file that does not lie at its own address.`)
  const reply = await sendLinked(links, link, path, { timeoutMs: DOWNLOAD_TIME })
  if (!reply.ok) throw new Error(`${link.app} returned ${reply.status} for the file.`)
  return reply
}

export async function uploadResult(links: AppLinks, link: AppLink, job: Job, content: Content) {
  const path = `${pathOf('media-jobs', job)}/result`
  const reply = await sendLinked(links, link, path, { method: 'POST', content, timeoutMs: UPLOAD_TIME })
  const text = await reply.text().catch(() => '')
  if (!reply.ok) throw new Error(`Upload failed (${reply.status}): ${text.slice(0, REFUSAL_SHOWN)}`)
}
