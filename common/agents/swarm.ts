import type { ComingRetry } from '../chats/messages.ts'
import { type Agent, type AgentCreator, type AgentStatus, isActive, isReconciler } from './agent.ts'

/** The most members of a swarm: nothing else bounds the memory that it takes. */
export const MAX_SWARM = 20_000
export const MAX_STEERING_NOTE = 2000
export const MAX_EXTRA_TASK = 4000
export const MAX_INSTRUCTIONS = 8000

export type SwarmAction =
  'pause' | 'resume' | 'steer' | 'add_worker' | 'retry_stragglers' | 'set_instructions'

interface SteeringNote {
  /** Counts up over all notes of the swarm, also those that are no longer kept. */
  number: number
  note: string
  at: number
  by: string
}

export interface SwarmActivity {
  action: SwarmAction
  at: number
  by: string
  note: string
}

/** What is still to be done for a swarm, and how it has been steered. */
export interface SwarmJob {
  name: string
  /** The reports are merged when the workers have finished. */
  reconcile: boolean
  instructions: string
  parentChatId?: string | null
  /** Absent when only a control made the job: nobody waits for its answer. */
  createdBy?: AgentCreator
  startedAt: number
  owner?: string
  /** Where the reports go in place of the Downloads folder; null saves none. */
  exportDir?: string | null
  /** False asks for a toast in place of the note in the chat. */
  notify?: boolean
  /** Members that are queued do not start. */
  paused?: boolean
  pausedAt?: number | null
  /** The last 20 notes and the last 20 activities, oldest first. */
  steeringNotes?: SteeringNote[]
  activity?: SwarmActivity[]
  /** How many workers there are, once one has been added. */
  count?: number
  /** The person replaced the instructions: theirs win in every merge. */
  instructionsEdited?: true
  instructionsAt?: number
  /** The swarm's agents are still being written; none of them has started. */
  launching?: true
}

/** The reply of `POST /api/swarms`. */
export interface SwarmStarted {
  swarmId: string
  swarmName: string
  count: number
}

export type StatusCounts = Partial<Record<AgentStatus, number>>

/** The reply of `GET /api/swarms/:id/summary`. */
export interface SwarmSummary {
  name?: string
  workers: number
  /** How many workers are in which status; `merges` counts the agents that merge groups. */
  status: StatusCounts
  merges: StatusCounts
  final: Pick<Agent, 'id' | 'status' | 'error'> | null
  tokens: number
  errors: string[]
  paused: boolean
  pausedAt: number | null
  instructions: string
  activity: SwarmActivity[]
  steeringNotes: SteeringNote[]
  /** A member is active. */
  live: boolean
  stragglers: number
  /** The model on which the stragglers would be retried, by its label and its name. */
  nextModelLabel: string
  nextModel: string
}

export interface SwarmMembers<A = Agent> {
  workers: A[]
  reconcilers: A[]
}

/** Without those whose task another member has taken on. */
export function byRole<A extends Partial<Agent>>(members: A[]): SwarmMembers<A> {
  const current = members.filter(({ retried }) => !retried)
  return {
    workers: current.filter((member) => !isReconciler(member)),
    reconcilers: current.filter(isReconciler),
  }
}

/** A study starts its agents, tries again whatever failed and combines the reports all by itself. */
export const isOfStudy = ([first]: Agent[]): boolean => !!first?.staged && first.createdBy !== 'workflow'

/** Whether anybody takes what more workers or a retry bring: a workflow has gone on once its swarm has ended. */
export const takesMore = ({ workers, reconcilers }: SwarmMembers): boolean =>
  !workers[0]?.staged || (!isOfStudy(workers) && [...workers, ...reconcilers].some(isActive))

/** What the agents wait for, when none of those that run gets on. */
export function pauseOfAll(agents: Agent[], now: number): ComingRetry | undefined {
  const running = agents.filter(({ status }) => status === 'running')
  return running.every(({ retry }) => retry && retry.at > now) ? running[0]?.retry : undefined
}

/** The agent that writes the combined answer: of several merges, the newest. */
export function finalReconciler<A extends Agent>(members: A[]): A | undefined {
  return members
    .filter(({ role }) => role === 'reconciler')
    .sort((a, b) => a.createdAt - b.createdAt)
    .at(-1)
}

export const tokensOf = (agents: Pick<Agent, 'usage'>[]) =>
  agents.reduce((sum, { usage }) => sum + (usage?.prompt ?? 0) + (usage?.completion ?? 0), 0)
