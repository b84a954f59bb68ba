import type { Client, Tool } from '@modelcontextprotocol/client'
import type { App } from '../../common/app.ts'
import {
  BRAND_CONNECTOR_ID,
  type ConnectionInfo,
  type ConnectionState,
  type McpServerConfig,
  noAddress,
} from '../../common/connectors.ts'
import { errorText } from '../../common/errors.ts'
import { MAY_BE_DONE } from '../../common/recovery-rules.ts'
import type { ToolArgs, ToolDefinition, ToolResult } from '../../common/tools.ts'
import { config } from '../config.ts'
import { originOf, withKeys } from '../store/connector-keys.ts'
import { hideSecrets } from '../system/hide-secrets.ts'
import { ConnectionLost, KeyNeeded, SignInNeeded, Unanswered } from './failures.ts'
import { OAuthProvider } from './oauth-provider.ts'
import { isLauncher } from './runtimes.ts'
import { CALL_TIME, toolDefinitions, toolResult } from './server-tools.ts'
import type { Session } from './session.ts'

const UNAUTHORIZED = /unauthori[sz]ed|\b401\b/i
const SIGN_IN_REQUIRED = 'Sign in required.'
const FINISH_SIGN_IN = 'Finish signing in in your browser.'

type IsMended = (error: ConnectionLost) => boolean

/** One connector's way to its server. Whoever needs it while it is being opened waits for that same attempt. */
export class Connection {
  readonly app: App
  /** Follows the settings. An entry that moves to another host gets a new connection. */
  cfg: McpServerConfig
  readonly origin: string
  readonly provider?: OAuthProvider
  status: ConnectionState = 'disconnected'
  error: string | null = null
  /** While the connector connects, those that its server had last time: whoever calls one waits. */
  tools: ToolDefinition[] = []
  /** The tools as the server describes them. */
  listed: Tool[] = []
  /** Removed, or the program quits: a model may still hold its tools, but nothing connects it again. */
  isEnded = false
  #session?: Session
  #opening?: Promise<void>
  /** The entry with its keys, as the attempt under way uses it. */
  #openingEntry = ''
  #closing: Promise<unknown> = Promise.resolve()
  /** Counts the closings, so that an attempt notices that it has been given up. */
  #epoch = 0
  /** A tool asked for a sign-in, perhaps for more rights than connecting asks for. */
  #toolWantsSignIn = false

  constructor(app: App, cfg: McpServerConfig) {
    this.app = app
    this.cfg = cfg
    this.origin = originOf(cfg)
    if (cfg.type !== 'stdio') this.provider = new OAuthProvider(this)
  }

  /** The built-in connector has none until its service is deployed, and that is no fault. */
  get hasAddress(): boolean {
    return !this.provider || !!this.provider.address
  }

  get startsByItself(): boolean {
    return this.cfg.enabled !== false && this.hasAddress
  }

  info(): ConnectionInfo {
    const { cfg, status, error, tools, provider } = this
    const authUrl = (status === 'needs_auth' && provider?.authUrl) || null
    const { id, name, type } = cfg
    const names = status === 'connected' ? tools.map((tool) => tool.name) : []
    return { id, name, type, status, error, tools: names, authUrl }
  }

