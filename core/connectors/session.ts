/** All that knows the protocol's library lies behind this file, which is loaded when a connector first connects. */
import {
  auth,
  Client,
  ProtocolError,
  RegistrationRejectedError,
  SdkError,
  SdkErrorCode,
  SdkHttpError,
  UnauthorizedError,
} from '@modelcontextprotocol/client'
import type { App } from '../../common/app.ts'
import type { McpServerConfig } from '../../common/connectors.ts'
import { errorText } from '../../common/text.ts'
import { addressOf, hideKeys, withKeys } from '../store/connector-keys.ts'
import { hasLogin } from '../store/connector-typed-keys.ts'
import { ConnectionLost, KeyNeeded, SessionGone, SignInNeeded } from './failures.ts'
import type { OAuthProvider } from './oauth-provider.ts'
import { ProgramTransport } from './program-transport.ts'
import { connectorFetch, RemoteTransport } from './remote-transport.ts'

const CLIENT = { name: 'brennic-ai', version: '1.0.0' }

/**
 * The second way to greet a server is tried when it refuses the first. Programs get the old handshake first:
 * many of them hang or exit when they are asked for their version before it.
 */
const GREETINGS = { stdio: ['legacy', 'auto'], http: ['auto', 'legacy'] } as const
/** At its first start, a program may have to be downloaded. */
const GREETING_TIME = { stdio: 180_000, http: 60_000 }

const LOGIN_IN_ADDRESS =
  'An address cannot hold a user name and password. Add the connector again without them.'

const NO_REGISTRATION = /does not support dynamic client registration/

const CLOSED: unknown[] = [SdkErrorCode.ConnectionClosed, SdkErrorCode.NotConnected]
const UNREACHED = /^(ECONN|EPIPE|ENOTFOUND|EAI_AGAIN|E(HOST|NET)UNREACH|UND_ERR_SOCKET)/

/** One client, from its greeting until it is closed or its server goes. */
export class Session {
  /** Its server went away. */
  isLost = false
  private isClosed = false
  private client!: Client
  private transport?: ProgramTransport | RemoteTransport
  private readonly app: App
  private readonly entry: McpServerConfig
  private readonly provider?: OAuthProvider

  constructor(app: App, entry: McpServerConfig, provider?: OAuthProvider) {
    this.app = app
    this.entry = withKeys(app.store, entry)
    this.provider = provider
  }

  async open(): Promise<void> {
    const [first, second] = GREETINGS[this.provider ? 'http' : 'stdio']
    try {
      await this.greet(first).catch(async (error) => {
        if (!isRefusal(error)) throw error
        await this.transport!.close()
        if (this.isClosed) throw error
        await this.greet(second).catch((again) => Promise.reject(isRefusal(again) ? error : again))
      })
    } catch (error) {
      throw this.explained(error)
    }
    this.client.onclose = () => {
      this.isLost ||= !this.isClosed
    }
  }

  private async greet(mode: 'auto' | 'legacy'): Promise<void> {
    this.client = new Client(CLIENT, { versionNegotiation: { mode } })
    this.transport = this.provider ? this.remote() : new ProgramTransport(this.entry)
    await this.client.connect(this.transport, { timeout: GREETING_TIME[this.provider ? 'http' : 'stdio'] })
  }

  private remote(): RemoteTransport {
    const url = URL.parse(addressOf(this.entry))
    if (!url) throw new Error(`Not a valid address: ${addressOf(this.entry)}`)
    // `fetch` would refuse it too, and quote the password.
    if (hasLogin(url.href)) throw new Error(LOGIN_IN_ADDRESS)
    return new RemoteTransport(url, {
      authProvider: this.provider,
      fetch: connectorFetch(this.app),
      requestInit: { headers: this.entry.headers },
    })
  }

  /** Fails with `ConnectionLost` or `SignInNeeded` where that is the matter. */
  async ask<T>(request: (client: Client) => Promise<T>): Promise<T> {
    try {
      return await request(this.client)
    } catch (error) {
      // Closed on purpose: the server may well have done the work, so nobody may take this for a reason to repeat.
      if (this.isClosed && !this.isLost) throw new Error(`${this.entry.name} was disconnected meanwhile.`)
      throw this.explained(error)
    }
  }

  private explained(error: unknown): Error {
    const { transport } = this
    if (error instanceof ProtocolError) return new Error(hideKeys(this.entry, error.message))
    if (transport instanceof ProgramTransport && transport.failure) return new SessionGone(transport.failure)
    const text = describe(error, this.entry)
    if (error instanceof RegistrationRejectedError || NO_REGISTRATION.test(text)) return new KeyNeeded()
    if (error instanceof UnauthorizedError || statusOf(error) === 401) return new SignInNeeded(text)
    if (isSessionGone(error)) return new SessionGone(text)
    return isUnreached(error)
      ? new ConnectionLost(`The server could not be reached (${text}).`)
      : new Error(text)
  }

  async close(): Promise<void> {
    this.isClosed = true
    await this.transport?.close().catch(() => {})
  }
}

/** Exchanges the code of a sign-in for tokens, or without one refreshes them. Whether that has sufficed. */
export async function authorize(app: App, provider: OAuthProvider, callback?: URLSearchParams) {
  const outcome = await auth(provider, {
    serverUrl: provider.address,
    authorizationCode: callback?.get('code') ?? undefined,
    iss: callback?.get('iss') ?? undefined,
    fetchFn: connectorFetch(app),
  })
  return outcome === 'AUTHORIZED'
}

const statusOf = (error: unknown) => (error instanceof SdkHttpError ? error.status : 0)

/** The server answered, and not because of who is asking. */
const isRefusal = (error: unknown) =>
  error instanceof ProtocolError || ![0, 401, 403].includes(statusOf(error))

function isSessionGone(error: unknown): boolean {
  // A server that has restarted, or waited too long, no longer knows the session.
  if (statusOf(error))
    return statusOf(error) === 404 || (statusOf(error) === 400 && /session/i.test(errorText(error)))
  return error instanceof SdkError && CLOSED.includes(error.code)
}

function isUnreached(error: unknown): boolean {
  const { code = '', cause } = error as NodeJS.ErrnoException
  return UNREACHED.test(code) || (!!cause && isUnreached(cause))
}

const MAX_REASON = 300

/** The library wraps a network's reason in words of its own, and quotes whole error pages. */
function describe(error: unknown, entry: McpServerConfig): string {
  if (error instanceof SdkHttpError) {
    const body = hideKeys(entry, String(error.data?.text ?? '').trim())
    const reason = body && !body.startsWith('<') ? `: ${body.slice(0, MAX_REASON)}` : '.'
    return `The server answered HTTP ${[error.status, error.statusText].filter(Boolean).join(' ')}${reason}`
  }
  // The library adds a page of what it expected.
  if (error instanceof SdkError && error.code === SdkErrorCode.InvalidResult)
    return `The server does not keep to the protocol. ${error.message.split(':', 1)}.`
  return hideKeys(entry, errorText(error instanceof SdkError && error.cause ? error.cause : error))
}
