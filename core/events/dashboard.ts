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

/** Tells the dashboard when to look again, so that it need not know every feature's events. */
export function keepDashboardFresh(events: EventHub): void {
  events.listen((type) => {
    if (CHANGES.has(type)) events.emit('dashboard.update', { type, at: Date.now() })
  })
}
