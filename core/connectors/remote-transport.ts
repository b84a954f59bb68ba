import {
  isJSONRPCRequest,
  type JSONRPCMessage,
  ProtocolErrorCode,
  SSEClientTransport,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client'
import type { App } from '../../common/app.ts'
import { safeJson } from '../../common/json.ts'
import { isRecord } from '../../common/records.ts'
import { MAY_BE_DONE } from '../../common/recovery-rules.ts'
import { BROWSER_UA } from '../config.ts'
import { guardedFetch } from '../system/guarded-fetch.ts'
import { outsideAgent } from '../system/network-settings.ts'

type Fetch = (address: string | URL, request?: RequestInit) => Promise<Response>

const SIGN_IN_PATHS = /\/oauth\/|\/\.well-known\//
const CUT_OFF = `The connection was lost before the server answered. ${MAY_BE_DONE}`

/** A tool may work for longer than `fetch` waits by itself; every request has a limit of its own. */
const patient = await outsideAgent({ headersTimeout: 0, bodyTimeout: 0 })
const patientFetch: Fetch = (address, request) =>
  fetch(address, { ...request, dispatcher: patient } as RequestInit)

/** How long a call that had read the old refresh token may still come with it. */
const REFRESHED = 10_000
const refreshes = new Map<string, Promise<Response>>()

const isRefresh = ({ body }: RequestInit = {}) =>
  body instanceof URLSearchParams && body.get('grant_type') === 'refresh_token'

/**
 * Calls that find at once that the sign-in has run out all refresh it. Most services take a refresh token only once,
 * and end the sign-in when it comes again: so the first one's reply is everybody's.
 */
async function refreshOnce(key: string, ask: () => Promise<Response>): Promise<Response> {
  const known = refreshes.get(key)
  if (known) return (await known).clone()
  const asked = ask()
  refreshes.set(key, asked)
  const forget = () => refreshes.delete(key)
  asked.then(({ ok }) => (ok ? setTimeout(forget, REFRESHED).unref() : forget()), forget)
  return (await asked).clone()
}

/** How remote connectors and their sign-in services are reached; an organisation's at public addresses only. */
export function connectorFetch(app: App): Fetch {
  const send = app.tenant ? guardedFetch : patientFetch
  return async (address, request) => {
    const headers = new Headers(request?.headers)
    // Some servers stand behind front ends that let only browsers in.
    if (!headers.has('user-agent')) headers.set('user-agent', BROWSER_UA)
    const ask = () => send(address, { ...request, headers })
    const reply = await (isRefresh(request) ? refreshOnce(`${address} ${request!.body}`, ask) : ask())
    const isJson = reply.body && reply.headers.get('content-type')?.includes('json')
    return isJson && SIGN_IN_PATHS.test(String(address)) ? withoutNulls(reply) : reply
  }
}

/** Some sign-in services write null for what they lack, and the library refuses that. */
async function withoutNulls(reply: Response): Promise<Response> {
  const text = await reply.text()
  const content = text.trimStart().startsWith('{') && safeJson(text, null)
  const body = isRecord(content)
    ? JSON.stringify(Object.fromEntries(Object.entries(content).filter(([, value]) => value !== null)))
    : text
  const headers = new Headers(reply.headers)
  for (const name of ['content-length', 'content-encoding']) headers.delete(name)
  return new Response(body, { status: reply.status, statusText: reply.statusText, headers })
}

type SendOptions = Parameters<StreamableHTTPClientTransport['send']>[1]

/** Left to itself, a request whose server dies in the middle of it would wait until its time is up. */
export class RemoteTransport extends StreamableHTTPClientTransport {
  override send(message: JSONRPCMessage | JSONRPCMessage[], options?: SendOptions): Promise<void> {
    if (!isJSONRPCRequest(message)) return super.send(message, options)
    const error = { code: ProtocolErrorCode.InternalError, message: CUT_OFF }
    // Nobody listens for this error once the real answer has come.
    const onRequestStreamEnd = () => this.onmessage?.({ jsonrpc: '2.0', id: message.id, error })
    return super.send(message, { onRequestStreamEnd, ...options })
  }
}

/** Servers of the first protocol answer over one lasting stream. When that breaks, nothing on its way will come. */
export class StreamTransport extends SSEClientTransport {
  override onerror = () => void this.close()
}
