import { type Agent, isActive } from '../../common/agents/agent.ts'
import type { ServerEvents } from '../../common/events.ts'
import { post } from '../api/client.ts'
import { refresher } from './joined.ts'
import { type AppState, atStart, type GetState, type SetState, type Slice } from './state.ts'
import { CLEARED_AT, recall, remember } from './storage.ts'

declare module '../../common/agents/agent.ts' {
  interface Agent {
    /** Only in the interface: the end of what an agent writes that nobody watches. */
    activity?: Omit<ServerEvents['agent.activity'], 'agentId'>
  }
}

interface AgentsSlice {
  /** Agents by id, in their light form; the open one is whole. There may be thousands: no selector walks them. */
  agents: ReadonlyMap<string, Agent>
  /** How many agents run, wait or are queued. */
  activeAgents: number
  /** The last `swarm.steered` of each swarm, and when it arrived. */
  swarmSteered: Record<string, { last: ServerEvents['swarm.steered']; at: number } | undefined>
  /** When the person last cleared away what had finished: studies that ended before are not listed any more. */
  clearedAt: number
  /** Removes the finished agents, too. */
  clearFinished(): Promise<void>
  /** Has the core stream the agent of `ui.agentId`, or none, and reads it whole. Never fails. */
  watchAgent(): Promise<void>
}

/**
 * A swarm sends thousands of events a second. They are gathered here and reach the store together, the more
 * rarely the more agents there are to draw. Undefined stands for an agent that was removed.
 */
const gathered = new Map<string, Agent | undefined>()
const PACE = { least: 30, perAgent: 0.06, most: 1000 }
let timer: ReturnType<typeof setTimeout> | undefined

type Change = (agent: Agent) => Agent | undefined

/** The agent that is being read, and what has happened to it since the request went out. */
let reading: { id: string | null; changes: Change[] } | undefined

/** An agent with the events that have not reached the store yet. */
export const latestAgent = (get: GetState, id: string) =>
  gathered.has(id) ? gathered.get(id) : get().agents.get(id)

export function putAgent(set: SetState, get: GetState, id: string, agent: Agent | undefined): void {
  gathered.set(id, agent)
  timer ??= setTimeout(() => flush(set), Math.min(PACE.most, PACE.least + PACE.perAgent * get().agents.size))
}

/** Changes a known agent. One that is being read gets the change too, so it must do no harm when made twice. */
export function changeAgent(set: SetState, get: GetState, id: string, change: Change): void {
  if (reading?.id === id) reading.changes.push(change)
  const agent = latestAgent(get, id)
  if (agent) putAgent(set, get, id, change(agent))
}

function flush(set: SetState): void {
  clearTimeout(timer)
  timer = undefined
  set((state) => {
    const agents = new Map(state.agents)
    for (const [id, agent] of gathered) {
      if (agent) agents.set(id, agent)
      else agents.delete(id)
    }
    gathered.clear()
    return withCount(agents)
  })
}

function withCount(agents: Map<string, Agent>) {
  let activeAgents = 0
  for (const agent of agents.values()) if (isActive(agent)) activeAgents++
  return { agents, activeAgents }
}

/** The agent whose transcript is on the screen. */
export const openAgentId = ({ ui }: AppState) => (ui.right === 'agents' ? ui.agentId : null)

atStart({
  take({ agents }) {
    gathered.clear()
    return withCount(new Map(agents.map((agent) => [agent.id, agent])))
  },
  load: async (state) => openAgentId(state) && state.watchAgent(),
})

export const agents: Slice<AgentsSlice> = (set, get) => ({
  agents: new Map(),
  activeAgents: 0,
  swarmSteered: {},
  clearedAt: Number(recall(CLEARED_AT)),

  async clearFinished() {
    await post('/api/agents/clear')
    const clearedAt = Date.now()
    remember(CLEARED_AT, String(clearedAt))
    set({ clearedAt })
  },

  watchAgent: refresher(async () => {
    const { id, changes } = (reading = { id: openAgentId(get()), changes: [] as Change[] })
    try {
      const reply = await post<Partial<Agent>>('/api/agents/watch', { id })
      if (!reply.id) return
      const apply = (agent: Agent | undefined, change: Change) => agent && change(agent)
      gathered.set(reply.id, changes.reduce(apply, reply as Agent))
      flush(set)
    } finally {
      reading = undefined
    }
  }),
})
