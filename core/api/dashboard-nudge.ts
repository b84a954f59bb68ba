import type { EventName } from '../../common/events.ts'
import type { EventHub } from '../events/hub.ts'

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

export function nudgeDashboard(events: EventHub): void {
  const emit = events.emit.bind(events)
  events.emit = (type, payload) => {
    emit(type, payload)
    if (CHANGES.has(type satisfies EventName)) emit('dashboard.update', { type, at: Date.now() })
  }
}
