import { type Agent, isActive } from '../../../../common/agents/agent.ts'
import { pauseOfAll } from '../../../../common/agents/swarm.ts'
import { upperFirst } from '../../../../common/text.ts'
import { MINUTE } from '../../../../common/time.ts'

/** The shortest time that is ever told of an agent that still runs. */
const LEAST = 30_000
/** More reports than this are merged in groups first. */
const ONE_PASS = 80
/** How many workers must be done before anything is estimated. */
const SAMPLE = 3
/** From this share of finished workers on, their rate counts as well. */
const RATE_FROM = 0.1
/** A worker that takes longer than nearly all others is given this share of its time again. */
const OVERDUE = 0.2

export function estimateSwarmTimeLeft(
  workers: Agent[],
  groupMerges: Agent[],
  final: Agent | undefined,
  now: number,
  isMerged = true,
): string | undefined {
  const unfinished = [...workers, ...groupMerges, ...(final ? [final] : [])].filter(isActive)
  const pause = pauseOfAll(unfinished, now)
  if (pause) return `${pause.headline}. Trying again…`
  // The swarm is paused, or others come first.
  if (!unfinished.some(({ status }) => status !== 'queued'))
    return unfinished.length ? 'Waiting to go on' : undefined

  const isLarge = workers.length > ONE_PASS
  const mergeTime = quantile(runTimes(groupMerges), 0.5) ?? (isLarge ? 4 : 3) * MINUTE
  const soFar = ({ startedAt }: Agent) => now - (startedAt ?? now)
  const active = workers.filter(isActive)

  if (!active.length) {
    const finalPass = groupMerges.some(isActive) ? mergeTime : 0
    const left = Math.max(LEAST, mergeTime - most(unfinished.map(soFar))) + finalPass
    return `Combining the answers, ${minutesText(left)} left`
  }

  const times = runTimes(workers)
  if (times.length < Math.min(SAMPLE, workers.length)) return 'Time left shows once the first agents finish'
  const slow = quantile(times, 0.9)!
  let left = most(
    active.map(soFar).map((time) => (time < slow ? slow - time : Math.max(LEAST, time * OVERDUE))),
  )
  const finished = workers.length - active.length
  const elapsed = most(workers.map(soFar))
  if (finished / workers.length >= RATE_FROM && elapsed)
    left = (left + (active.length * elapsed) / finished) / 2
  const combine = isLarge ? 2 * mergeTime : mergeTime
  const merging = isMerged && `, then ${minutesText(combine)} to combine the answers`
  return `${upperFirst(minutesText(left))} left${merging || ''}`
}

/** How long the agents ran that are done, the shortest time first. */
const runTimes = (agents: Agent[]) =>
  agents
    .flatMap(({ status, startedAt, endedAt }) =>
      status === 'done' && startedAt && endedAt ? endedAt - startedAt : [],
    )
    .sort((a, b) => a - b)

const quantile = (sorted: number[], share: number) => sorted.at(Math.floor(sorted.length * share))

const most = (times: number[]) => times.reduce((a, b) => Math.max(a, b), 0)

function minutesText(ms: number): string {
  if (ms < MINUTE) return 'less than a minute'
  const minutes = Math.round(ms / MINUTE)
  return `about ${minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`}`
}
