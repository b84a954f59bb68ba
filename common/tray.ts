import type { ApprovalRequest } from './approvals.ts'

export type NoticeKind = 'finished' | 'error' | 'approval'

/** What a clicked notice or a tray item wants to be shown. */
export type OpenTarget = {
  kind?: NoticeKind
  chatId?: string
  agentId?: string
  approvalId?: string
}

/** Tells the person of something while they are away from the window. */
export interface TrayNotification {
  title: string
  /** What the notice says, in one line. */
  body: string
  kind: NoticeKind
  /** The web user whose work it is; null for the host's own. */
  owner: string | null
  data: OpenTarget
}

export interface TraySnapshot {
  /** How many answers, agents and media jobs are under way. */
  working: number
  /** Open approvals and waiting agents: an agent that asks counts twice. */
  waiting: number
  badge: number
  tooltip: string
  summary: string
  /** The last notice of something that finished or failed. */
  latestFinished: TrayNotification | null
  /** The oldest open approval. */
  nextApproval: Pick<ApprovalRequest, 'id' | 'tool' | 'chatId' | 'agentId'> | null
}

type Counts = Pick<TraySnapshot, 'working' | 'waiting' | 'latestFinished' | 'nextApproval'>

export function traySnapshot(counts: Partial<Counts> = {}): TraySnapshot {
  const { working = 0, waiting = 0, latestFinished = null, nextApproval = null } = counts
  return {
    working,
    waiting,
    badge: waiting,
    tooltip: `Brennic AI: ${working} working, ${waiting} waiting`,
    summary: `${working} working · ${waiting} waiting`,
    latestFinished,
    nextApproval,
  }
}

const SWITCHES = { finished: 'finished', error: 'errors', approval: 'approval' } as const

/** Whether the setting `notifications`, whatever it holds, lets a kind through: only false switches it off. */
export function kindEnabled(switches: unknown, kind: NoticeKind): boolean {
  const saved = (switches ?? {}) as Record<string, unknown>
  return saved.enabled !== false && saved[SWITCHES[kind]] !== false
}

export const MAX_NOTICE_BODY = 140

/** Features whose background work ends with a message in a chat. */
export const isBackgroundNote = ({ source = '' }: { source?: string }): boolean =>
  ['swarm', 'fan-out', 'focus-group', 'tournament'].includes(source)
