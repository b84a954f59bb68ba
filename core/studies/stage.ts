/**
 * One stage of a run: a list of tasks goes out as a swarm on the first rung of the model ladder, and whatever
 * does not come back usable goes out again on the next.
 *
 *     const answers = await stage(runs, run, { title: 'research', specs, accept: (text) => jsonOf(text) })
 *
 * Its progress lives in the run's checkpoint, so after a restart the same call, with the same specs, goes on in
 * the try that it was in. The caller drops `cp.stages[title]` once it has stored the outcome.
 */
import { type Agent, isWorking } from '../../common/agents/agent.ts'
import { pauseOfAll } from '../../common/agents/swarm.ts'
import { cutEnd, cutLine } from '../../common/text.ts'
import { sleep } from '../../common/time.ts'
import type { AgentManager } from '../agents/agent-manager.ts'
import { assertSwarmSize, NAME_LENGTH, type SpawnOptions } from '../agents/spawn.ts'
import { config } from '../config.ts'
import { jsonOf } from '../models/read-reply.ts'
import { breather } from '../system/breather.ts'
import type { Live, StagedRun, StageProgress } from './run.ts'
import type { StudyRuns } from './study-runs.ts'

/** From this share of finished agents on, stragglers may be cut. */
const QUORUM = 0.95
/** How old the run's file may get while a try runs: with results that it lacks, and without. */
const SAVE_RESULTS_MS = 4000
const SAVE_MS = 30_000

/** Characters of an agent's words that tell the person why nothing came of it. */
const REASON_LENGTH = 300

const PAUSED = 'you have paused its agents'

/** Characters of the run's name that stand in those of its swarms, whatever follows. */
const LEAST_NAME = 12

export interface StageSpec
  extends Pick<SpawnOptions, 'task' | 'tools' | 'allow' | 'maxSteps' | 'attachments'> {
  /** Unique within the stage in its first 60 characters: it maps an agent back to its spec. */
  name: string
}

export interface Stage<Value> {
  /** Unique within the run; it stands in the names of the swarms. */
  title: string
  specs: StageSpec[]
  /** What is kept of a finished agent, as JSON can hold it; nothing (or a failure) when it is not usable. */
  accept(result: string, agent: Agent): Value | null | undefined | Promise<Value | null | undefined>
  /** After every look at the agents, when the run's `note` is fresh. */
  onLook?(): void
  /** After a try: whatever failed would fail with the other models, too. */
  isHopeless?(): boolean
  /** After a try, for each of its agents whose spec has no value yet. */
  onUnfinished?(position: number, agent: Agent): unknown
}

/** Why an agent that was asked for JSON brought nothing. Small models greet instead, and that is no fault of the web. */
export function whyNothing({ error, result }: Agent): string | undefined {
  if (error) return cutLine(error, REASON_LENGTH)
  return result && !jsonOf(result) ? `the model answered "${cutLine(result, REASON_LENGTH)}"` : undefined
}

/** What the tries of one stage have in common. */
interface Work<Value> extends Stage<Value> {
  runs: Pick<StudyRuns<StagedRun>, 'app' | 'save' | 'saveSoon' | 'stop'>
  run: Live<StagedRun>
  progress: StageProgress<Value>
  positions: Map<string, number>
  /** Results of no use, by their agents: the next look would judge them again. */
  useless: WeakMap<Agent, string | null>
}

/** For every spec its value, or nothing when no rung gave one. A stop ends it early with what it has. */
export async function stage<Value>(
  runs: Work<Value>['runs'],
  run: Live<StagedRun>,
  what: Stage<Value>,
): Promise<(Value | undefined)[]> {
  const { title, specs } = what
  assertSwarmSize(specs.length)
  const progress = (run.cp.stages[title] ??= { done: {}, round: 0, active: null }) as StageProgress<Value>
  const positions = new Map(specs.map(({ name }, position) => [name.slice(0, NAME_LENGTH), position]))
  const work: Work<Value> = { ...what, runs, run, progress, positions, useless: new WeakMap() }
  const pending = () => specs.filter((_, position) => !(position in progress.done))

  if (progress.active) {
    // Agents are saved as they finish and the run a little later, and a start loads only the newest of them.
    await take(work, await runs.app.store.loadSwarm<Agent>(progress.active))
    await finishTry(work, ' (resumed)')
  }
  const goesOn = () => progress.round < run.ladder.length && !run.signal.aborted && !what.isHopeless?.()
  while (goesOn() && pending().length) {
    await startTry(work, pending())
    await finishTry(work)
  }
  run.unfinished[title] = pending().length
  return specs.map((_, position) => progress.done[position])
}

