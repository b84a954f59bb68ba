import { addAbortListener } from 'node:events'
import { AGENT_TOOL_CATEGORIES, type Agent, type AgentToolGroup } from '../../common/agents/agent.ts'
import { MAX_SWARM } from '../../common/agents/swarm.ts'
import { StatusError } from '../../common/errors.ts'
import { uid } from '../../common/ids.ts'
import { toModelRef } from '../../common/models/model-ref.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { breather } from '../system/breather.ts'
import type { AgentManager } from './agent-manager.ts'
import { enqueue } from './queue.ts'
import { type LiveAgent, register } from './record.ts'

export const NAME_LENGTH = 60

const SHARED_HEADING = '## Shared context for every agent in this swarm'

type Given = 'allow' | 'maxSteps' | 'attachments' | 'reasoningEffort' | 'area' | 'focus'
type Place = 'parentChatId' | 'createdBy' | 'swarmId' | 'swarmName' | 'role'

/** What only the program itself may set on an agent. */
export interface AgentMarks {
  /** Steps do not ask, but for those that always do. */
  autoApprove?: boolean
  /** Whatever would still ask is declined at once. */
  headless?: boolean
  /** A restart ends the agent for good. */
  noResume?: boolean
  /** The result goes to a fan-out or a study, not to the agent's chat. */
  staged?: boolean
}

export interface SpawnOptions extends Partial<Pick<Agent, Given | Place | '_steeringSeen'>>, AgentMarks {
  task: string
  name?: string
  model?: ModelRef | string | null
  /** Tool groups; none means all of them. */
  tools?: readonly string[]
  /** The owner of the parent chat when absent. */
  owner?: string | null
  /** The agent that has this id already is returned, and nothing is made. */
  outboxId?: string | null
}

interface SwarmOptions extends Pick<SpawnOptions, 'name' | 'parentChatId' | 'createdBy' | 'owner'> {
  agents: SpawnOptions[]
  /** Added to every task. */
  shared?: string
  /** Ends the launch while the agents are being written; it has no say over them afterwards. */
  signal?: AbortSignal
  /** For noting the swarm somewhere: it is called when all are written, and before a kill would keep them. */
  onWritten?(swarm: Swarm): void
}

export interface Swarm {
  swarmId: string
  swarmName: string
  agents: LiveAgent[]
}

let serial = 0

export function spawn(manager: AgentManager, options: SpawnOptions): LiveAgent {
  const { outboxId } = options
  const known = outboxId && manager.agents.values().find((agent) => agent.outboxId === outboxId)
  if (known) return known
  const agent = create(manager, options)
  enqueue(manager, [agent])
  return agent
}

/** None of the agents starts before all are written: a swarm that a kill cuts short is dropped as a whole. */
export async function spawnSwarm(manager: AgentManager, options: SwarmOptions): Promise<Swarm> {
  const { shared, parentChatId = null, createdBy = 'assistant', owner } = options
  assertSwarmSize(options.agents.length)
  const swarmId = uid('s_')
  const swarmName = swarmNameOf(options.name)
  const place = { swarmId, swarmName, parentChatId, createdBy, owner }
  const stopped = swarmStop(manager, swarmId)
  const agents: LiveAgent[] = []
  const breathe = breather()

  await manager.jobs.whileLaunching(swarmId, async () => {
    for (const [index, spec] of options.agents.entries()) {
      if (options.signal?.aborted) await manager.stopSwarm(swarmId)
      if (stopped.aborted) throw new Error('Stopped')
      const name = spec.name || `${swarmName} #${index + 1}`
      const task = shared ? `${spec.task}\n\n${SHARED_HEADING}\n${shared}` : spec.task
      agents.push(create(manager, { ...spec, ...place, name, task }))
      await breathe()
    }
    if (stopped.aborted) throw new Error('Stopped')
    options.onWritten?.({ swarmId, swarmName, agents })
  })
  enqueue(manager, agents)
  return { swarmId, swarmName, agents }
}

export const swarmNameOf = (name: string | null | undefined) => (name || 'Swarm').slice(0, NAME_LENGTH)

export function assertSwarmSize(count: number): void {
  if (count <= MAX_SWARM) return
  const most = MAX_SWARM.toLocaleString('en-US')
  throw new StatusError(400, `A swarm can have at most ${most} agents. Split the work into several swarms.`)
}

/** Fires when the swarm is stopped next. */
export function swarmStop({ swarmStops }: AgentManager, swarmId: string): AbortSignal {
  if (!swarmStops.has(swarmId)) swarmStops.set(swarmId, new AbortController())
  return swarmStops.get(swarmId)!.signal
}

/** A swarm that goes because its last member is removed has not been stopped, merely cleared away. */
export const whenStopped = (manager: AgentManager, swarmId: string, hear: () => void): Disposable =>
  addAbortListener(swarmStop(manager, swarmId), () => manager.swarms.has(swarmId) && hear())

/** Makes the record, saves it and tells of it; it does not queue it. */
function create(manager: AgentManager, options: SpawnOptions): LiveAgent {
  const { store, events } = manager.app
  const { task, attachments = [], parentChatId = null, swarmId = null, outboxId, _steeringSeen } = options
  const owner = options.owner || (parentChatId && store.chatOwner(parentChatId))
  const agent: LiveAgent = {
    id: uid('a_'),
    name: (options.name || 'Agent').slice(0, NAME_LENGTH),
    task,
    model: toModelRef(options.model, store.settings.agentModel),
    tools: options.tools?.length ? options.tools.filter(isToolGroup) : [...AGENT_TOOL_CATEGORIES],
    allow: options.allow ?? null,
    maxSteps: options.maxSteps || null,
    attachments,
    reasoningEffort: options.reasoningEffort ?? store.settings.agentReasoningEffort,
    status: 'queued',
    createdAt: Date.now(),
    serial: serial++,
    startedAt: null,
    endedAt: null,
    parts: [{ type: 'user', text: task, attachments }],
    usage: null,
    result: null,
    error: null,
    parentChatId,
    createdBy: options.createdBy ?? 'assistant',
    swarmId,
    swarmName: options.swarmName ?? null,
    role: options.role ?? 'worker',
    area: options.area ?? null,
    focus: options.focus ?? null,
    ...(owner && { owner }),
    ...(outboxId && { outboxId }),
    ...(options.autoApprove && { autoApprove: true }),
    ...(options.headless && { headless: true }),
    ...(options.noResume && { noResume: true }),
    ...(options.staged && { staged: true }),
    ...(isPrivate(manager, options) && { private: true }),
    ...(_steeringSeen && { _steeringSeen }),
  }
  register(manager, agent)
  manager.saver.now(agent)
  events.emit('agent.created', manager.lightAgent(agent))
  return agent
}

export const isToolGroup = (name: string): name is AgentToolGroup =>
  AGENT_TOOL_CATEGORIES.includes(name as AgentToolGroup)

/** Who joins a swarm is as private as the swarm, whatever has become of its chat since. */
function isPrivate({ app, swarms }: AgentManager, { parentChatId, swarmId }: SpawnOptions): boolean {
  const [first] = swarms.get(swarmId ?? '') ?? []
  if (!first) return app.store.leavesNoTrace(parentChatId)
  return !!first.private || app.store.privateChats.has(parentChatId ?? '')
}
