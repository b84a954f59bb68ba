import { type Agent, isActive, isWorking, oldestFirst } from '../../common/agents/agent.ts'
import type { AgentManager } from './agent-manager.ts'
import { register } from './record.ts'
import { interrupt } from './restart.ts'

/** Of finished agents, so many are loaded: a data folder may hold tens of thousands. */
const NEWEST = 400

/** Loads the newest agents and those with work left, each with its whole swarm. None of them starts. */
export function loadAgents(manager: AgentManager): void {
  const swarmIds = new Set(manager.jobs.ids())
  const keep = (agent: Agent) => isWorking(agent) || swarmIds.has(agent.swarmId ?? '')
  const load = () => manager.app.store.loadAgents<Agent>(NEWEST, keep, { swarmIds }).filter(isSound)

  let agents = load()
  // Only the records tell of unfinished swarms that have no job, such as the stages of a study.
  const withJobs = swarmIds.size
  for (const agent of agents) if (agent.swarmId && isWorking(agent)) swarmIds.add(agent.swarmId)
  if (agents.length >= NEWEST && swarmIds.size > withJobs) agents = load()

  for (const agent of agents.sort(oldestFirst)) {
    register(manager, agent)
    if (isActive(agent)) {
      interrupt(agent)
      if (agent.noResume) manager.saver.soon(agent)
    }
  }
}

const isSound = ({ model, tools, allow }: Agent) =>
  !!model?.provider && Array.isArray(tools) && Array.isArray(allow ?? [])
