import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { assertPublicUrl, isPrivateAddress } from '../../../core/system/addresses.ts'
import { guardProxy } from '../../../core/system/guard-proxy.ts'
import { guardedFetch } from '../../../core/system/guarded-fetch.ts'
import { fakeInternet } from '../../fakes/internet.ts'

const PUBLIC = '203.0.113.7'
const SCHEME = 'Only http and https addresses can be reached from here.'
const blocked = (host: string) =>
  `Blocked: ${host} is a private or local address. Only public websites can be reached from here.`

it.each([
  [
    '8.8.8.8 198.51.100.7 203.0.113.7 100.63.255.255 100.128.0.0 172.15.0.1 172.32.0.1 223.255.255.255',
    false,
  ],
  ['2606:4700::1111 ::ffff:198.51.100.7', false],
  ['0.0.0.1 10.1.2.3 127.0.0.1 100.64.0.1 169.254.169.254 172.16.0.1 172.31.255.255 192.168.1.1', true],
  ['192.0.0.7 192.0.2.7 198.18.0.1 198.19.255.255 224.0.0.1 255.255.255.255', true],
  [':: ::1 [::1] 0:0:0:0:0:0:0:1 ::ffff:127.0.0.1 ::ffff:7f00:1 ::ffff:c633:6407 64:ff9b::808:808', true],
  ['fc00::1 FD12::1 fe80::1 fe80::1%eth0 febf::1 ff02::1 localhost 010.0.0.1 1.2.3', true],
])('tells private addresses: %s', (addresses, expected) => {
  for (const address of addresses.split(' '))
    expect([address, isPrivateAddress(address)]).toEqual([address, expected])
})

let port: number
const seen: {
  method?: string
  path?: string
  host?: string
  headers: IncomingMessage['headers']
  body: string
}[] = []

const PAGES: Record<string, (res: ServerResponse, query: URLSearchParams) => void> = {
  '/to': (res, query) =>
    res.writeHead(Number(query.get('status') ?? 302), { Location: query.get('url')! }).end('moved'),
  '/loop': (res) => res.writeHead(302, { Location: '/loop' }).end(),
  '/gzip': (res) => res.writeHead(200, { 'Content-Encoding': 'gzip', 'X-More': 'a' }).end(gzipSync('hello')),
  '/odd': (res) => res.writeHead(999, 'Très odd').end('odd'),
  '/none': (res) => res.writeHead(204).end(),
  '/slow': (res) => res.write('first'),
}

const server = createServer(async (req, res) => {
  const url = new URL(req.url!, 'http://x')
  seen.push({
    method: req.method,
    path: url.pathname,
    host: req.headers.host,
    headers: req.headers,
    body: await text(req),
  })
  const page = PAGES[url.pathname]
  if (page) page(res, url.searchParams)
  else res.end('ok')
})

beforeAll(async () => {
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  port = (server.address() as AddressInfo).port
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})
beforeEach(() => {
  vi.restoreAllMocks()
  seen.length = 0
  fakeInternet({
    'public.test': [[PUBLIC]],
    'other.test': [[PUBLIC, '2606:4700::1111']],
    'mixed.test': [[PUBLIC, '192.168.0.5']],
    'empty.test': [[]],
    'changing.test': [[PUBLIC], ['127.0.0.1']],
  })
})

const at = (host: string, path = '/') => `http://${host}:${port}${path}`
const redirect = (url: string, status = 302) => `/to?status=${status}&url=${encodeURIComponent(url)}`

describe('an address that is not public', () => {
  it.each([
    ['by its scheme', 'ftp://public.test/', SCHEME],
    ['as written', 'http://127.0.0.1/', blocked('127.0.0.1')],
    ['in another notation', 'http://2130706433/', blocked('127.0.0.1')],
    ['as IPv6', 'http://[::1]/', blocked('::1')],
    ['by its name', 'http://localhost/', blocked('localhost')],
    ['by one of its addresses', 'http://mixed.test/', blocked('mixed.test')],
    ['without any', 'http://empty.test/', blocked('empty.test')],
  ])('is refused %s', async (_, url, message) => {
    await expect(assertPublicUrl(url)).rejects.toThrow(message)
    await expect(guardedFetch(url)).rejects.toThrow(message)
  })

  it('is refused behind a redirect, and when a name changes its answer', async () => {
    for (const [target, host] of [
      [at('127.0.0.1'), '127.0.0.1'],
      [at('mixed.test'), 'mixed.test'],
    ])
      await expect(guardedFetch(at('public.test', redirect(target)))).rejects.toMatchObject({
        message: blocked(host),
        code: 'EBLOCKED',
      })
    await assertPublicUrl(at('changing.test'))
    await expect(guardedFetch(at('changing.test'))).rejects.toThrow(blocked('changing.test'))
    expect(seen.map(({ path }) => path)).toEqual(['/to', '/to'])
  })

  it('is told from one that is no address or has no name', async () => {
    await expect(assertPublicUrl('nowhere')).rejects.toThrow('Not a valid address: nowhere')
    await expect(guardedFetch('http://nothing.invalid/')).rejects.toMatchObject({
      code: expect.stringMatching(/^E/),
    })
  })
})

