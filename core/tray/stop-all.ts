import { isActive } from '../../common/agents/agent.ts'
import type { App } from '../../common/app.ts'
import type { Run } from '../studies/run.ts'
import type { StudyRuns } from '../studies/study-runs.ts'
import { breather } from '../system/breather.ts'

/** Stops every agent, and whatever would start others in their place. */
export async function stopAllAgents(app: App): Promise<void> {
  const { agents } = app
  const active = [...agents.agents.values()].filter(isActive)
  const swarms = new Set(active.flatMap(({ swarmId }) => swarmId ?? []))
  // Else each would start in the place of one that was stopped.
  agents.queue.clear()
  stopStudies(app, swarms)
  // As a whole: a swarm whose workers have merely ended starts one more agent, to merge their reports.
  for (const swarmId of swarms) void agents.stopSwarm(swarmId)
  const breathe = breather()
  for (const { id, swarmId } of active) {
    if (!swarmId) agents.stop(id)
    await breathe()
  }
}

/** A study takes stopped agents for a try that failed, and starts them anew on the next model. */
function stopStudies(app: App, swarms: Set<string>): void {
  function stopAmong<R extends Run>(runs?: StudyRuns<R>): void {
    for (const run of runs?.list() ?? []) if (run.swarms?.some((id) => swarms.has(id))) void runs!.stop(run)
  }
  stopAmong(app.fanOuts)
  stopAmong(app.tournaments)
  stopAmong(app.focusGroups)
  stopAmong(app.bids)
  stopAmong(app.research)
  stopAmong(app.verifications)
}
