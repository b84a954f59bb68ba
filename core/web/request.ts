import type { Dispatcher } from 'undici'
import type { App } from '../../common/app.ts'
import { errorText } from '../../common/errors.ts'
import { guardedFetch } from '../system/guarded-fetch.ts'
import { outsideAgent } from '../system/network-settings.ts'
import { isOwnAddress } from '../system/own-address.ts'
import { readBody, type WebBody } from './body.ts'

export interface WebReply {
  status: number
  statusText: string
  /** Where the redirects ended. */
  url: string
  headers: Headers
  body: WebBody
}

/** Fails, in words for the model, when the address is the program's own. */
export function refuseOwnAddress(app: App, url: string): void {
  if (!isOwnAddress(app, url)) return
  throw new Error('This address belongs to Brennic AI itself. What you may know of it, your tools tell you.')
}

/** Asks a server, and reads its whole answer. Only this PC's own person may reach its local network. */
export async function request(
  app: App,
  url: string,
  { timeoutMs, ...init }: RequestInit & { timeoutMs: number },
): Promise<WebReply> {
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    const reply = await (app.tenant
      ? guardedFetch(url, { ...init, signal })
      : plainFetch(app, url, { ...init, signal }))
    const { status, statusText, headers } = reply
    const body = await readBody(reply.body, headers.get('content-type') ?? '')
    return { status, statusText, url: reply.url, headers, body }
  } catch (error) {
    throw new Error(explain(error, url, timeoutMs), { cause: error })
  }
}

let agent: Promise<Dispatcher> | undefined

async function plainFetch(app: App, url: string, init: RequestInit): Promise<Response> {
  const { fetch } = await import('undici')
  agent ??= outsideAgent()
  // A redirect may lead to the program too.
  const dispatcher = (await agent).compose((dispatch) => (options, handler) => {
    // Resolved against the origin, a path such as "//a" would lead to another host.
    refuseOwnAddress(app, `${options.origin}${options.path}`)
    return dispatch(options, handler)
  })
  return (await fetch(url, { ...init, dispatcher } as any)) as unknown as Response
}

/** What to do about a failure, by its own words. */
const ADVICE: [failure: RegExp, advice: string][] = [
  [
    /EAI_AGAIN|ENETUNREACH|INTERNET_DISCONNECTED/,
    'Brennic AI seems to have no internet connection: tell the user so.',
  ],
  [
    /ENOTFOUND|NAME_NOT_RESOLVED/,
    'No server is known by this name: check the address, or find the right one with web_search.',
  ],
  [
    /ECONNREFUSED|CONNECTION_REFUSED/,
    'Nothing listens at this address: check the port, and whether the server is running.',
  ],
  [/WRONG_VERSION_NUMBER/, 'This server speaks no https: begin the address with http://.'],
  [/Proxy response/, 'The proxy of this network lets nobody reach this site: use another source.'],
  [/ECONNRESET|UND_ERR_SOCKET/, 'The server broke off: try once more, or use another source.'],
  [
    /certificate|SSL_|ERR_TLS|ERR_CERT/,
    'Its certificate cannot be trusted: look for the same content elsewhere.',
  ],
  [/Invalid URL/, 'Give the whole address, such as https://example.com/page.'],
  [/too.many.redirects|redirect count/i, 'It only leads in circles: use another source.'],
]

/** Often such a page leads back to itself once it has set a cookie, which only a browser sends back. */
export const leadsInCircles = (error: unknown) => /redirects|redirect count/i.test(errorText(error))

function explain(error: unknown, url: string, timeoutMs: number): string {
  if ((error as Error).name === 'TimeoutError') {
    return `${url} did not answer in time (${timeoutMs / 1000} s). Use another source, or come back to it later.`
  }
  return withAdvice(error)
}

export function withAdvice(error: unknown): string {
  // "fetch failed" tells nobody anything, nor does "Request was cancelled"; the reason stands behind them.
  const first = (error as Error).cause as Error | undefined
  const cause = first?.cause ?? first ?? error
  // What OpenSSL says begins with numbers and ends with its own source file.
  const text = (cause as { reason?: string }).reason ?? errorText(cause)
  const advice = ADVICE.find(([failure]) => failure.test(`${(cause as { code?: string }).code} ${text}`))?.[1]
  return advice ? `${text}. ${advice}` : text
}
