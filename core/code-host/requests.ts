/** One request to the code host or the cloud, with the person's token. */
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { config } from '../config.ts'
import { readBody } from '../web/body.ts'
import { cloudflareAuth } from './cloudflare-token.ts'
import { githubAuth } from './github-token.ts'

const TIMEOUT = 60_000

export interface ServiceRequest {
  /** In upper case. */
  method: string
  path: string
  /** Sent as JSON, except with a method that only reads. */
  body?: unknown
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** Every status is an answer. */
export interface ServiceAnswer {
  status: number
  text: string
}

export const isReading = (method: string) => method === 'GET' || method === 'HEAD'

/** The address that is really called: no "..", no fragment. The slash keeps a path from naming another host. */
export const addressOf = (base: string, path: string) =>
  new URL(base + (path.startsWith('/') ? path : `/${path}`))

/** "fetch failed" tells nobody anything; the reason stands behind it. */
export function notReached(service: string, error: unknown): Error {
  const { name, cause } = error as Error
  if (name === 'AbortError') return error as Error
  return new Error(
    name === 'TimeoutError'
      ? `${service} did not answer in time. Try again later.`
      : `${service} could not be reached (${errorText(cause ?? error)}).`,
  )
}

export async function callGitHub(app: App, request: ServiceRequest): Promise<ServiceAnswer> {
  const { token } = await githubAuth(app)
  return send('GitHub', config.githubApi, request, {
    Authorization: `Bearer ${token}`,
    Accept: 'application/vnd.github+json',
    'X-GitHub-Api-Version': '2022-11-28',
    'User-Agent': 'Brennic-AI',
  })
}

export async function callCloudflare(app: App, request: ServiceRequest): Promise<ServiceAnswer> {
  const { token } = await cloudflareAuth(app)
  return send('Cloudflare', config.cloudflareApi, request, {
    Authorization: `Bearer ${token}`,
    'Content-Type': 'application/json',
  })
}

async function send(service: string, base: string, request: ServiceRequest, usual: Record<string, string>) {
  const { method, path, body, headers, signal } = request
  const late = AbortSignal.timeout(TIMEOUT)
  const response = await fetch(addressOf(base, path), {
    method,
    headers: { ...usual, ...headers },
    body: body == null || isReading(method) ? undefined : JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, late]) : late,
  }).catch((error) => Promise.reject(notReached(service, error)))
  // A path may lead to an archive of any size.
  const received = await readBody(response.body, response.headers.get('content-type') ?? '')
  return { status: response.status, text: await received.text() }
}
