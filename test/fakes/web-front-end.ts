/**
 * The organisations' web front end, as an operator would deploy it: it knows people by a cookie, signs their
 * requests and forwards them to web mode, and it relays calls to the PCs that they have linked.
 *
 *     const front = await withFrontEnd(bench)        // web mode is on, for "acme" and "other"
 *     const ann = await front.enter(ANN)             // a client with its event stream open
 *     const page = await front.page(ANN)             // the interface in the real browser
 *     await front.link(annsPc, ANN)                  // another bench becomes Ann's PC
 *
 * It shares no code with the program: what it signs is written from the operator's page.
 */
import { createHash, createHmac, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { json } from 'node:stream/consumers'
import type { Page } from 'puppeteer-core'
import { onTestFinished, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { Client } from '../client.ts'
import type { Bench } from '../start.ts'
import { sendJson } from './http-server.ts'

export interface Person {
  user: string
  name: string
  org: string
  role: string
}

export const ANN: Person = { user: 'ann@acme.example', name: 'Ann Ørsted', org: 'acme', role: 'org_admin' }
export const BOB: Person = { ...ANN, user: 'bob@acme.example', name: 'Bob' }
export const EVE: Person = { ...ANN, user: 'eve@other.example', name: 'Eve', org: 'other' }
export const ROOT: Person = { user: 'root@acme.example', name: 'Root', org: '*', role: 'super_admin' }

export const TENANTS = [
  { id: 'acme', name: 'Acme' },
  { id: 'other', name: '' },
]

export const SECRET = 'the key that the front end and the host share'
const SANDBOXED = /^\/artifact-frame$|^\/api\/sites\/[\w-]+\/preview\/[\w-]+\//

export function identity(person: Person, method: string, target: string, ts: number | string = Date.now()) {
  const signed = [ts, person.user, person.org, person.role, method, target].join('\n')
  return {
    'x-brennic-web-user': person.user,
    'x-brennic-web-name': encodeURIComponent(person.name),
    'x-brennic-web-org': person.org,
    'x-brennic-web-role': person.role,
    'x-brennic-web-ts': String(ts),
    'x-brennic-web-sig': createHmac('sha256', SECRET).update(signed).digest('hex'),
  }
}

const sessionOf = (person: Person) => Buffer.from(JSON.stringify(person)).toString('base64url')

class Visitor extends Client {
  cookie = ''

  override fetch(path: string, init: RequestInit = {}): Promise<Response> {
    return fetch(this.url + path, { ...init, headers: { cookie: this.cookie, ...init.headers } })
  }
}

interface LinkedPc {
  user: string
  device: string
  system: string | null
  since: number
  socket: WebSocket
  /** What the PC has sent. */
  frames: any[]
}

export class FrontEnd {
  origin = ''
  host: Bench
  /** Who holds which token. */
  tokens = new Map<string, Person>()
  /** The PCs that are online, the default one last. */
  pcs: LinkedPc[] = []
  /** The token of every handshake, also of refused ones. */
  handshakes: string[] = []
  /** The bodies of `/link/call`. */
  calls: any[] = []
  /** The forwarded requests that were refused, such as "403 GET /api/media". */
  refused: string[] = []
  /** How many requests have been forwarded, and how many of them wait for the beginning of their reply. */
  forwarded = 0
  waiting = new Set<ServerResponse>()
  /** Answers in place of the front end, by path. */
  instead: Record<string, [status: number, body: unknown, headers?: Record<string, string>]> = {}
  #codes = new Map<string, { person: Person; query: URLSearchParams }>()
  #visitors: Visitor[] = []
  #sockets = new WebSocketServer({ noServer: true })
  // By itself Node ends every upload after five minutes.
  #server = createServer({ requestTimeout: 0, headersTimeout: 60_000 }, (req, res) => {
    void this.#answer(req, res)
  }).on('upgrade', (req, socket, head) => this.#shakeHands(req, socket, head))

  constructor(host: Bench) {
    this.host = host
  }

  get linkUrl(): string {
    return `${this.origin.replace('http', 'ws')}/link`
  }

  async listen(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening')
    this.origin = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  close(): void {
    for (const visitor of this.#visitors) visitor.disconnect()
    for (const socket of this.#sockets.clients) socket.terminate()
    this.#server.close().closeAllConnections()
  }

  async enter(person: Person): Promise<Client> {
    const visitor = Object.assign(new Visitor(), { cookie: `session=${sessionOf(person)}` })
    this.#visitors.push(visitor)
    await visitor.connect(this.origin, '')
    this.#likeTheBench()
    return visitor
  }

  async page(person: Person): Promise<Page> {
    const page = await this.host.page('about:blank')
    this.#likeTheBench()
    await this.signIn(page, person)
    this.#likeTheBench()
    return page
  }

  /** From then on, that person is signed in in all windows of that browser. */
  async signIn(page: Page, person: Person): Promise<void> {
    // The front end goes by a name of its own: the interface tells by its address whether it is on this PC.
    const origin = this.origin.replace('127.0.0.1', 'web.localhost')
    await page.goto(`${origin}/auth/login?session=${sessionOf(person)}`)
    await page.waitForSelector('#composer')
  }

  /** Organisations may be older than the first page; and their late look for to-dos would take a scripted reply. */
  #likeTheBench(): void {
    const { app, dist, options } = this.host
    for (const organisation of app.webTenants!.values()) {
      organisation.distDir = dist
      if (!options.findsTodos) organisation.extractTasks = async () => []
    }
  }

  /** Follows an address that a PC opened in the browser, as that person, to the page at its end. */
  visit(url: string, person: Person): Promise<Response> {
    return fetch(url, { headers: { cookie: `session=${sessionOf(person)}` } })
  }

  async link(pc: Bench, person: Person): Promise<LinkedPc> {
    await pc.put('/api/settings', { web: { link: { url: this.linkUrl } } })
    const before = this.pcs.at(-1)
    await this.visit((await pc.post('/api/weblink/link')).url, person)
    await vi.waitUntil(() => pc.app.webLink!.state === 'linked' && this.pcs.at(-1) !== before)
    return this.pcs.at(-1)!
  }

  /** Sends a call down the link and returns the PC's result. */
  relay({ socket }: LinkedPc, call: Record<string, unknown>): Promise<any> {
    const { id = randomUUID() } = call
    return new Promise((resolve) => {
      socket.on('message', (data) => {
        const frame = JSON.parse(String(data))
        if (frame.id === id) resolve(frame)
      })
      socket.once('close', () => resolve({ ok: false, text: 'The PC went offline.' }))
      socket.send(JSON.stringify({ type: 'call', ...call, id }))
    })
  }

  async #answer(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const { pathname: path, searchParams: query } = new URL(req.url!, this.origin)
    const session = /session=([\w-]+)/.exec(req.headers.cookie ?? '')?.[1]
    const person: Person | undefined = session && JSON.parse(Buffer.from(session, 'base64url').toString())
    if (this.instead[path]) return sendJson(res, ...this.instead[path])
    if (path === '/auth/login') {
      const cookie = `session=${query.get('session')}; Path=/; HttpOnly; SameSite=Lax`
      return void res.writeHead(302, { 'Set-Cookie': cookie, Location: '/' }).end()
    }
    if (path === '/link/token') return this.#giveToken(await json(req), res)
    if (path === '/link/revoke') return sendJson(res, 200, { ok: this.tokens.delete(bearer(req)) })
    if (path === '/link/call' || path === '/link/status') return this.#reachPcs(req, res, path)
    if (!person && !(req.method === 'GET' && SANDBOXED.test(path))) {
      this.refused.push(`no cookie: ${req.method} ${path}`)
      return sendJson(res, 401, { error: 'Sign in first.' })
    }
    if (path !== '/link/authorize') return this.#forward(req, res, person)
    const code = randomUUID()
    this.#codes.set(code, { person: person!, query })
    res.writeHead(302, { Location: `${query.get('redirect_uri')}?state=${query.get('state')}&code=${code}` })
    res.end()
  }

  #forward(req: IncomingMessage, res: ServerResponse, person?: Person): void {
    const { method, url: path } = req
    const port = this.host.app.web?.port
    if (!port) return void sendJson(res, 502, { error: 'The host is away.' })
    const own = Object.entries(req.headers).filter(([name]) => !/^(cookie|x-brennic-.*)$/.test(name))
    const headers = { ...Object.fromEntries(own), ...(person && identity(person, method!, path!)) }
    this.forwarded++
    this.waiting.add(res.once('close', () => this.waiting.delete(res)))
    const onward = request({ host: '127.0.0.1', port, method, path, headers, agent: false }, (reply) => {
      this.waiting.delete(res)
      if (reply.statusCode! >= 400) this.refused.push(`${reply.statusCode} ${method} ${path}`)
      res.writeHead(reply.statusCode!, reply.headers)
      reply.on('error', () => res.destroy()).pipe(res)
    })
    res.once('close', () => onward.destroy())
    req.pipe(onward.on('error', () => res.destroy()))
  }

  #giveToken({ code, code_verifier, redirect_uri }: any, res: ServerResponse): void {
    const asked = this.#codes.get(code)
    this.#codes.delete(code)
    const challenge = createHash('sha256').update(code_verifier).digest('base64url')
    if (
      asked?.query.get('code_challenge') !== challenge ||
      asked.query.get('redirect_uri') !== redirect_uri
    ) {
      return void sendJson(res, 400, { error: 'invalid_grant' })
    }
    const token = `device-${randomUUID()}`
    const { user, name, org } = asked.person
    this.tokens.set(token, asked.person)
    sendJson(res, 200, { device_token: token, email: user, name, org, orgName: 'Acme' })
  }

  #shakeHands(req: IncomingMessage, socket: Duplex, head: Buffer): void {
    const person = this.tokens.get(bearer(req))
    this.handshakes.push(bearer(req))
    const status = this.instead['/link']?.[0] ?? (person ? 101 : 401)
    if (status !== 101) return void socket.end(`HTTP/1.1 ${status} No\r\nContent-Length: 0\r\n\r\n`)
    this.#sockets.handleUpgrade(req, socket, head, (socket) => {
      const { searchParams: query } = new URL(req.url!, this.origin)
      const [device, system] = [query.get('device')!, query.get('system')]
      const pc: LinkedPc = { user: person!.user, device, system, since: Date.now(), socket, frames: [] }
      this.pcs.push(pc)
      socket.on('message', (data) => pc.frames.push(JSON.parse(String(data))))
      socket.on('close', () => this.pcs.splice(this.pcs.indexOf(pc), 1))
    })
  }

  async #reachPcs(req: IncomingMessage, res: ServerResponse, path: string): Promise<void> {
    const header = (name: string) => String(req.headers[`x-brennic-web-${name}`])
    const person = { user: header('user'), name: '', org: header('org'), role: header('role') }
    if (identity(person, req.method!, path, header('ts'))['x-brennic-web-sig'] !== header('sig')) {
      return sendJson(res, 401, { error: 'bad signature' })
    }
    const own = this.pcs.filter(({ user }) => user === person.user)
    if (path === '/link/status') {
      const pcs = own.map((pc) => {
        const { device, system, since } = pc
        return { device, system, since, default: pc === own.at(-1) }
      })
      return sendJson(res, own.length ? 200 : 409, { pcs })
    }
    const call: any = await json(req)
    this.calls.push(call)
    const pc = own.findLast(({ device }) => !call.pc || device === call.pc)
    if (!pc) return sendJson(res, 409, { online: own.map(({ device }) => device) })
    const { id, name, args, approved } = call
    res.once('close', () => res.writableFinished || pc.socket.send(JSON.stringify({ type: 'cancel', id })))
    const { ok, text, images } = await this.relay(pc, { id, name, args, approved })
    sendJson(res, 200, { ok, text, images, pc: pc.device })
  }
}

const bearer = (req: IncomingMessage) => req.headers.authorization?.replace('Bearer ', '') ?? ''

/** Deploys a front end before the bench and switches web mode on, as its operator does. */
export async function withFrontEnd(host: Bench): Promise<FrontEnd> {
  const front = new FrontEnd(host)
  await front.listen()
  const log = vi.spyOn(console, 'info').mockReturnValue()
  onTestFinished(() => {
    front.close()
    log.mockRestore()
  })
  await host.put('/api/secrets', { webSecret: SECRET })
  await host.put('/api/settings', {
    web: { enabled: true, port: 0, tenants: TENANTS, publicUrl: front.origin },
  })
  await vi.waitUntil(() => host.app.web)
  return front
}
