import { isActive } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { EventName, ServerEvent } from '../../common/events.ts'
import { isUnderWay } from '../../common/media/jobs.ts'
import { kindEnabled, type TrayNotification, type TraySnapshot, traySnapshot } from '../../common/tray.ts'
import { type Alert, alertOf, makeNotification, mediaAlerts } from './alerts.ts'
import { SeenTracker } from './seen-tracker.ts'

/** Milliseconds for which changes are gathered: a swarm makes thousands in a second. */
const REFRESH_AFTER = 300
const MAX_SEEN = 500

/** What the tray counts changes with these. */
const CHANGES = new Set<EventName>([
  'chat.busy',
  'agent.created',
  'agent.status',
  'agent.removed',
  'approval.request',
  'approval.resolved',
  'media.jobs',
])

/** Tells the person who is away from the window what has ended or needs them, and keeps the tray's counts. */
export class Notifier {
  #app: App
  #seen = new SeenTracker(MAX_SEEN)
  #mediaAlerts: ReturnType<typeof mediaAlerts>
  #latestFinished: TrayNotification | null = null
  #timer?: NodeJS.Timeout

  constructor(app: App) {
    this.#app = app
    this.#mediaAlerts = mediaAlerts(app)
  }

  start(): void {
    this.#app.events.listen((type, data) => guarded(() => this.#handle({ type, data } as ServerEvent)))
    this.#scheduleTray()
  }

  snapshot(): TraySnapshot {
    const { chats, agents, approvals, mediaJobs } = this.#app
    let working = chats.active.size + (mediaJobs?.snapshot().jobs.filter(isUnderWay).length ?? 0)
    let waiting = approvals.open.size
    for (const agent of agents.agents.values()) {
      if (isActive(agent)) working++
      if (agent.status === 'waiting') waiting++
    }
    const [oldest] = approvals.list()
    const nextApproval = oldest && {
      id: oldest.id,
      tool: oldest.tool,
      chatId: oldest.chatId,
      agentId: oldest.agentId,
    }
    return traySnapshot({ working, waiting, latestFinished: this.#latestFinished, nextApproval })
  }

  #handle(event: ServerEvent): void {
    if (CHANGES.has(event.type)) this.#scheduleTray()
    const alerts =
      event.type === 'media.jobs' ? this.#mediaAlerts(event.data.jobs) : [alertOf(this.#app, event)]
    for (const alert of alerts) if (alert) this.#raise(alert)
  }

  #raise(alert: Alert): void {
    const { bridge, store, events, quickAsk } = this.#app
    const { kind, key } = alert
    const isSeen = quickAsk.shows(alert.chatId) || guarded(() => bridge.isWindowActive?.())
    if (!kindEnabled(store.settings.notifications, kind) || isSeen || !this.#seen.check(key)) return

    const notice = makeNotification(alert)
    if (kind !== 'approval') this.#latestFinished = notice
    this.#scheduleTray()
    if (guarded(() => bridge.notify?.(notice)) === true) return
    const text = notice.body ? `${notice.title}: ${notice.body}` : notice.title
    events.emit('toast', { kind: kind === 'error' ? 'bad' : 'info', text })
  }

  #scheduleTray(): void {
    this.#timer ??= setTimeout(() => guarded(() => this.#refreshTray()), REFRESH_AFTER).unref()
  }

  #refreshTray(): void {
    this.#timer = undefined
    const { bridge, events } = this.#app
    const snapshot = this.snapshot()
    guarded(() => bridge.updateTray?.(snapshot))
    events.emit('tray.update', snapshot)
  }
}

/** A failure here must not reach the work that is being told of. */
function guarded<T>(step: () => T): T | undefined {
  try {
    return step()
  } catch (error) {
    console.error('A tray alert failed:', error)
  }
}
