import type { EventName } from '../../common/events.ts'
import type { EventHub } from './hub.ts'

/** What the home dashboard shows changes with these. */
const CHANGES = new Set<string>([
  'agent.created',
  'agent.status',
  'agent.part',
  'agent.removed',
  'media.jobs',
  'tournament',
  'approval.request',
  'approval.resolved',
  'chat.message',
  'chat.meta',
])

/** Milliseconds for which the changes of agents are gathered: a swarm makes thousands in a second. */
const AGENTS_EVERY = 500

/** Tells the dashboard when to look again, so that it need not know every feature's events. */
export function keepDashboardFresh(events: EventHub): void {
  const tell = (type: EventName) => events.emit('dashboard.update', { type, at: Date.now() })
  let timer: NodeJS.Timeout | undefined
  let untold: EventName | undefined
  const tellOfAgents = () => {
    const type = untold
    untold = undefined
    timer = type && setTimeout(tellOfAgents, AGENTS_EVERY).unref()
    if (type) tell(type)
  }

  events.listen((type) => {
    if (!CHANGES.has(type)) return
    if (!type.startsWith('agent.')) return tell(type)
    untold = type
    if (!timer) tellOfAgents()
  })
}