describe('a request to a public address', () => {
  it('arrives decoded, like from the ordinary client', async () => {
    const reply = await guardedFetch(at('public.test', redirect('/gzip')))
    expect(reply).toBeInstanceOf(Response)
    expect(reply).toMatchObject({ status: 200, ok: true, url: at('public.test', '/gzip') })
    expect(Object.fromEntries(reply.headers)).not.toHaveProperty('content-encoding')
    expect(reply.headers.get('x-more')).toBe('a')
    expect(await reply.text()).toBe('hello')

    expect(await guardedFetch(at('public.test', '/odd'))).toMatchObject({ status: 502, ok: false })
    expect(await guardedFetch(at('public.test', '/none'))).toMatchObject({ status: 204, body: null })
    expect(await guardedFetch(at('public.test'), { method: 'head' })).toMatchObject({
      status: 200,
      body: null,
    })
  })

  it('loses its credentials on the way to another host, for good', async () => {
    const headers = { Authorization: 'Bearer x', cookie: 'a=1', 'X-Own': 'kept' }
    const back = at('public.test', '/end')
    const away = at('other.test', redirect(back))
    await guardedFetch(at('public.test', redirect(redirect(away))), { headers })
    expect(seen.map(({ headers }) => [headers.authorization, headers.cookie, headers['x-own']])).toEqual([
      ['Bearer x', 'a=1', 'kept'],
      ['Bearer x', 'a=1', 'kept'],
      [undefined, undefined, 'kept'],
      [undefined, undefined, 'kept'],
    ])
  })

  it.each([
    [301, 'POST', 'GET'],
    [302, 'POST', 'GET'],
    [303, 'PUT', 'GET'],
    [302, 'PUT', 'PUT'],
    [307, 'POST', 'POST'],
    [308, 'POST', 'POST'],
  ])('answered with %i, a %s goes on as %s', async (status, method, next) => {
    const init = { method, body: '{}', headers: { 'Content-Type': 'application/json' } }
    await guardedFetch(at('public.test', redirect('/end', status)), init)
    const kept = next !== 'GET'
    expect(seen[1]).toMatchObject({ method: next, body: kept ? '{}' : '' })
    expect('content-type' in seen[1].headers).toBe(kept)
  })

  it('follows eight redirects, or none', async () => {
    await expect(guardedFetch(at('public.test', '/loop'))).rejects.toThrow('Too many redirects.')
    expect(seen).toHaveLength(9)
    const reply = await guardedFetch(at('public.test', '/loop'), { redirect: 'manual' })
    expect([reply.status, reply.headers.get('location')]).toEqual([302, '/loop'])
  })

  it('ends with its stop signal', async () => {
    const stop = new AbortController()
    const reply = await guardedFetch(at('public.test', '/slow'), { signal: stop.signal })
    const body = reply.text()
    stop.abort()
    await expect(body).rejects.toThrow(/abort/i)
  })
})

describe('the proxy for browsers', () => {
  const throughProxy = async (method: string, path: string) => {
    const proxy = new URL(await guardProxy())
    const sent = request({ port: proxy.port, method, path, agent: false })
    sent.end()
    const [reply, socket] = await Promise.race([once(sent, 'response'), once(sent, 'connect')])
    return { status: reply.statusCode, reply, socket }
  }

  it('passes plain and encrypted connections on to public addresses', async () => {
    const plain = await throughProxy('GET', at('public.test', '/page'))
    expect([plain.status, await text(plain.reply)]).toEqual([200, 'ok'])

    const { status, socket } = await throughProxy('CONNECT', `public.test:${port}`)
    expect(status).toBe(200)
    socket.write('GET /tunnel HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n')
    expect(await text(socket)).toContain('ok')
    expect(seen.map(({ path }) => path)).toEqual(['/page', '/tunnel'])
  })

  it('refuses all others', async () => {
    for (const host of ['127.0.0.1', 'localhost', 'mixed.test', '[::1]']) {
      expect((await throughProxy('GET', at(host))).status).toBe(403)
      expect((await throughProxy('CONNECT', `${host}:${port}`)).status).toBe(403)
    }
    expect((await throughProxy('GET', '/no-address')).status).toBe(502)
    expect(seen).toEqual([])
  })
})
