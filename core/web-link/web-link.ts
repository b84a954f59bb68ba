import { hostname } from 'node:os'
import type { WebSocket } from 'ws'
import type { App } from '../../common/app.ts'
import { type LinkState, PAUSES, type Pause, type WebLinkStatus } from '../../common/web-link.ts'
import { config } from '../config.ts'
import { watchNetwork } from '../system/network.ts'
import { stopCalls } from './calls.ts'
import { connect, isAlive } from './connection.ts'
import { endLinking, type LinkingFlow, startLinking, unlink } from './linking.ts'
import { LINK_SECRET, linkSettings, linkUrl, saveLink } from './settings.ts'

const NORMAL_CLOSE = 1000
const JITTER = 0.2

/** "Link this PC": one outgoing connection to the web app, over which the person's web chats use this PC's tools. */
export class WebLink {
  app: App
  state: LinkState = 'off'
  message: string | null = null
  socket?: WebSocket
  /** Goes up whenever a connection is begun or given up. A step that finds it changed after a wait is too late. */
  generation = 0
  retries = 0
  /** The web app refused the connector's token: the next try gets a fresh one. */
  refreshNext = false
  /** What stops each running call, by its id. */
  calls = new Map<string, AbortController>()
  flow?: LinkingFlow
  retryTimer?: NodeJS.Timeout
  #networkWatch: NodeJS.Timeout
  #isClosed = false

  constructor(app: App) {
    this.app = app
    this.#networkWatch = watchNetwork(app.bridge, () => void this.checkConnection())
  }

  status(): WebLinkStatus {
    const { app, state, message } = this
    const link = linkSettings(app)
    const { email = null, name = null, org = null, orgName = null, linkedAt = null } = link
    return {
      enabled: !!link.enabled,
      linked: state === 'linked',
      state,
      message,
      linking: !!this.flow,
      email,
      name,
      org,
      orgName,
      device: link.device || hostname(),
      linkedAt,
      deviceToken: !!app.store.getSecret(LINK_SECRET),
      webApprovals: link.webApprovals !== false,
      deployed: !!linkUrl(app),
      keyring: !!app.store.crypt,
    }
  }

  /** Sets the state and tells the interface. */
  show(state: LinkState, message: string | null = null): void {
    this.state = state
    this.message = message
    this.app.events.emit('weblink', this.status())
  }

  get isWanted(): boolean {
    const { enabled, paused } = linkSettings(this.app)
    return enabled && !paused && !!linkUrl(this.app) && !this.#isClosed
  }

  /** Makes the connection follow the settings. */
  sync(): void {
    const { paused } = linkSettings(this.app)
    if (paused) this.halt(paused, PAUSES[paused])
    else if (!this.isWanted) this.halt('off')
    else if (!this.socket && !this.retryTimer && this.state !== 'connecting') void connect(this)
  }

  /**
   * After sleep or on another network the old connection may be dead without knowing it. A living one stays, with
   * the calls that run over it: a screen is unlocked and a container started in the middle of them.
   */
  async checkConnection(): Promise<void> {
    if (!this.isWanted) return
    const { generation, socket } = this
    if (socket && (await isAlive(socket))) return
    if (generation !== this.generation) return
    this.#drop('Reconnecting')
    void connect(this)
  }

  retryLater(why: string): void {
    const { first, longest } = config.linkRetry
    const delay = Math.min(longest, first * 2 ** this.retries++) * (1 + JITTER * (2 * Math.random() - 1))
    this.retryTimer = setTimeout(connect, Math.round(delay), this)
    this.show('waiting', why)
  }

  /** Stays down, also after a restart, until the person links this PC again. */
  pause(reason: Pause): void {
    saveLink(this.app, { paused: reason })
    this.halt(reason, PAUSES[reason])
  }

  halt(state: LinkState, message: string | null = null): void {
    this.#drop('Stopped')
    this.show(state, message)
  }

  #drop(reason: string): void {
    this.generation++
    clearTimeout(this.retryTimer)
    this.socket?.close(NORMAL_CLOSE, reason)
    this.retryTimer = this.socket = undefined
    this.retries = 0
    stopCalls(this)
  }

  setWebApprovals(on: boolean): WebLinkStatus {
    saveLink(this.app, { webApprovals: on })
    this.show(this.state, this.message)
    return this.status()
  }

  /** Returns once the browser has been asked; the outcome comes as `weblink` events. */
  startLinking(): Promise<{ started: true; url: string }> {
    return startLinking(this)
  }

  async unlink(): Promise<WebLinkStatus> {
    await unlink(this)
    return this.status()
  }

  /** For a quit. */
  close(): void {
    this.#isClosed = true
    clearInterval(this.#networkWatch)
    endLinking(this)
    this.halt('off')
  }
}
