import { type Agent, isActive } from '../../common/agents/agent.ts'
import { finalReconciler, type StatusCounts, type SwarmSummary, tokensOf } from '../../common/agents/swarm.ts'
import type { AgentManager } from './agent-manager.ts'
import { nextRung, stragglersOf } from './steering.ts'

const ERRORS = 5
const ERROR_LENGTH = 160

/** How a swarm stands, for its card. One that does not exist has zeros and empty lists. */
export async function swarmStatus(manager: AgentManager, swarmId: string): Promise<SwarmSummary> {
  const [straggler] = stragglersOf(manager.swarm(swarmId).workers)
  const nextModel = straggler ? (await nextRung(manager.app, straggler)).label : 'next free model'

  const { workers, reconcilers } = manager.swarm(swarmId)
  const job = manager.jobs.last(swarmId)
  const final = finalReconciler(reconcilers)
  return {
    name: workers[0]?.swarmName ?? undefined,
    workers: workers.length,
    status: countsOf(workers),
    merges: countsOf(reconcilers.filter(({ role }) => role === 'reconciler-group')),
    final: final ? { id: final.id, status: final.status, error: final.error } : null,
    tokens: tokensOf(workers),
    errors: [...new Set(workers.flatMap(({ error }) => error?.slice(0, ERROR_LENGTH) ?? []))].slice(
      0,
      ERRORS,
    ),
    paused: !!job.paused,
    pausedAt: job.pausedAt ?? null,
    instructions: job.instructions ?? '',
    activity: job.activity ?? [],
    steeringNotes: job.steeringNotes ?? [],
    live: workers.some(isActive) || reconcilers.some(isActive),
    stragglers: stragglersOf(workers).length,
    nextModelLabel: nextModel,
    nextModel,
  }
}

function countsOf(agents: Agent[]): StatusCounts {
  const counts: StatusCounts = {}
  for (const { status } of agents) counts[status] = (counts[status] ?? 0) + 1
  return counts
}
