import type { App } from '../../common/app.ts'
import {
  type ConnectionInfo,
  type InstallResult,
  isNamedIn,
  type McpHealthRecord,
  type McpProbeResult,
  type McpStatus,
} from '../../common/connectors.ts'
import { StatusError } from '../../common/errors.ts'
import { isRecord } from '../../common/records.ts'
import { withTimeout } from '../../common/time.ts'
import type { ToolDefinition } from '../../common/tools.ts'
import { originOf } from '../store/connector-keys.ts'
import { watchNetwork } from '../system/network.ts'
import { catalogTool } from './catalog-tool.ts'
import { Connection } from './connection.ts'
import { classifyFailure } from './failures.ts'
import { probe, startHealthPings, statusOf } from './health.ts'
import { installFromCatalog } from './install.ts'
import { KnownTools } from './known-tools.ts'
import { bringMemory } from './memory-file.ts'

const PROBE_TIMEOUT_MS = 15_000
/** How long work that begins with the program waits for connectors whose tools nobody knows yet. */
const START_TIME = 20_000

/** Keeps one connection for every connector of the settings. */
export class McpManager {
  readonly app: App
  readonly conns = new Map<string, Connection>()
  readonly knownTools: KnownTools
  /** Programs of removed connectors that have yet to end. */
  #ending = new Set<Promise<void>>()
  #stopHealthPings?: () => void
  #networkWatch?: NodeJS.Timeout
  #isStopped = false
  /** While connectors connect whose tools nobody knows yet. Whatever needs them begins when it settles. */
  starting?: Promise<unknown>
  #unknown = new Map<Connection, Promise<unknown>>()

  constructor(app: App) {
    this.app = app
    this.knownTools = new KnownTools(app.store)
  }

