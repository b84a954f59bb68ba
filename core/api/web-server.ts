/**
 * Web mode: a second listener, to which the organisations' web front end forwards its people's requests. It asks
 * for no launch token and no particular host; the signature stands in for both.
 */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { App } from '../../common/app.ts'
import { ARTIFACT_FRAME } from '../../common/artifacts.ts'
import { errorText, found, StatusError } from '../../common/errors.ts'
import { Limiter } from '../../common/limits.ts'
import type { WebUser } from '../../common/state.ts'
import { MINUTE } from '../../common/time.ts'
import { config } from '../config.ts'
import { createTenantApp, isOrganisationId, organisationFolder } from '../organisation.ts'
import { keyedSite } from '../system/address-key.ts'
import { breather } from '../system/breather.ts'
import { http } from '../system/http.ts'
import { HOST } from '../system/own-address.ts'
import { listedOrganisation } from '../web-mode/organisations.ts'
import { clockDifference, type Sender, verifyWebRequest, WEB_SECRET } from '../web-mode/signature.ts'
import { errorStatus, send, shutIn } from './reply.ts'
import { isFromStranger, listen } from './server.ts'

const SECRET_BYTES = 32
const LIMITS = {
  /** A large file over a slow line takes hours. */
  requestTimeout: 0,
  headersTimeout: 60_000,
  /** Longer than proxies keep an idle connection: on one that ends just then, a request is lost. */
  keepAliveTimeout: 600_000,
}

export function addWebMode(host: App): void {
  // Two starts at once would both bind the port.
  const changes = new Limiter(1)
  let isClosed = false
  let retry: NodeJS.Timeout | undefined
  host.webTenants = new Map()
  host.syncWeb = () =>
    changes.run(async () => {
      const { enabled, port } = host.store.settings.web!
      dropUnlisted(host)
      if (!enabled || host.web?.requestedPort !== port) await stopWeb(host)
      clearTimeout(retry)
      if (!enabled || host.web || isClosed) return
      // Another program may hold the port for a moment only, and nobody may sit at this PC.
      retry = setTimeout(() => host.syncWeb!().catch(() => {}), config.webRetry).unref()
      await startWeb(host, port, () => isClosed)
      clearTimeout(retry)
    })
  host.closeWeb = async () => {
    isClosed = true
    clearTimeout(retry)
    await Promise.all([stopWeb(host), changes.run(() => stopWeb(host))])
  }
}

async function startWeb(host: App, requestedPort: number, isClosed: () => boolean): Promise<void> {
  const { store } = host
  store.ownSecret(WEB_SECRET, () => randomBytes(SECRET_BYTES).toString('hex'))

  // The organisations' interrupted work and schedules go on without waiting for a first visitor.
  const breathe = breather()
  for (const entry of store.settings.web!.tenants) {
    if (!isOrganisationId(entry.id) || !existsSync(organisationFolder(host, entry.id))) continue
    try {
      organisationOf(host, entry)
    } catch (error) {
      console.error(`web tenant ${entry.id} did not start`, error)
    }
    await breathe()
    if (isClosed()) return
  }

  const visitors: Visitors = new Map()
  const server = http.createServer(LIMITS, (req, res) => void answer(host, visitors, req, res))
  await listen(server, requestedPort)
  const { port } = server.address() as AddressInfo
  const isHereWith = (key: string) => (visit: Visit) =>
    !isOver(visit) && host.webTenants!.get(visit.org)?.models.orKey().key === key
  const othersAreHere = (key: string, but?: string | null) =>
    visitors.entries().some(([user, visits]) => user !== but && visits.values().some(isHereWith(key)))
  host.web = { server, port, requestedPort, othersAreHere }
  console.info(`Brennic AI web mode listening on ${HOST}:${port}`)
}

async function stopWeb(host: App): Promise<void> {
  const server = host.web?.server
  if (!server) return
  host.web = null
  await new Promise((resolve) => server.close(resolve).closeAllConnections())
}

/** A stream was let in once and would stay for days. */
function dropUnlisted(host: App): void {
  for (const [id, { events }] of host.webTenants!) {
    if (!listedOrganisation(host, id)) for (const stream of events.clients.keys()) stream.destroy()
  }
}

/** What one person does in one organisation and role. */
interface Visit {
  /** "*" for the host itself. */
  org: string
  /** When the front end forwarded their last request, whatever they asked for. */
  heardAt: number
  streams: Set<ServerResponse>
}

/** By address, then by organisation and role: in another browser somebody may be signed in as both. */
type Visitors = Map<string, Map<string, Visit>>

/** Milliseconds in which a window whose stream was ended connects again. */
const RETURN = 15_000

