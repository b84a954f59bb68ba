import type { Checkpoint } from '../chats/chats.ts'
import type { CitationSource } from '../chats/citations.ts'
import type { Attachment, ComingRetry, MessagePart, ToolPart } from '../chats/messages.ts'
import type { FileMeta } from '../files.ts'
import type { ModelRef, ReasoningEffort, Usage } from '../models/models.ts'
import type { RecoveryCard } from '../recovery.ts'
import { truncate } from '../text.ts'
import type { SwarmJob } from './swarm.ts'

/** The tool groups that an agent may be given. */
export const AGENT_TOOL_CATEGORIES = [
  'web',
  'browser',
  'pc',
  'cloudflare',
  'github',
  'daduv',
  'mcp',
  'memory',
  'signups',
  'sheet',
] as const

/** Groups whose tools act on the host's PC or in its browser. */
export const HOST_ONLY_GROUPS: readonly string[] = ['pc', 'browser', 'signups']

export type AgentToolGroup = (typeof AGENT_TOOL_CATEGORIES)[number]
/** A `waiting` agent waits for an approval. */
export type AgentStatus = 'queued' | 'running' | 'waiting' | 'done' | 'error' | 'stopped' | 'interrupted'
export type AgentRole = 'worker' | 'reconciler' | 'reconciler-group'
export type AgentCreator = 'assistant' | 'user' | 'schedule' | 'headless' | 'workflow'

/** One task that a model carries out with tools, apart from any chat. */
export interface Agent {
  id: string
  name: string
  task: string
  model: ModelRef
  tools: AgentToolGroup[]
  /** Exact tool names in place of the groups; an empty list means no tools. */
  allow: string[] | null
  /** Null stands for what the settings say when the agent runs. */
  maxSteps: number | null
  attachments: FileMeta[]
  reasoningEffort: ReasoningEffort
  status: AgentStatus
  createdAt: number
  /** Orders agents that were made in the same millisecond. */
  serial?: number
  /** When the first run began. */
  startedAt: number | null
  endedAt: number | null
  /** The transcript; the first part is the task. */
  parts: MessagePart[]
  /** What all runs together have used. */
  usage: Usage | null
  /** The final answer of the last run. */
  result: string | null
  error: string | null
  parentChatId: string | null
  createdBy: AgentCreator
  swarmId: string | null
  swarmName: string | null
  role: AgentRole
  /** What the planner gave the agent: a topic, and its own assignment there. */
  area: string | null
  focus: string | null
  owner?: string
  /** The waiting action that started the agent. */
  outboxId?: string
  autoApprove?: true
  headless?: true
  /** The agent comes from a private chat and is never written to disk. */
  private?: true
  /** Doing the task twice would do harm: a restart ends the agent for good. */
  noResume?: true
  /** The agent works for a fan-out or a study, which takes the result: the chat does not wait for it. */
  staged?: true
  /** The agent's chat has ordered its report, and has not had it yet. */
  untold?: true
  /** A restart cut the agent off, and it is about to go on. */
  resume?: true
  recovery?: RecoveryCard
  /** The run's latest retry, whose time may have passed. */
  retry?: ComingRetry
  checkpoints?: Checkpoint[]
  /** What the steps have read, numbered over all runs. */
  sources?: CitationSource[]
  /** Another agent has the task since. */
  retried?: true
  /** A swarm's first member keeps the job that has ended, for when the person has more done there. */
  endedJob?: SwarmJob
  /** The number of the last steering note that the agent has received. */
  _steeringSeen?: number
}

/** What an agent was told: its task, a follow-up, or that the program restarted. */
export interface UserPart {
  type: 'user'
  text: string
  attachments?: Attachment[]
  startedAt?: number
  endedAt?: number
}

/** One model call of an agent. It stands behind the text and reasoning that the call wrote. */
export interface ModelPart {
  type: 'model'
  id: string
  name: string
  label: string
  status: 'done'
  startedAt: number
  endedAt: number
  step: number
  usage: Pick<Usage, 'prompt' | 'completion' | 'reasoning' | 'cost'> | null
}

/** The reply of `GET /api/agent-stats`. */
export interface AgentLoad {
  running: number
  queued: number
  modelRequestsInFlight: number
  modelRequestsWaiting: number
  retries: number
  heapMB: number
  heapLimitMB: number
  rssMB: number
  heldForMemory: number
}

type WithStatus = Pick<Agent, 'status'>

export const isActive = ({ status }: WithStatus) =>
  status === 'queued' || status === 'running' || status === 'waiting'

/** Active, or about to be again after a restart. */
export const isWorking = (agent: Pick<Agent, 'status' | 'resume'>) => isActive(agent) || !!agent.resume

/** Whether an agent ended without an answer. */
export const isStraggler = ({ status }: WithStatus) =>
  status === 'error' || status === 'stopped' || status === 'interrupted'

export const isReconciler = ({ role }: { role?: string }) => !!role?.startsWith('reconciler')

/** Sorts agents in the order in which they were made. */
export const oldestFirst = (a: Agent, b: Agent) =>
  a.createdAt - b.createdAt || (a.serial ?? 0) - (b.serial ?? 0)

const LIGHT_TEXT = 3000
const LIGHT_ARGUMENT = 300

/** An agent for lists of thousands: without streamed texts and tool results, and with only the ends of what is long. */
export function lightAgent(agent: Agent): Agent {
  return {
    ...agent,
    task: truncate(agent.task, LIGHT_TEXT),
    result: lightResult(agent.result),
    parts: agent.parts.map(lightPart),
    sources: undefined,
    endedJob: undefined,
  }
}

export const lightResult = (result: Agent['result']) => result && truncate(result, LIGHT_TEXT)

/** What a step found stands in its sources at length, and only the open agent shows it. */
export const withoutSources = (meta: ToolPart['meta']) => meta && { ...meta, sources: undefined }

function lightPart(part: MessagePart): MessagePart {
  if (part.type === 'user') {
    return { type: 'user', text: truncate(part.text, LIGHT_TEXT), attachments: part.attachments }
  }
  if (part.type !== 'tool') return { type: part.type, text: '' } as MessagePart
  const { type, id, name, label, status, startedAt, endedAt, args, meta } = part
  return {
    type,
    id,
    name,
    label,
    status,
    startedAt,
    endedAt,
    args: cutTexts(args),
    meta: withoutSources(meta),
  }
}

export function cutTexts<T>(value: T): T {
  if (typeof value === 'string') return value.slice(0, LIGHT_ARGUMENT) as T
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(cutTexts) as T
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, cutTexts(inner)])) as T
}
