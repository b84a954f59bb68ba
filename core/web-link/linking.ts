/**
 * How this PC gets its device token: the person approves in the browser, the web app sends the browser back to a
 * listener that lives for this one answer, and the code in that answer is traded for the token (PKCE).
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { hostname } from 'node:os'
import { errorText } from '../../common/errors.ts'
import { asText } from '../../common/text.ts'
import { BROWSER_UA, config } from '../config.ts'
import { sha256base64url } from '../system/hash.ts'
import { http } from '../system/http.ts'
import { HTML, messagePage } from '../system/message-page.ts'
import { HOST } from '../system/own-address.ts'
import { connect } from './connection.ts'
import { LINK_SECRET, linkAddress, replaceLink, webBase } from './settings.ts'
import type { WebLink } from './web-link.ts'

const CALLBACK = '/weblink/callback'
const STATE_BYTES = 24
const VERIFIER_BYTES = 48
const EXCHANGE_MS = 30_000
const REVOKE_MS = 15_000
/** A reload, or a second approval in another tab, gets a page for so long instead of a refused connection. */
const LINGER_MS = 120_000

export interface LinkingFlow {
  server: Server
  /** Of the web app that was asked. */
  base: string
  state: string
  verifier: string
  redirectUri: string
  timer?: NodeJS.Timeout
  stage: 'asking' | 'exchanging' | 'linked' | 'ended'
}

type Page = [status: number, title: string, text: string]

const AGAIN = 'Go back to Brennic AI and click Link this PC again.'
const TRY_AGAIN = 'Click Link this PC to try again.'
const NOT_LINKED = 'This PC was not linked'

/** For whoever comes after the one answer. */
const TOO_LATE: Record<Exclude<LinkingFlow['stage'], 'asking'>, Page> = {
  linked: [200, 'This PC is already linked', 'This PC is already linked. You can close this tab.'],
  exchanging: [
    200,
    'Linking this PC',
    'This PC is being linked now. Brennic AI shows when it is done. You can close this tab.',
  ],
  ended: [410, 'This link request has ended', AGAIN],
}

export async function startLinking(link: WebLink): Promise<{ started: true; url: string }> {
  const flow = await openFlow(link, webBase(linkAddress(link.app)))
  endLinking(link)
  link.flow = flow
  flow.timer = setTimeout(() => {
    failLinking(
      link,
      flow,
      `Linking stopped after 5 minutes without an answer from the browser. ${TRY_AGAIN}`,
    )
  }, config.linkPatience)
  link.show(link.state)

  const query = new URLSearchParams({
    redirect_uri: flow.redirectUri,
    state: flow.state,
    code_challenge: sha256base64url(flow.verifier),
    code_challenge_method: 'S256',
    device: hostname(),
  })
  const url = `${flow.base}/link/authorize?${query}`
  try {
    await link.app.bridge.openExternal(url)
  } catch (error) {
    const message = `Could not open the browser: ${errorText(error)}`
    failLinking(link, flow, message)
    throw new Error(message)
  }
  return { started: true, url }
}

async function openFlow(link: WebLink, base: string): Promise<LinkingFlow> {
  const server = http.createServer(async (req, res) => {
    const [status, title, text] = await onCallback(link, flow, URL.parse(req.url ?? '', flow.redirectUri))
    res.writeHead(status, { 'Content-Type': HTML, 'Cache-Control': 'no-store', Connection: 'close' })
    res.end(messagePage(title, text))
  })
  await once(server.listen(0, HOST).unref(), 'listening')
  const flow: LinkingFlow = {
    server,
    base,
    state: randomBytes(STATE_BYTES).toString('base64url'),
    verifier: randomBytes(VERIFIER_BYTES).toString('base64url'),
    redirectUri: `http://${HOST}:${(server.address() as AddressInfo).port}${CALLBACK}`,
    stage: 'asking',
  }
  return flow
}

/** Ends the attempt that runs, without a word. */
export function endLinking(link: WebLink, { linger = false } = {}): void {
  const { flow } = link
  if (!flow) return
  link.flow = undefined
  clearTimeout(flow.timer)
  if (flow.stage !== 'linked') flow.stage = 'ended'
  if (linger) setTimeout(() => flow.server.close(), LINGER_MS).unref()
  else flow.server.close()
}

