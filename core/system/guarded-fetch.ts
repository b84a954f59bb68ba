import { checkUrl, guardedLookup } from './addresses.ts'

const MAX_REQUESTS = 9
const REDIRECTS = [301, 302, 303, 307, 308]
const NULL_BODY = [101, 204, 205, 304]
const CREDENTIALS = ['authorization', 'cookie', 'proxy-authorization']

let dispatcher: import('undici').Dispatcher | undefined

/** `fetch` for public addresses only, redirects included. */
export async function guardedFetch(address: string | URL, options: RequestInit = {}): Promise<Response> {
  const undici = await import('undici')
  dispatcher ??= new undici.Agent({ connect: { lookup: guardedLookup } })

  let url = new URL(address)
  let method = (options.method ?? 'GET').toUpperCase()
  let body = method === 'GET' || method === 'HEAD' ? undefined : options.body
  const headers = new Headers({ 'accept-encoding': 'gzip, deflate, br' })
  for (const [name, value] of new Headers(options.headers)) headers.set(name, value)

  for (let request = 1; request <= MAX_REQUESTS; request++) {
    checkUrl(url)
    const init = { method, headers, body, signal: options.signal, redirect: 'manual', dispatcher }
    const reply = (await undici.fetch(url, init as any).catch(rethrowCause)) as unknown as Response
    const location = REDIRECTS.includes(reply.status) && reply.headers.get('location')
    if (!location || options.redirect === 'manual') return toResponse(reply, url, method)

    await reply.body?.cancel()
    const next = new URL(location, url)
    if (next.origin !== url.origin) for (const name of CREDENTIALS) headers.delete(name)
    if (reply.status === 303 || (reply.status < 303 && method === 'POST')) {
      method = 'GET'
      body = undefined
      headers.delete('content-type')
    }
    url = next
  }
  throw new Error('Too many redirects.')
}

/** "fetch failed" tells nobody anything; the reason stands behind it. */
function rethrowCause(error: Error): never {
  throw error.message === 'fetch failed' && error.cause ? error.cause : error
}

async function toResponse(reply: Response, url: URL, method: string): Promise<Response> {
  const headers = new Headers(reply.headers)
  // The body arrives decoded.
  if (headers.has('content-encoding'))
    for (const name of ['content-encoding', 'content-length']) headers.delete(name)
  const bodiless = method === 'HEAD' || NULL_BODY.includes(reply.status)
  if (bodiless) await reply.body?.cancel()
  const response = new Response(bodiless ? null : reply.body, {
    status: reply.status >= 200 && reply.status <= 599 ? reply.status : 502,
    // A reason in Chinese is more than a `Response` takes.
    statusText: reply.statusText.replace(/[^\t -~\x80-\xff]/g, ''),
    headers,
  })
  return Object.defineProperty(response, 'url', { value: url.href })
}
