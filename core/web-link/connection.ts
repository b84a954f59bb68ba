import { once } from 'node:events'
import { hostname } from 'node:os'
import type { WebSocket } from 'ws'
import { BRAND_CONNECTOR_ID } from '../../common/connectors.ts'
import { errorText } from '../../common/errors.ts'
import { safeJson } from '../../common/json.ts'
import type { Pause } from '../../common/web-link.ts'
import { BROWSER_UA, config } from '../config.ts'
import { IS_MAC, IS_WIN } from '../system/platform.ts'
import { onMessage, stopCalls } from './calls.ts'
import { LINK_SECRET, linkAddress } from './settings.ts'
import type { WebLink } from './web-link.ts'

const HANDSHAKE_MS = 15_000
/** Three pings without an answer: a router that was restarted leaves the connection dead without an end. */
const MAX_SILENCE_MS = 90_000
/** Seconds: a connector's token that has less left is refreshed first. */
const NEARLY_EXPIRED = 120

/** After these close codes no other try is made. */
const LAST_WORDS: Record<number, Pause> = { 4001: 'replaced', 4401: 'expired', 4403: 'expired' }
const REFUSALS = [401, 403]
const KEYRING_LOCKED =
  'The keyring of this PC was locked when Brennic AI started. Unlock it and start Brennic AI again.'

/** One try to connect. Never fails: whatever goes wrong ends in a later try, or in a pause. */
export async function connect(link: WebLink): Promise<void> {
  link.retryTimer = undefined
  if (!link.isWanted) return link.sync()
  const generation = ++link.generation
  link.show('connecting', link.state === 'waiting' ? link.message : null)
  try {
    const address = linkAddress(link.app)
    address.searchParams.set('device', hostname())
    address.searchParams.set('system', IS_WIN ? 'Windows' : IS_MAC ? 'macOS' : 'Linux')
    const deviceToken = link.app.store.getSecret(LINK_SECRET)
    const [token, { WebSocket }] = await Promise.all([deviceToken || connectorToken(link), import('ws')])
    if (generation !== link.generation) return
    // The next start may find the keyring open, and the link as it was.
    const { crypt, unreadable } = link.app.store
    if (!token && !crypt && unreadable.has(LINK_SECRET)) return link.halt('waiting', KEYRING_LOCKED)
    if (!token) return link.pause('expired')
    const headers = { Authorization: `Bearer ${token}`, 'User-Agent': BROWSER_UA }
    follow(link, new WebSocket(address, { headers, handshakeTimeout: HANDSHAKE_MS }), !deviceToken)
  } catch (error) {
    if (generation === link.generation) link.retryLater(errorText(error))
  }
}

/** Without a device token, the sign-in to the organisation's connector says who this is. */
async function connectorToken({ app, refreshNext }: WebLink): Promise<string> {
  const token = app.mcp.accessToken(BRAND_CONNECTOR_ID)
  const isStale = refreshNext || secondsLeft(token) < NEARLY_EXPIRED
  return token && isStale ? app.mcp.refreshAccessToken(BRAND_CONNECTOR_ID) : token
}

/** A token that does not tell is taken to last. */
function secondsLeft(token: string): number {
  const expiry = safeJson(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())?.exp
  return typeof expiry === 'number' ? expiry - Date.now() / 1000 : Infinity
}

/** Whether the other end still hears this one. */
export async function isAlive(socket: WebSocket): Promise<boolean> {
  if (socket.readyState !== socket.OPEN) return false
  socket.ping()
  const pong = once(socket, 'pong', { signal: AbortSignal.timeout(config.linkPong) })
  return pong.then(
    () => true,
    () => false,
  )
}

function follow(link: WebLink, socket: WebSocket, canRefresh: boolean): void {
  link.socket = socket
  let pings: NodeJS.Timeout | undefined
  let isRefused = false
  let heardAt = Date.now()

  function ping(): void {
    if (Date.now() - heardAt > MAX_SILENCE_MS) return void socket.terminate()
    socket.send(JSON.stringify({ type: 'ping' }))
    // Every WebSocket server answers this one by itself.
    socket.ping()
  }

  socket.on('open', () => {
    link.retries = 0
    link.refreshNext = false
    pings = setInterval(ping, config.linkPing).unref()
    link.show('linked')
  })
  socket.on('pong', () => {
    heardAt = Date.now()
  })
  socket.on('message', (data) => {
    if (link.socket === socket) void onMessage(link, String(data))
  })
  socket.on('unexpected-response', (_, { statusCode = 0 }) => {
    isRefused = REFUSALS.includes(statusCode)
    socket.terminate()
  })
  // A close follows every error.
  socket.on('error', () => {})
  socket.on('close', (code) => {
    clearInterval(pings)
    if (link.socket !== socket) return
    link.socket = undefined
    stopCalls(link)
    if (LAST_WORDS[code]) return link.pause(LAST_WORDS[code])
    if (isRefused && (!canRefresh || link.refreshNext)) return link.pause('expired')
    link.refreshNext ||= isRefused
    link.retryLater(pings ? 'The connection closed.' : 'Could not reach Brennic AI web.')
  })
}
