/** A swarm as a diagram: from its goal through its areas and their workers to the merges. */
import type { Agent, AgentStatus } from './agent.ts'
import { byRole } from './swarm.ts'

/** How many workers of an expanded area are drawn; one node stands for the rest. */
const MAX_EXPANDED = 120
/** Thousands of areas times hundreds of merges are millions of edges: beyond this, each flows into one merge. */
const MAX_FLOWS = 10_000
const AREA_LENGTH = 80
const GENERAL = 'General'

const TIERS = { goal: 0, area: 1, worker: 2, overflow: 2, merge: 3, final: 4 }
const TIER_X = [70, 260, 490, 720, 920]
const FIRST_Y = 44
const STEP_Y = 64

export type SwarmStatusCounts = Record<'running' | 'queued' | 'waiting' | 'done' | 'failed', number>

export interface SwarmGraphNode {
  id: string
  kind: keyof typeof TIERS
  label: string
  status: AgentStatus
  area: string | null
  agentId: string | null
  /** The statuses of the agents that the node stands for. */
  counts: SwarmStatusCounts
  /** The node's column. */
  tier: number
}

export interface PlacedNode extends SwarmGraphNode {
  x: number
  y: number
}

export interface SwarmGraphEdge {
  from: string
  to: string
  kind: 'goal' | 'expand' | 'flow' | 'merge'
}

export interface SwarmGraphData<Node = SwarmGraphNode> {
  swarmId: string | null
  name: string
  nodes: Node[]
  edges: SwarmGraphEdge[]
  /** The statuses of all workers. */
  counts: SwarmStatusCounts
  updatedAt: number
}

type Member = Pick<Agent, 'id' | 'status'> & Partial<Agent>

interface GraphOptions {
  swarmId?: string
  name?: string
  /** The area whose workers are drawn. */
  expandedArea?: string | null
}

export function buildSwarmGraph(agents: Member[], options: GraphOptions = {}): SwarmGraphData {
  const name = options.name || agents.find((agent) => agent.swarmName)?.swarmName || 'Swarm'
  const { workers, reconcilers } = byRole(agents)

  const goal = groupNode('goal', 'goal', name, workers)
  const merges = reconcilers
    .filter(({ role }) => role !== 'reconciler')
    .map((agent) => agentNode('merge', agent, 'Merge'))
  const finals = reconcilers
    .filter(({ role }) => role === 'reconciler')
    .map((agent) => agentNode('final', agent, 'Reconciled answer'))
  const pending = reconcilers.length
    ? []
    : [groupNode('merge', 'pending-merge', 'Merge pending', [{ status: 'queued' }])]
  const targets = merges.length ? merges : [...finals, ...pending]

  const areas = [...byArea(workers)].map(([area, members], index) => ({
    node: groupNode('area', `area-${index}`, area, members, area),
    inside: area === options.expandedArea ? expand(area, index, members) : [],
  }))
  const sources = areas.reduce((sum, { inside }) => sum + (inside.length || 1), 0)
  let flown = 0
  const flow = (source: SwarmGraphNode) =>
    sources * targets.length > MAX_FLOWS
      ? [edge(source, targets[Math.floor((flown++ * targets.length) / sources)], 'flow')]
      : targets.map((target) => edge(source, target, 'flow'))

  return {
    swarmId: options.swarmId || agents.find((agent) => agent.swarmId)?.swarmId || null,
    name,
    nodes: [
      goal,
      ...merges,
      ...finals,
      ...pending,
      ...areas.flatMap(({ node, inside }) => [node, ...inside]),
    ],
    edges: [
      ...areas.flatMap(({ node, inside }) => [
        edge(goal, node, 'goal'),
        ...(inside.length ? inside.flatMap((one) => [edge(node, one, 'expand'), ...flow(one)]) : flow(node)),
      ]),
      ...merges.flatMap((merge) => finals.map((final) => edge(merge, final, 'merge'))),
    ],
    counts: goal.counts,
    updatedAt: Date.now(),
  }
}

function byArea(workers: Member[]): Map<string, Member[]> {
  return workers.length ? Map.groupBy(workers, areaOf) : new Map([[GENERAL, []]])
}

export function areaOf(member: Member): string {
  // The task of a finished worker may have to be read from the disk.
  const named = member.area?.trim() || member.task?.match(/Your area:\s*(.*)/)?.[1].trim()
  return named?.slice(0, AREA_LENGTH) || GENERAL
}

function expand(area: string, index: number, members: Member[]): SwarmGraphNode[] {
  const drawn = members.slice(0, MAX_EXPANDED).map((agent) => agentNode('worker', agent, agent.id, area))
  const rest = members.slice(MAX_EXPANDED)
  if (!rest.length) return drawn
  return [...drawn, groupNode('overflow', `overflow-${index}`, `+${rest.length} more`, rest, area)]
}

type Kind = SwarmGraphNode['kind']
type WithStatus = Pick<Agent, 'status'>

function groupNode(kind: Kind, id: string, label: string, agents: WithStatus[], area: string | null = null) {
  const counts = countsFor(agents)
  const node: SwarmGraphNode = {
    id,
    kind,
    label,
    status: statusFor(counts),
    area,
    agentId: null,
    counts,
    tier: TIERS[kind],
  }
  return node
}

function agentNode(kind: Kind, agent: Member, unnamed: string, area?: string): SwarmGraphNode {
  const { id, name, status } = agent
  return { ...groupNode(kind, `${kind}:${id}`, name || unnamed, [agent], area), status, agentId: id }
}

const edge = (from: SwarmGraphNode, to: SwarmGraphNode, kind: SwarmGraphEdge['kind']): SwarmGraphEdge => ({
  from: from.id,
  to: to.id,
  kind,
})

const COUNTED_AS: Record<AgentStatus, keyof SwarmStatusCounts> = {
  running: 'running',
  queued: 'queued',
  waiting: 'waiting',
  done: 'done',
  error: 'failed',
  stopped: 'failed',
  interrupted: 'failed',
}

export function countsFor(agents: WithStatus[]): SwarmStatusCounts {
  const counts = { running: 0, queued: 0, waiting: 0, done: 0, failed: 0 }
  for (const { status } of agents) counts[COUNTED_AS[status] ?? 'queued']++
  return counts
}

/** A group has the status of its busiest member; a failure shows once all have ended. */
function statusFor({ running, waiting, queued, failed }: SwarmStatusCounts): AgentStatus {
  if (running) return 'running'
  if (waiting) return 'waiting'
  if (queued) return 'queued'
  return failed ? 'error' : 'done'
}

/** A copy in which the nodes of each tier stand below each other. */
export function layoutGraph(graph: SwarmGraphData): SwarmGraphData<PlacedNode> {
  const placed = TIER_X.map(() => 0)
  const nodes = graph.nodes.map((node) => ({
    ...node,
    x: TIER_X[node.tier],
    y: FIRST_Y + STEP_Y * placed[node.tier]++,
  }))
  return { ...graph, nodes }
}
