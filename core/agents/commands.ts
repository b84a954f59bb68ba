import { type Agent, isActive, isWorking } from '../../common/agents/agent.ts'
import { StatusError } from '../../common/errors.ts'
import { compact } from '../context/request.ts'
import { isOutline } from '../store/agent-outlines.ts'
import { closeSteps } from '../store/interrupted.ts'
import { dropResults } from '../store/results.ts'
import { breather } from '../system/breather.ts'
import type { AgentManager } from './agent-manager.ts'
import { reportToChat } from './chat-report.ts'
import { RESTART_TOOL, withTime } from './conversation.ts'
import { enqueue } from './queue.ts'
import { type LiveAgent, setStatus } from './record.ts'
import { end } from './run.ts'
import { addPart } from './sink.ts'
import { talkOf } from './talk.ts'
import { checkWaiters } from './wait.ts'

export function stop(manager: AgentManager, id: string): boolean {
  const agent = manager.get(id)
  if (!agent) return false
  const wasToResume = agent.resume
  delete agent.resume
  agent._pausing = false
  if (agent.status === 'queued') {
    end(manager, agent, { status: 'stopped', error: 'Stopped before it started' })
  } else if (wasToResume) {
    closeSteps(agent.parts, RESTART_TOOL)
    end(manager, agent, { status: 'stopped', error: 'Stopped by the user', recovery: undefined })
  } else agent._ctrl?.abort()
  return true
}

export function message(manager: AgentManager, id: string, text: string): LiveAgent {
  const agent = manager.agentOf(id)
  if (isActive(agent))
    throw new Error(`${agent.name} is still working; wait for it to finish or stop it first.`)
  if (!text.trim()) throw new StatusError(400, 'Write what the agent should do next.')
  delete agent.resume
  delete agent.retried
  // A headless agent asks nobody, since nobody sat there. Now somebody does.
  if (agent.headless) for (const mark of ['headless', 'autoApprove', 'noResume'] as const) delete agent[mark]
  manager.remembered.delete(agent)
  closeSteps(agent.parts, RESTART_TOOL)
  agent._messages?.push({ role: 'user', content: withTime(manager.app, agent, text) })
  addPart(manager, agent, { type: 'user', text })
  const hasFailed = agent.status === 'error'
  setStatus(manager, agent, { status: 'queued', result: null, error: null, recovery: undefined })
  manager.saver.now(agent)
  enqueue(manager, [agent])
  // Its chat knows only that it did not finish.
  const isAlone = !agent.swarmId && ['assistant', 'schedule'].includes(agent.createdBy)
  if (hasFailed && isAlone) reportToChat(manager, agent)
  return agent
}

export function remove(manager: AgentManager, id: string): void {
  const agent = manager.get(id)
  if (!agent) return
  const { store, events } = manager.app
  const { owner, swarmId } = agent
  manager.agents.delete(id)
  manager.queue.delete(agent)
  manager.remembered.delete(agent)
  if (swarmId) leaveSwarm(manager, swarmId, agent)
  // Whoever still holds the record must not take it for working.
  if (isActive(agent)) agent.status = 'stopped'
  delete agent.resume
  agent._ctrl?.abort()
  for (const [user, watched] of manager.webWatch) if (watched === id) manager.webWatch.delete(user)
  // Those that the agent's file names go with it.
  if (!isOutline(agent)) dropResults(store, agent.parts)
  store.deleteAgent(id)
  events.emit('agent.removed', { agentId: id, ...(owner && { owner }) })
  checkWaiters(manager)
}

/** Of a swarm without members nothing is left to merge or to announce. */
function leaveSwarm(manager: AgentManager, swarmId: string, agent: LiveAgent): void {
  const members = manager.swarms.get(swarmId)
  members?.delete(agent)
  if (members?.size) return
  manager.swarms.delete(swarmId)
  manager.stopSwarm(swarmId)
}

export async function removeAll(manager: AgentManager, fits: (agent: Agent) => boolean): Promise<void> {
  const breathe = breather()
  for (const agent of manager.agents.values()) {
    if (fits(agent)) remove(manager, agent.id)
    await breathe()
  }
}

/** Removes what has ended and is of no more use, also what is too old to be loaded. */
export async function clearFinished(manager: AgentManager, isOwn: (agent: Agent) => boolean): Promise<void> {
  const atWork = new Set(
    manager.agents
      .values()
      .filter(isWorking)
      .map((agent) => agent.swarmId),
  )
  // A swarm's reports are still to be merged, or more of them are on their way.
  const isSwarmAtWork = (id: string | null) => !!id && (atWork.has(id) || !!manager.getSwarmJob(id).createdBy)
  const isNeeded = (agent: Agent) => isWorking(agent) || isSwarmAtWork(agent.swarmId)
  await removeAll(manager, (agent) => isOwn(agent) && !isNeeded(agent))
  await manager.app.store.clearAgents<Agent>(
    (agent) => isOwn(agent) && !manager.get(agent.id) && !isNeeded(agent),
  )
}

export async function compactNow(manager: AgentManager, id: string, options: { force?: boolean } = {}) {
  const { app } = manager
  const agent = manager.agentOf(id)
  if (isActive(agent)) return { ok: true, compacted: false, reason: 'busy' } as const
  // An agent that has not worked since the last start tells its model everything anew.
  if (!agent._messages) return { ok: true, compacted: false, reason: 'no-messages' } as const
  const ref = await app.models.resolve(agent.model)
  const talk = await talkOf(app, agent, { ref, info: await app.models.info(ref) })
  const outcome = await compact(talk, app.models.window(talk.info), { force: true, ...options })
  return { ok: true, ...outcome, checkpoints: agent.checkpoints ?? [] } as const
}