  #set(status: ConnectionState, error: string | null = null): void {
    this.status = status
    this.error = hideSecrets(this.app, error)
    this.app.mcp.announce(this)
  }

  /** Connects anew, and ends in a status instead of failing. Only an interactive one opens a browser. */
  async connect(interactive = false): Promise<ConnectionInfo> {
    if (this.isEnded) return this.info()
    const entry = this.provider ? '' : JSON.stringify(withKeys(this.app.store, this.cfg))
    // A program that is being downloaded would begin with that anew.
    if (entry && this.#opening && entry === this.#openingEntry) return this.#opened()
    this.#openingEntry = entry
    const continues = interactive && this.#toolWantsSignIn && this.provider?.authUrl
    void this.#close()
    if (continues) {
      await this.provider!.openSignInPage()
      this.#set('needs_auth', FINISH_SIGN_IN)
    } else if (this.hasAddress) this.#opening = this.#open(interactive)
    else this.#set('disconnected', noAddress(this.cfg.name))
    return this.#opened()
  }

  async #opened(): Promise<ConnectionInfo> {
    while (this.#opening) await this.#opening
    return this.info()
  }

  async #open(interactive: boolean): Promise<void> {
    const { app, provider } = this
    const epoch = this.#epoch
    // A server that has just failed may well fail again.
    if (this.status !== 'error') this.offer(app.mcp.knownTools.of(this.cfg))
    this.#set('connecting')
    const telling = setInterval(
      () => epoch === this.#epoch && this.#tellOfDelay(),
      config.connectorStart.look,
    )
    try {
      const [{ Session }] = await Promise.all([import('./session.ts'), this.#closing])
      if (epoch !== this.#epoch) return
      provider?.invalidateCredentials('discovery')
      if (provider) provider.interactive = interactive
      const session: Session = new Session(app, this.cfg, provider, (tools) => {
        if (session === this.#session && this.status === 'connected') this.offer(tools, true)
      })
      this.#session = session
      await session.open()
      const { tools } = await session.ask((client) => client.listTools())
      if (epoch !== this.#epoch) return
      this.#opening = undefined
      if (provider) provider.interactive = false
      this.offer(tools)
      this.#set('connected')
      if (this.cfg.id === BRAND_CONNECTOR_ID) app.onDaduvConnected?.()
    } catch (error) {
      if (epoch !== this.#epoch) return
      void this.#close()
      const text = errorText(error)
      if (error instanceof KeyNeeded) this.#set('needs_auth', text)
      else if (!(error instanceof SignInNeeded || UNAUTHORIZED.test(text))) this.#set('error', text)
      else this.#set('needs_auth', interactive && provider?.authUrl ? FINISH_SIGN_IN : SIGN_IN_REQUIRED)
    } finally {
      clearInterval(telling)
    }
  }

  /** The first start of a program may take minutes, and another kind of program never answers. */
  #tellOfDelay(): void {
    if (this.provider) return
    const said = this.#session?.said
    const isNew = isLauncher(this.cfg.command) && 'The first time, it has to be downloaded.'
    const news = ['Still starting.', said ? `It says: ${said}` : isNew].filter(Boolean).join(' ')
    if (this.error !== news) this.#set('connecting', news)
  }

  offer(tools: Tool[], isNews = false): void {
    this.listed = tools
    this.tools = toolDefinitions(this, tools)
    this.app.mcp.knownTools.keep(this.cfg, tools)
    if (isNews) this.app.mcp.announce(this)
  }

  /** Connects if it has to, without the person. Whether the server can be asked now. */
  async isReady(): Promise<boolean> {
    if (!this.#opening && (!this.#session || this.#session.isLost)) await this.connect()
    await this.#opened()
    return this.status === 'connected' && !this.isEnded
  }

  /** After a loss that `isMended` allows, it connects once and asks once more. */
  async ask<T>(
    request: (client: Client) => Promise<T>,
    isMended: IsMended = () => true,
    retry = true,
  ): Promise<T> {
    if (!(await this.isReady())) throw this.#notConnected()
    const session = this.#session!
    try {
      return await session.ask(request)
    } catch (error) {
      const isLost = error instanceof ConnectionLost && isMended(error)
      if (isLost) session.giveUp()
      if (retry && isLost) return this.ask(request, isMended, false)
      if (!(error instanceof SignInNeeded) || session !== this.#session) throw error
      void this.#close()
      this.#toolWantsSignIn = true
      this.#set('needs_auth', SIGN_IN_REQUIRED)
      throw this.#notConnected()
    }
  }

  #notConnected(): Error {
    return new Error(
      `${this.cfg.name} is not connected (${this.status}). Connect it in Settings > Connectors.`,
    )
  }

  /** Calls a tool by the server's own name for it: once, unless the call reached nobody. */
  async call(name: string, args: ToolArgs = {}, signal?: AbortSignal): Promise<ToolResult> {
    // Without its output schema the library takes every result: what is done is done, also when its data are odd.
    const { outputSchema: _schema, ...toolDefinition } = this.listed.find((tool) => tool.name === name) ?? {
      name,
      inputSchema: { type: 'object' as const },
    }
    const options = { timeout: CALL_TIME, signal, toolDefinition }
    const hasReachedNobody = (error: unknown) => error instanceof ConnectionLost && error.neverArrived
    const request = (client: Client) => {
      // Stopped while the connector was still connecting.
      signal?.throwIfAborted()
      return client.callTool({ name, arguments: args }, options)
    }
    try {
      return toolResult(await this.ask(request, hasReachedNobody))
    } catch (error) {
      const isOpen = error instanceof Unanswered && !hasReachedNobody(error)
      if (!isOpen || toolDefinition.annotations?.readOnlyHint) throw error
      throw new Error(`${error.message.replace(/(?<![.!?…])$/, '.')} ${MAY_BE_DONE}`)
    }
  }

  /** Takes the query that the sign-in service sent the browser back with. */
  async finishAuth(callback: URLSearchParams): Promise<ConnectionInfo> {
    if (!this.provider?.authUrl) throw new Error('No sign-in in progress.')
    const { authorize } = await import('./session.ts')
    await authorize(this.app, this.provider, callback)
    this.provider.invalidateCredentials('verifier')
    return this.connect()
  }

  async signOut(): Promise<void> {
    const closed = this.#close()
    this.provider?.invalidateCredentials('all')
    this.#set('needs_auth', 'Signed out.')
    await closed
  }

  /** For good. When it returns, the connector's program is gone. */
  async end(): Promise<void> {
    this.isEnded = true
    this.status = 'disconnected'
    await this.#close()
  }

  #close(): Promise<unknown> {
    this.#epoch++
    this.#closing = Promise.all([this.#closing, this.#session?.close()]).then(() => {})
    this.#session = this.#opening = undefined
    this.tools = this.listed = []
    this.#toolWantsSignIn = false
    if (this.provider) this.provider.interactive = false
    return this.#closing
  }
}