function failLinking(link: WebLink, flow: LinkingFlow, message: string, options?: { linger: boolean }): void {
  if (link.flow !== flow) return
  endLinking(link, options)
  link.show(link.state, message)
}

async function onCallback(link: WebLink, flow: LinkingFlow, url: URL | null): Promise<Page> {
  if (url?.pathname !== CALLBACK) return [404, 'Not found', 'There is nothing here.']
  if (flow.stage !== 'asking') return TOO_LATE[flow.stage]
  const { state, code, error } = Object.fromEntries(url.searchParams)
  if (state !== flow.state) {
    const why =
      'The answer from the browser did not match this request (state mismatch), so this PC was not linked.'
    failLinking(link, flow, `${why} Click Link this PC again.`)
    return [400, NOT_LINKED, `The answer did not match this request. ${AGAIN}`]
  }
  if (error || !code) {
    failLinking(link, flow, `${NOT_LINKED}${error ? ` (${error})` : ''}. ${TRY_AGAIN}`)
    return [400, NOT_LINKED, error ? `The web app said: ${error}` : 'No authorization code came back.']
  }

  const giveUp = (status: number, reason: string): Page => {
    failLinking(link, flow, `${NOT_LINKED}: ${reason.replace(/\.$/, '')}. ${TRY_AGAIN}`, { linger: true })
    return [status, NOT_LINKED, reason]
  }
  try {
    const { response, reply } = await exchange(flow, code)
    if (!response.ok || !reply.device_token) {
      const reason = reply.error_description || reply.error || `the web app answered ${response.status}`
      return giveUp(400, asText(reason))
    }
    // The person has unlinked or begun anew meanwhile.
    if (link.flow !== flow) {
      void revoke(flow.base, asText(reply.device_token))
      return TOO_LATE.ended
    }
    takeToken(link, flow, reply)
    return [200, 'This PC is linked', 'This PC is linked. You can close this tab.']
  } catch (error) {
    return giveUp(500, errorText(error))
  }
}

async function exchange(flow: LinkingFlow, code: string) {
  flow.stage = 'exchanging'
  clearTimeout(flow.timer)
  const response = await fetch(`${flow.base}/link/token`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'User-Agent': BROWSER_UA },
    body: JSON.stringify({ code, code_verifier: flow.verifier, redirect_uri: flow.redirectUri }),
    signal: AbortSignal.timeout(EXCHANGE_MS),
  })
  const reply: Record<string, unknown> = { ...((await response.json().catch(() => ({}))) as object) }
  return { response, reply }
}

function takeToken(link: WebLink, flow: LinkingFlow, reply: Record<string, unknown>): void {
  const told = (field: string) => asText(reply[field]) || null
  link.app.store.setSecret(LINK_SECRET, told('device_token'))
  replaceLink(link.app, {
    enabled: true,
    email: told('email'),
    name: told('name'),
    org: told('org'),
    orgName: told('orgName'),
    device: told('device') ?? hostname(),
    linkedAt: Date.now(),
    expiresAt: reply.expires_at ?? null,
  })
  flow.stage = 'linked'
  endLinking(link, { linger: true })
  link.halt('connecting')
  void connect(link)
}

/** This PC forgets the link first: while the web app takes its time, nothing may connect again. */
export async function unlink(link: WebLink): Promise<void> {
  const { app } = link
  const token = app.store.getSecret(LINK_SECRET)
  endLinking(link)
  app.store.setSecret(LINK_SECRET, '')
  replaceLink(app)
  link.halt('off')
  if (token) await Promise.try(() => revoke(webBase(linkAddress(app)), token)).catch(() => {})
}

/** A web app that is out of reach keeps a token which nobody holds any more. */
const revoke = (base: string, token: string) =>
  fetch(`${base}/link/revoke`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}`, 'User-Agent': BROWSER_UA },
    signal: AbortSignal.timeout(REVOKE_MS),
  }).catch(() => {})
