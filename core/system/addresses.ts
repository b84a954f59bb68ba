import dns from 'node:dns/promises'
import { once } from 'node:events'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { type AddressInfo, BlockList, connect, isIP, type LookupFunction } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import { errorText } from '../../common/text.ts'

/**
 * Members of an organisation work from elsewhere, but their tools run on this PC. What they ask for may
 * reach the public internet only: never this PC, its local network or a cloud's metadata address.
 */
const PRIVATE_NETWORKS = {
  ipv4: [
    '0.0.0.0/8',
    '10.0.0.0/8',
    '100.64.0.0/10',
    '127.0.0.0/8',
    '169.254.0.0/16',
    '172.16.0.0/12',
    '192.0.0.0/24',
    '192.0.2.0/24',
    '192.168.0.0/16',
    '198.18.0.0/15',
    '224.0.0.0/3',
  ],
  ipv6: ['::/127', '64:ff9b::/32', 'fc00::/7', 'fe80::/10', 'ff00::/8'],
} as const

const privateNetworks = new BlockList()
for (const family of ['ipv4', 'ipv6'] as const)
  for (const network of PRIVATE_NETWORKS[family]) {
    const [address, prefix] = network.split('/')
    privateNetworks.addSubnet(address, Number(prefix), family)
  }

const MAX_REQUESTS = 9
const REDIRECTS = [301, 302, 303, 307, 308]
const NULL_BODY = [101, 204, 205, 304]
const CREDENTIALS = ['authorization', 'cookie', 'proxy-authorization']

const blocked = (host: string) =>
  Object.assign(
    new Error(
      `Blocked: ${host} is a private or local address. Only public websites can be reached from here.`,
    ),
    { code: 'EBLOCKED' },
  )

/** Whatever is no address counts as private. */
export function isPrivateAddress(ip: string): boolean {
  const address = ip.replace(/^\[(.*)\]$/, '$1').toLowerCase()
  const family = isIP(address)
  if (!family) return true
  // Name look-ups write a mapped IPv4 address with dots; nothing honest writes it in hexadecimal.
  if (address.startsWith('::ffff:') && !address.includes('.')) return true
  return privateNetworks.check(address, family === 4 ? 'ipv4' : 'ipv6')
}

const hostOf = (url: URL) => url.hostname.replace(/^\[(.*)\]$/, '$1')

function checkUrl(url: URL): void {
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error('Only http and https addresses can be reached from here.')
  const host = hostOf(url)
  if (isIP(host) && isPrivateAddress(host)) throw blocked(host)
}

async function publicAddresses(host: string) {
  const addresses = await dns.lookup(host, { all: true })
  if (!addresses.length || addresses.some(({ address }) => isPrivateAddress(address))) throw blocked(host)
  return addresses
}

/** Fails unless the address and everything that its name stands for are public. */
export async function assertPublicUrl(address: string): Promise<void> {
  const url = URL.parse(address)
  if (!url) throw new Error(`Not a valid address: ${address}`)
  checkUrl(url)
  if (!isIP(hostOf(url))) await publicAddresses(hostOf(url))
}

/**
 * A connection's own name look-up. Testing the very answer that is connected to leaves no gap for a name
 * that changes its answer. It is not asked about literal addresses: `checkUrl` decides those.
 */
export const guardedLookup: LookupFunction = (host, options, callback) => {
  publicAddresses(host).then(
    (addresses) => {
      if (options.all) callback(null, addresses)
      else callback(null, addresses[0].address, addresses[0].family)
    },
    (error) => callback(error, ''),
  )
}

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

let proxy: Promise<string> | undefined

/**
 * The address of a proxy on this PC that reaches public addresses only, for browsers: a page that was
 * checked at its first address could still get elsewhere by a redirect, a frame or a script.
 */
export function guardProxy(): Promise<string> {
  proxy ??= startProxy()
  return proxy
}

async function startProxy(): Promise<string> {
  // An agent of its own: others keep connections that nobody has checked.
  const agent = new http.Agent({ keepAlive: true })
  const server = http.createServer((req, res) => forward(req, res, agent))
  server.on('connect', tunnel)
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  server.unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

function forward(req: IncomingMessage, res: ServerResponse, agent: http.Agent): void {
  const refuse = (error: unknown) => {
    if (res.headersSent) return res.destroy()
    res.writeHead(statusFor(error), { 'Content-Type': 'text/plain; charset=utf-8' }).end(errorText(error))
  }
  try {
    const url = new URL(req.url ?? '')
    checkUrl(url)
    const { 'proxy-connection': _, 'proxy-authorization': __, ...headers } = req.headers
    const request = http.request(url, { method: req.method, headers, agent, lookup: guardedLookup })
    request.on('response', (reply) => {
      res.writeHead(reply.statusCode ?? 502, reply.statusMessage, reply.rawHeaders)
      pipeline(reply, res, () => {})
    })
    request.on('error', refuse)
    res.on('close', () => request.destroy())
    req.pipe(request)
  } catch (error) {
    refuse(error)
  }
}

/** Encrypted connections: only their target can be checked. */
function tunnel(req: IncomingMessage, client: Duplex, head: Buffer): void {
  const refuse = (error: unknown) => {
    client.end(`HTTP/1.1 ${statusFor(error)} Refused\r\nContent-Length: 0\r\n\r\n`)
  }
  client.on('error', () => {})
  try {
    const url = new URL(`http://${req.url}`)
    checkUrl(url)
    const target = connect({ host: hostOf(url), port: Number(url.port) || 80, lookup: guardedLookup })
    target.once('error', refuse)
    client.once('close', () => target.destroy())
    target.once('connect', () => {
      target.off('error', refuse)
      client.write('HTTP/1.1 200 Connection established\r\n\r\n')
      target.write(head)
      pipeline(client, target, client, () => {})
    })
  } catch (error) {
    refuse(error)
  }
}

const statusFor = (error: unknown) => ((error as NodeJS.ErrnoException).code === 'EBLOCKED' ? 403 : 502)
