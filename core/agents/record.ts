import { type Agent, lightAgent as light, lightResult } from '../../common/agents/agent.ts'
import type { AgentChange } from '../../common/agents/events.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import type { TalkMemory } from '../context/talk.ts'
import { isOutline } from '../store/agent-outlines.ts'
import type { AgentManager } from './agent-manager.ts'

/** An agent with what lives only in memory. There is one for each, and it is changed in place. */
export interface LiveAgent extends Agent {
  /** The stop handle of its run. A run that no longer finds its own here has been given up. */
  _ctrl?: AbortController
  /** The conversation with the model; where there is none, the next run builds it from the parts. */
  _messages?: ModelMessage[]
  /** What the talk with the model has to remember. */
  _memory?: TalkMemory
  /** A pause for a restart is stopping its run. */
  _pausing?: boolean
}

const asStored = ({ _ctrl, _messages, _memory, _pausing, ...agent }: LiveAgent): Agent => agent

export function publicAgent(agent: LiveAgent): Agent {
  // Of an outline, these come from the disk now.
  const { task, parts, result, sources } = agent
  return asStored({ ...agent, task, parts, result, ...(sources && { sources }) })
}

export const lightAgent = (agent: LiveAgent): Agent =>
  light(isOutline(agent) ? { ...asStored(agent), task: '', parts: [], result: null } : publicAgent(agent))

/** Enters an agent into the manager's maps; again, when it has joined a swarm. */
export function register({ agents, swarms }: AgentManager, agent: LiveAgent): void {
  agents.set(agent.id, agent)
  if (agent.swarmId) swarms.set(agent.swarmId, (swarms.get(agent.swarmId) ?? new Set()).add(agent))
}

export const isRemoved = (manager: AgentManager, agent: Agent) => manager.agents.get(agent.id) !== agent

export type StatusChange = Partial<Omit<AgentChange, 'recovery'>> & Pick<Agent, 'status' | 'recovery'>

/** Writes nothing to the disk. */
export function setStatus(manager: AgentManager, agent: LiveAgent, change: StatusChange): void {
  Object.assign(agent, change)
  announceStatus(manager, agent)
}

/** Another agent has the task from now on. */
export function markRetried(manager: AgentManager, agent: LiveAgent): void {
  agent.retried = true
  manager.saver.soon(agent)
  manager.app.events.emit('agent.created', lightAgent(agent))
}

/** Whoever has the agent open reads it whole at its end. */
export function announceStatus({ app }: AgentManager, agent: Agent): void {
  const { id: agentId, status, usage, result, error, startedAt, endedAt, model, recovery = null } = agent
  app.events.emit('agent.status', {
    agentId,
    status,
    usage,
    result: lightResult(result),
    error,
    startedAt,
    endedAt,
    model,
    recovery,
  })
}