  /** Brings the connections in line with the settings. It connects none: a change counts from the next connect. */
  sync(): void {
    const { store, tenant } = this.app
    if (this.#isStopped) return
    // An organisation's command would run on this PC.
    const allowed = store.settings.mcpServers.filter(({ type }) => !tenant || type === 'http')
    const entries = new Map(allowed.map((entry) => [entry.id, entry]))
    for (const [id, connection] of this.conns) {
      const entry = entries.get(id)
      if (entry && originOf(entry) === connection.origin) connection.cfg = entry
      else this.#drop(connection)
    }
    for (const [id, entry] of entries) {
      if (this.conns.has(id)) continue
      bringMemory(store, entry)
      this.conns.set(id, new Connection(this.app, entry))
    }
  }

  #drop(connection: Connection): void {
    this.conns.delete(connection.cfg.id)
    const ended = connection.end().finally(() => this.#ending.delete(ended))
    this.#ending.add(ended)
  }

  async startAll(): Promise<void> {
    this.sync()
    this.#stopHealthPings ??= startHealthPings(this)
    this.#networkWatch ??= watchNetwork(this.app.bridge, () => this.#retryUnreached())
    const starting = [...this.conns.values()].filter(({ startsByItself }) => startsByItself)
    const started = starting.map((connection) => [connection, connection.connect()] as const)
    // Nobody waits for one that has failed before the program was ended, and has never been well.
    const isUnknown = ({ cfg, tools }: Connection) =>
      !tools.length && !this.healthMap()[cfg.id]?.consecutiveFailures
    this.#unknown = new Map(started.filter(([connection]) => isUnknown(connection)))
    if (this.#unknown.size)
      this.starting = withTimeout(Promise.all(this.#unknown.values()), START_TIME)
        .catch(() => {})
        .finally(() => {
          this.starting = undefined
          this.#unknown.clear()
        })
    await Promise.all(started.map(([, connected]) => connected))
  }

  /** Only a question about a connector whose tools nobody knows yet has to wait for it. */
  async toolsFor(question: string): Promise<void> {
    const asked = [...this.#unknown].filter(([{ cfg }]) =>
      [cfg.id, cfg.name].some((name) => isNamedIn(question, name)),
    )
    if (asked.length)
      await Promise.race([this.starting, Promise.all(asked.map(([, connected]) => connected))])
  }

  /** What could not be reached or downloaded without a network need not wait for the next round of probes. */
  #retryUnreached(): void {
    for (const connection of this.conns.values()) {
      const { startsByItself, status, error } = connection
      const mayBeMended = ['network', 'timeout'].includes(classifyFailure(error ?? ''))
      if (startsByItself && status === 'error' && mayBeMended) void connection.connect()
    }
  }

  async stop(): Promise<void> {
    this.#isStopped = true
    this.#stopHealthPings?.()
    clearInterval(this.#networkWatch)
    for (const connection of this.conns.values()) this.#drop(connection)
    await Promise.all(this.#ending)
  }

  status(): McpStatus[] {
    this.sync()
    return [...this.conns.values()].map((connection) => statusOf(this, connection))
  }

  announce(connection: Connection): void {
    if (!connection.isEnded) this.app.events.emit('mcp.status', statusOf(this, connection))
  }

  /** The tools of this moment. Providers refuse a list in which a name stands twice, so the first one stays. */
  tools(): ToolDefinition[] {
    const tools = [catalogTool, ...[...this.conns.values()].flatMap(({ tools }) => tools)]
    return [...Map.groupBy(tools, ({ name }) => name).values()].map(([first]) => first)
  }

  healthMap(): Record<string, McpHealthRecord> {
    const { mcpHealth } = this.app.store.settings
    return isRecord(mcpHealth) ? mcpHealth : {}
  }

  probe(id: string, { timeoutMs = PROBE_TIMEOUT_MS } = {}): Promise<McpProbeResult> {
    this.sync()
    return probe(this, id, timeoutMs)
  }

  installFromCatalog(catalogId: string, key?: string): Promise<InstallResult> {
    return installFromCatalog(this, catalogId, key)
  }

  async connect(id: string, interactive = true): Promise<ConnectionInfo> {
    this.sync()
    const connection = this.conns.get(id)
    if (!connection) throw new StatusError(404, `No connector ${id}`)
    return this.#recovered(await connection.connect(interactive))
  }

  /** Finishes a sign-in. Its state takes the place of the launch token, and works once. */
  async handleCallback(query: URLSearchParams): Promise<{ id: string; info: ConnectionInfo }> {
    const state = query.get('state')
    const connection = [...this.conns.values()].find(
      ({ provider }) => state && provider?.pendingState === state,
    )
    if (!connection) throw new Error('This sign-in link is unknown or expired. Start again from Brennic AI.')
    connection.provider!.pendingState = null
    if (!query.get('code'))
      throw new Error(
        query.get('error_description') || query.get('error') || 'No authorization code returned.',
      )
    return { id: connection.cfg.id, info: await this.#recovered(await connection.finishAuth(query)) }
  }

  /** What the person has just mended should not look ill until the next round of probes. */
  async #recovered(info: ConnectionInfo): Promise<ConnectionInfo> {
    if (info.status === 'connected' && this.healthMap()[info.id]?.consecutiveFailures)
      await this.probe(info.id)
    return info
  }

  async signOut(id: string): Promise<void> {
    await this.conns.get(id)?.signOut()
  }

  /** Empty without a sign-in. */
  accessToken(id: string): string {
    return this.conns.get(id)?.provider?.tokens()?.access_token ?? ''
  }

  /** Never opens a browser. */
  async refreshAccessToken(id: string): Promise<string> {
    this.sync()
    const connection = this.conns.get(id)
    if (!connection?.provider) throw new Error(`There is no ${id} connector.`)
    const { provider, cfg } = connection
    const { authorize } = await import('./session.ts')
    const isFresh = provider.tokens()?.refresh_token && (await authorize(this.app, provider))
    if (!isFresh) throw new Error(`${cfg.name} needs you to sign in again (Settings, Connectors).`)
    return this.accessToken(id)
  }
}
