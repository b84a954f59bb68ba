import type { ToolDefinition } from '../../common/tools.ts'
import { listAgents, messageAgent, spawnAgent, stopAgent, waitForAgents } from './agents/single.ts'
import { reconcileAgents, spawnAgents, spawnSwarm, steerSwarm } from './agents/swarms.ts'

/** For chats only: an agent starts no agents. */
export const agentTools: ToolDefinition[] = [
  spawnSwarm,
  spawnAgents,
  reconcileAgents,
  spawnAgent,
  waitForAgents,
  listAgents,
  stopAgent,
  messageAgent,
  steerSwarm,
]
