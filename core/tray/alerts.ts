/** Which events are worth a notice, and what it says. */
import { type AgentStatus, isReconciler } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { ServerEvent, ServerEvents } from '../../common/events.ts'
import { plainLine } from '../../common/markdown.ts'
import { isUnderWay, type MediaJob } from '../../common/media/jobs.ts'
import { askedName } from '../../common/pc-tools.ts'
import { cutEnd } from '../../common/text.ts'
import {
  isBackgroundNote,
  MAX_NOTICE_BODY,
  type NoticeKind,
  type TrayNotification,
} from '../../common/tray.ts'
import { IS_WIN } from '../system/platform.ts'

export interface Alert {
  /** What has happened once is told once. */
  key: string
  kind: NoticeKind
  title: string
  text?: string | null
  owner?: string | null
  chatId?: string | null
  agentId?: string | null
  approvalId?: string
}

const AGENT_ENDS: Partial<Record<AgentStatus, [ofAgent: string, ofSwarm: string]>> = {
  done: ['Agent finished', 'Swarm reconciled'],
  error: ['Agent failed', 'Swarm failed'],
  stopped: ['Agent stopped', 'Swarm stopped'],
}

export function alertOf(app: App, { type, data }: ServerEvent): Alert | undefined {
  if (type === 'msg.done') return answerAlert(app, data)
  if (type === 'agent.status') return agentAlert(app, data)
  if (type === 'approval.request') return approvalAlert(data)
  if (type === 'chat.message') return noteAlert(app, data)
}

/** The system keeps its notices, and shows them on a locked screen: nothing of a private chat goes into one. */
const unlessPrivate = (app: App, chatId: string | null, text: string | null | undefined) =>
  app.store.leavesNoTrace(chatId) ? '' : text

function answerAlert(
  app: App,
  { chatId, msgId, status, error }: ServerEvents['msg.done'],
): Alert | undefined {
  const of = { chatId, owner: app.store.chatOwner(chatId) }
  if (status === 'done')
    return { ...of, key: `chat:${msgId}`, kind: 'finished', title: 'Chat answer finished' }
  if (status !== 'error') return
  const text = unlessPrivate(app, chatId, error)
  return { ...of, key: `chat:${msgId}:error`, kind: 'error', title: 'Chat answer failed', text }
}

function agentAlert(app: App, { agentId, status, error }: ServerEvents['agent.status']): Alert | undefined {
  const agent = app.agents.get(agentId)
  const titles = AGENT_ENDS[status]
  if (!agent || !titles) return
  const merges = isReconciler(agent)
  // A swarm of hundreds speaks only through its reconciler.
  if (agent.swarmId && !merges) return
  const title = titles[merges ? 1 : 0]
  const name = merges ? agent.swarmName || agent.name || 'Swarm' : agent.name || 'Agent'
  return {
    key: `agent:${agentId}:${status}`,
    kind: status === 'done' ? 'finished' : 'error',
    title: agent.private ? title : `${title}: ${name}`,
    text: agent.private ? '' : error || agent.error || agent.result || agent.task,
    owner: agent.owner,
    agentId,
  }
}

const approvalAlert = ({ id, tool, chatId, agentId, owner }: ServerEvents['approval.request']): Alert => ({
  key: `approval:${id}`,
  kind: 'approval',
  title: 'Needs approval',
  text: tool ? `Allow ${askedName(tool, IS_WIN)}?` : 'An action is waiting for your approval.',
  approvalId: id,
  chatId,
  agentId,
  owner,
})

function noteAlert(app: App, { chatId, message }: ServerEvents['chat.message']): Alert | undefined {
  if (message.role !== 'assistant' || !isBackgroundNote(message)) return
  const [first] = message.parts
  const text = unlessPrivate(app, chatId, first?.type === 'text' ? first.text : '')
  return {
    key: `msg:${message.id}`,
    kind: message.failed ? 'error' : 'finished',
    title: message.failed ? 'Swarm failed' : 'Swarm finished',
    text,
    owner: app.store.chatOwner(chatId),
    chatId,
  }
}

/** Gives the alerts of each list of media jobs: one for a job that was seen before, and has ended since. */
export function mediaAlerts(app: App): (jobs: MediaJob[]) => Alert[] {
  const statuses = new Map<string, MediaJob['status']>()
  return (jobs) =>
    jobs.flatMap((job) => {
      const { id, status, chatId, owner } = job
      const before = statuses.get(id) ?? status
      statuses.set(id, status)
      if (before === status || isUnderWay(job)) return []
      const isDone = status === 'done'
      const title = `${job.kind === 'video' ? 'Video' : 'Photo'} ${isDone ? 'finished' : 'failed'}`
      const text = unlessPrivate(app, chatId, job.error || job.label)
      return { key: `media:${id}:${status}`, kind: isDone ? 'finished' : 'error', title, text, owner, chatId }
    })
}

export function makeNotification(alert: Alert): TrayNotification {
  const { kind, title, text, owner, chatId, agentId, approvalId } = alert
  return {
    title,
    body: cutEnd(plainLine(text ?? ''), MAX_NOTICE_BODY),
    kind,
    owner: owner ?? null,
    data: { kind, ...(chatId && { chatId }), ...(agentId && { agentId }), ...(approvalId && { approvalId }) },
  }
}