async function startTry<Value>(work: Work<Value>, specs: StageSpec[]) {
  const { runs, run, title, progress } = work
  const { ref, label } = run.ladder[progress.round]
  const end = `: ${title}${progress.round ? ` (try ${progress.round + 1}, ${label})` : ''}`
  try {
    await runs.app.agents.spawnSwarm({
      // A long name gives way to what sets this swarm apart from the run's others.
      name: cutEnd(run.name, Math.max(LEAST_NAME, NAME_LENGTH - end.length)) + end,
      agents: specs.map((spec) => ({ ...spec, model: ref, reasoningEffort: 'max', staged: true })),
      parentChatId: run.chatId,
      createdBy: 'assistant',
      owner: run.owner,
      signal: run.signal,
      onWritten({ swarmId }) {
        run.swarms.push(swarmId)
        progress.active = swarmId
        runs.save(run)
      },
    })
  } catch (error) {
    if ((error as Error).message !== 'Stopped') throw error
    stopRun(work)
  }
}

/** Who stops the swarm of a try does not ask for the next try. */
function stopRun<Value>({ runs, run }: Work<Value>): void {
  if (!run.signal.aborted) void runs.stop(run)
}

async function finishTry<Value>(work: Work<Value>, remark = ''): Promise<void> {
  const { runs, run, title, progress } = work
  const label = `${title}, try ${progress.round + 1}${remark}`
  const agents = progress.active ? await collect(work, progress.active, label) : []
  for (const agent of agents) {
    const position = openPosition(work, agent)
    if (position !== undefined) await work.onUnfinished?.(position, agent)
  }
  progress.active = null
  progress.round++
  runs.save(run)
}

/** Watches one try until its agents have finished, the last ones are cut off or the run is stopped. */
async function collect<Value>(work: Work<Value>, swarmId: string, label: string): Promise<Agent[]> {
  const { runs, run } = work
  const { app } = runs
  const manager = app.agents
  if (manager.stoppedSwarms.has(swarmId)) stopRun(work)
  using _ = manager.whenStopped(swarmId, () => stopRun(work))
  // The person may retry agents in the panel, and remove those whose results have not been taken yet.
  const agents = new Set<Agent>()
  const look = async (): Promise<Agent[]> => {
    for (const agent of manager.swarm(swarmId).workers) agents.add(agent)
    // Counted first: one that finishes while results are taken gets another look.
    const working = [...agents].filter(isWorking)
    await take(work, agents)
    runs.saveSoon(run, run.dirty ? SAVE_RESULTS_MS : SAVE_MS)
    run.note = `${label}: ${agents.size - working.length} of ${agents.size} finished`
    run.onWait?.(pauseOfAll(working, Date.now())?.said)
    work.onLook?.()
    return working
  }
  const nextLook = async (working: Agent[]) => {
    const ids = working.map(({ id }) => id)
    await manager.wait(ids, config.stagePoll, run.signal)
    return look()
  }

  let isOverdue = overdueClock()
  let working = await look()
  while (working.length && !run.signal.aborted) {
    // The time for which the person holds the swarm is not the agents' fault.
    if (manager.getSwarmJob(swarmId).paused) isOverdue = overdueClock()
    else if (!app.restarting && isOverdue(agents.size - working.length, agents.size)) break
    working = await nextLook(working)
  }
  // At a quit they are left as they are, to go on after the next start.
  if (working.length && !app.store.closed) {
    await stopAll(manager, working)
    await nextLook(working)
  }
  // What comes next has agents of its own, which nobody has paused.
  while (manager.getSwarmJob(swarmId).paused && !run.signal.aborted) {
    run.onWait?.(PAUSED)
    await sleep(config.stagePoll, run.signal).catch(() => {})
  }
  run.onWait?.()
  return [...agents]
}

/** Whether a try has lasted too long, or waits in vain for its last few. Its time stands still while the PC sleeps. */
function overdueClock(): (finished: number, total: number) => boolean {
  const began = performance.now()
  let last = { finished: -1, at: began }
  return (finished, total) => {
    const now = performance.now()
    if (finished !== last.finished) last = { finished, at: now }
    const onlyStragglers = finished / total >= QUORUM && now - last.at > config.stragglerWait
    return onlyStragglers || now - began > config.roundCap
  }
}

/** The queued ones stand last and go first, or each would start in the place of one that was stopped. */
async function stopAll(manager: AgentManager, agents: Agent[]): Promise<void> {
  const breathe = breather()
  for (const { id } of agents.toReversed()) {
    manager.stop(id)
    await breathe()
  }
}

/** Keeps every usable result whose spec has none yet. */
async function take<Value>(work: Work<Value>, agents: Iterable<Agent>): Promise<void> {
  for (const agent of agents) {
    const position = openPosition(work, agent)
    const { status, result } = agent
    if (position === undefined || status !== 'done' || work.useless.get(agent) === result) continue
    const value = await accepted(work, agent)
    if (value == null) work.useless.set(agent, result)
    else {
      work.progress.done[position] = value
      work.run.dirty = true
    }
  }
}

function openPosition<Value>({ positions, progress }: Work<Value>, { name }: Agent): number | undefined {
  const position = positions.get(name)
  return position === undefined || position in progress.done ? undefined : position
}

async function accepted<Value>({ accept }: Work<Value>, agent: Agent) {
  try {
    return await accept(agent.result ?? '', agent)
  } catch {
    return undefined
  }
}