const isOver = ({ heardAt }: Visit) => Date.now() - heardAt > config.webStay.longest

/**
 * Only the front end knows who has another role now, and a stream never asks it again. So when somebody comes as
 * what they were not of late, their other streams end: the windows connect anew, as what the front end then says.
 */
function visitOf(visitors: Visitors, { user, org, role }: Sender): Visit {
  const visits = visitors.getOrInsertComputed(user, () => new Map())
  const visit = visits.getOrInsertComputed(`${org} ${role}`, () => ({
    org,
    heardAt: 0,
    streams: new Set(),
  }))
  if (isOver(visit)) {
    for (const other of visits.values()) {
      for (const stream of other.streams) stream.destroy()
      other.heardAt = Math.min(other.heardAt, Date.now() - config.webStay.longest + RETURN)
    }
  }
  visit.heardAt = Date.now()
  return visit
}

/**
 * Nor does a stream learn who has left. But every open window asks for the status now and then: once none of that
 * person's requests arrives any more, their streams end.
 */
function endWhenRefused(stream: ServerResponse, visit: Visit): void {
  visit.streams.add(stream)
  const watch = setInterval(() => {
    if (isOver(visit)) stream.destroy()
  }, config.webStay.look)
  stream.once('close', () => {
    clearInterval(watch)
    visit.streams.delete(stream)
  })
}

const organisationOf = (host: App, entry: { id: string; name?: string }): App =>
  host.webTenants!.getOrInsertComputed(entry.id, () => createTenantApp(host, entry))

async function answer(
  host: App,
  visitors: Visitors,
  req: IncomingMessage,
  res: ServerResponse,
): Promise<void> {
  shutIn(res)
  try {
    const url = URL.parse(req.url ?? '', `http://${HOST}`)
    if (!url) throw new StatusError(400, 'bad address')
    // A site in a tab of its own takes the member's cookie along wherever it sends that tab.
    const isBorrowed = url.pathname.startsWith('/api/') && isFromStranger(req)
    const sender = !isBorrowed && verifyWebRequest(req, host.store.getSecret(WEB_SECRET))
    const visit = sender && visitOf(visitors, sender)
    const { app, who } = sender ? admit(host, sender) : admitFrame(host, req, url)
    if (visit && url.pathname === '/api/events') endWhenRefused(res, visit)
    await app.handle(req, res, url, who)
  } catch (error) {
    if (res.headersSent) res.destroy()
    else refuse(host, req, res, error)
  }
}

/** A browser that opens the page shows the reply as it is, to a person. */
function refuse(host: App, req: IncomingMessage, res: ServerResponse, error: unknown): void {
  const [status, text] = [errorStatus(error), errorText(error)]
  if (!req.headers.accept?.includes('text/html')) {
    send(res, status, { error: text })
    return
  }
  const apart = status === 401 && clockDifference(req, host.store.getSecret(WEB_SECRET))
  const reason = apart
    ? `The clocks of the web front end and of its host are ${Math.round(apart / MINUTE)} minutes apart. Set both by a time server.`
    : text
  const words = `Brennic AI cannot be opened here. Ask whoever runs it for you, and tell them: ${reason}`
  send(res, status, words, 'text/plain; charset=utf-8')
}

interface Admission {
  app: App
  who?: WebUser
}

function admit(host: App, sender: Sender): Admission {
  const { role, org } = sender
  if (role === 'super_admin' && org === '*') {
    return { app: host, who: { ...sender, role, orgName: 'All organizations', scoped: false } }
  }
  if (role !== 'org_admin' || org === '*') throw new StatusError(403, 'forbidden')
  const entry = listedOrganisation(host, org)
  if (!entry) throw new StatusError(403, 'This organization does not have access.')
  const who: WebUser = { ...sender, role, orgName: entry.name || entry.id, scoped: true }
  return { app: organisationOf(host, entry), who }
}

/**
 * A site's page is sandboxed, so the browser asks for its styles and pictures without the front end's cookie,
 * and nobody can sign for them. The key in their address opens the files of that one site, and nothing else.
 * In the same way an artifact that reloads itself asks for its empty page.
 */
function admitFrame(host: App, req: IncomingMessage, url: URL): Admission {
  if (req.method === 'GET' && url.pathname === ARTIFACT_FRAME) return { app: host }
  const id = req.method === 'GET' && keyedSite(url)
  if (!id) throw new StatusError(401, 'unauthorized')
  const listed = [...host.webTenants!.values()].filter(({ tenant }) => listedOrganisation(host, tenant!.id))
  const app = found([host, ...listed].find(({ sites }) => sites.get(id)))
  return { app }
}
