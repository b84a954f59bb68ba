import { listAgents, messageAgent, spawnAgent, stopAgent, waitForAgents } from './agents/single.ts'
import { reconcileAgents, spawnAgents, spawnSwarm, steerSwarm } from './agents/swarms.ts'
import { ofGroup } from './arguments.ts'

/** For chats only: an agent starts no agents. */
export const agentTools = ofGroup('agents', [
  spawnSwarm,
  spawnAgents,
  reconcileAgents,
  spawnAgent,
  waitForAgents,
  listAgents,
  stopAgent,
  messageAgent,
  steerSwarm,
])
