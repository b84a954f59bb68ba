import { once } from 'node:events'
import type { Agent, IncomingMessage, ServerResponse } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { type Duplex, pipeline } from 'node:stream'
import { errorText } from '../../common/errors.ts'
import { checkUrl, guardedLookup, hostOf } from './addresses.ts'
import { http } from './http.ts'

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

function forward(req: IncomingMessage, res: ServerResponse, agent: Agent): void {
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
      target.off('error', refuse).on('error', () => {})
      client.write('HTTP/1.1 200 Connection established\r\n\r\n')
      target.write(head)
      client.pipe(target).pipe(client)
      // A slow client still gets the last of what has come.
      target.once('close', () => (client as Socket).destroySoon())
    })
  } catch (error) {
    refuse(error)
  }
}

const statusFor = (error: unknown) => ((error as NodeJS.ErrnoException).code === 'EBLOCKED' ? 403 : 502)
