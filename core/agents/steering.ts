import { type Agent, isActive, isStraggler, isWorking } from '../../common/agents/agent.ts'
import {
  MAX_EXTRA_TASK,
  MAX_INSTRUCTIONS,
  MAX_STEERING_NOTE,
  type SwarmAction,
  type SwarmJob,
  takesMore,
} from '../../common/agents/swarm.ts'
import type { App } from '../../common/app.ts'
import { type LadderRung, modelLadder } from '../models/ladder.ts'
import { breather } from '../system/breather.ts'
import type { AgentManager } from './agent-manager.ts'
import { chatAwaits } from './chat-report.ts'
import { pump } from './queue.ts'
import { type LiveAgent, markRetried, publicAgent } from './record.ts'
import { type SpawnOptions, swarmNameOf } from './spawn.ts'

/** Of the notes and of the actions, so many are kept. */
const KEPT = 20
const EXTRA_NAME = 40

export function pauseSwarm(manager: AgentManager, swarmId: string, by = 'user'): SwarmJob {
  assertOpen(manager, swarmId)
  return record(manager, swarmId, { action: 'pause', by }, { paused: true, pausedAt: Date.now() })
}

export function resumeSwarm(manager: AgentManager, swarmId: string, by = 'user'): SwarmJob {
  assertOpen(manager, swarmId)
  const job = record(manager, swarmId, { action: 'resume', by }, { paused: false, pausedAt: null })
  pump(manager)
  return job
}

export function steerSwarm(manager: AgentManager, swarmId: string, text: string, by = 'user'): SwarmJob {
  const note = withinLength(text, 'Steering note', MAX_STEERING_NOTE)
  assertOpen(manager, swarmId)
  // The members remember notes of a job that has ended since.
  const seen = manager
    .members(swarmId)
    .reduce((most, { _steeringSeen = 0 }) => Math.max(most, _steeringSeen), 0)
  const number = Math.max(seen, lastNote(manager, swarmId)) + 1
  const { steeringNotes = [] } = manager.getSwarmJob(swarmId)
  const change = { steeringNotes: [...steeringNotes, { number, note, at: Date.now(), by }].slice(-KEPT) }
  return record(manager, swarmId, { action: 'steer', by, note }, change)
}

/** The oldest note that this member has not had yet; it counts as received from now on. */
export function nextSteeringNote(manager: AgentManager, agent: LiveAgent): string | undefined {
  if (!agent.swarmId || agent._ctrl?.signal.aborted) return
  const { steeringNotes = [] } = manager.getSwarmJob(agent.swarmId)
  const next = steeringNotes.find(({ number }) => number > (agent._steeringSeen ?? 0))
  if (next) agent._steeringSeen = next.number
  return next?.note
}

const lastNote = (manager: AgentManager, swarmId: string) =>
  manager.getSwarmJob(swarmId).steeringNotes?.at(-1)?.number ?? 0

export function addSwarmWorker(manager: AgentManager, swarmId: string, text: string, by = 'user'): LiveAgent {
  const task = withinLength(text, 'New worker task', MAX_EXTRA_TASK)
  assertTakesMore(manager, swarmId)
  assertOpen(manager, swarmId)
  const { workers } = manager.swarm(swarmId)
  if (!workers.length) throw new Error(`No swarm ${swarmId}.`)
  const name = `Extra: ${task.slice(0, EXTRA_NAME)}`
  const worker = manager.spawn({ ...copyOf(manager, workers[0]), name, task, area: null, focus: null })
  const { count = workers.length } = manager.getSwarmJob(swarmId)
  record(manager, swarmId, { action: 'add_worker', by, note: task }, { count: count + 1 })
  answerAnew(manager, swarmId)
  return worker
}

/** A finished swarm takes instructions too: its reports can be merged again. */
export function setSwarmInstructions(manager: AgentManager, swarmId: string, text: string): SwarmJob {
  if (!manager.members(swarmId).length) throw new Error(`No swarm ${swarmId}.`)
  const instructions = text.trim().slice(0, MAX_INSTRUCTIONS)
  const change = { instructions, instructionsEdited: true, instructionsAt: Date.now() } as const
  return record(manager, swarmId, { action: 'set_instructions', by: 'user', note: instructions }, change)
}

/** Gives the task of every worker that did not finish to a new one, on the next model of the ladder. */
export async function retryStragglers(manager: AgentManager, swarmId: string, by = 'user') {
  if (!swarmId) throw new Error('No such swarm.')
  const stragglers = stragglersOf(manager.swarm(swarmId).workers)
  const retried: LiveAgent[] = []
  if (!stragglers.length) return { retried, stragglers: 0 }
  assertTakesMore(manager, swarmId)
  const breathe = breather()
  for (const straggler of stragglers) {
    const { ref: model } = await nextRung(manager.app, straggler)
    // Another call, or the person, has seen to it meanwhile.
    if (straggler.retried || !isStraggler(straggler)) continue
    retried.push(manager.spawn({ ...copyOf(manager, straggler), model }))
    markRetried(manager, straggler)
    await breathe()
  }
  if (!retried.length) return { retried, stragglers: 0 }
  record(manager, swarmId, { action: 'retry_stragglers', by, note: `${retried.length} retried` })
  answerAnew(manager, swarmId)
  return { retried, stragglers: retried.length }
}

/** Has a swarm merged once more. False when nobody waits for its answer. */
export const mergeAgain = (manager: AgentManager, swarmId: string, instructions?: string): boolean =>
  answerAnew(manager, swarmId, {
    reconcile: true,
    ...(instructions && { instructions, instructionsEdited: true }),
  })

/** An answer that stands is made again, for the same chat; until then it takes in whatever comes. */
function answerAnew(manager: AgentManager, swarmId: string, change: Partial<SwarmJob> = {}): boolean {
  const last = manager.jobs.last(swarmId)
  if (!last.createdBy) return false
  const running = manager.swarmJobs.get(swarmId)
  if (running && !running.telling) return true
  running?.telling?.abort()
  manager.startJob(swarmId, { ...(last as SwarmJob), ...change, startedAt: Date.now() })
  return true
}

/** A worker that a restart has paused is no straggler: it goes on by itself. */
export const stragglersOf = (workers: Agent[]) =>
  workers.filter((agent) => isStraggler(agent) && !agent.resume)

export async function nextRung(app: App, { model }: Agent): Promise<LadderRung> {
  const ladder = await modelLadder(app, model)
  const position = Math.max(
    0,
    ladder.findIndex(({ ref }) => ref.id === model.id),
  )
  return ladder[Math.min(position + 1, ladder.length - 1)]
}

/**
 * "Stop all": what has been found by then is still merged for the person, unless there is nothing, or only the merge
 * was left to stop. True when it is.
 */
export async function stopWorkers(manager: AgentManager, swarmId: string): Promise<boolean> {
  const { workers } = manager.swarm(swarmId)
  const job = manager.getSwarmJob(swarmId)
  const working = workers.filter(isWorking)
  // Without a job of its own, its chat merges it once nobody works any more.
  const isMerged = job.createdBy ? job.reconcile : chatAwaits(manager, workers)
  if (!isMerged || !working.length || !workers.some(({ status }) => status === 'done')) {
    await stopSwarm(manager, swarmId)
    return false
  }
  if (job.paused) manager.jobs.set(swarmId, { ...(job as SwarmJob), paused: false, pausedAt: null })
  await stopEach(manager, working)
  return true
}

/** A swarm that is stopped as a whole merges and announces nothing any more. */
export async function stopSwarm(manager: AgentManager, swarmId: string): Promise<void> {
  if (manager.swarms.has(swarmId)) manager.stoppedSwarms.add(swarmId)
  else manager.stoppedSwarms.delete(swarmId)
  manager.swarmStops.get(swarmId)?.abort()
  manager.swarmStops.delete(swarmId)
  manager.jobs.end(swarmId)
  await stopEach(manager, manager.members(swarmId).filter(isWorking))
}

async function stopEach(manager: AgentManager, members: LiveAgent[]): Promise<void> {
  for (const member of members) manager.queue.delete(member)
  const breathe = breather()
  for (const { id } of members) {
    manager.stop(id)
    await breathe()
  }
}

function withinLength(given: string, what: string, most: number): string {
  const text = given.trim()
  if (!text || text.length > most) throw new Error(`${what} must be 1-${most} characters.`)
  return text
}

function assertOpen(manager: AgentManager, swarmId: string): void {
  if (!swarmId) throw new Error('No such swarm.')
  const members = manager.members(swarmId)
  if (!members.length) throw new Error(`No swarm ${swarmId}.`)
  const swarm = manager.swarm(swarmId)
  const isOpen =
    members.some(isActive) ||
    manager.getSwarmJob(swarmId).paused ||
    (takesMore(swarm) && swarm.workers.some(isStraggler))
  if (!isOpen) throw new Error('This swarm is finished, so steering is closed.')
}

function assertTakesMore(manager: AgentManager, swarmId: string): void {
  if (!takesMore(manager.swarm(swarmId)))
    throw new Error('This swarm works for a study or a workflow, which takes no more agents.')
}

/** A worker like this one. It gets only the notes that come after it, and may ask the person who sends it out. */
const copyOf = (manager: AgentManager, worker: LiveAgent): SpawnOptions => ({
  ...publicAgent(worker),
  outboxId: null,
  autoApprove: false,
  headless: false,
  // Handed on as it is, a list without groups would mean all of them.
  allow: worker.allow ?? (worker.tools.length ? null : ['make_deck']),
  _steeringSeen: lastNote(manager, worker.swarmId!),
})

interface Control {
  action: SwarmAction
  by: string
  note?: string
}

/** Changes the swarm's job, or makes one to hold the change, and tells of it. */
function record(manager: AgentManager, swarmId: string, control: Control, change: Partial<SwarmJob> = {}) {
  const at = Date.now()
  const [first] = manager.members(swarmId)
  // Nobody waits for a job that has ended, whatever becomes of its swarm.
  const { createdBy: _, ...ended } = manager.jobs.last(swarmId)
  const known = manager.jobs.get(swarmId) ?? ended
  const job: SwarmJob = {
    reconcile: true,
    instructions: '',
    startedAt: at,
    steeringNotes: [],
    ...(first?.owner && { owner: first.owner }),
    ...known,
    name: swarmNameOf(known.name || first?.swarmName),
    ...change,
    activity: [...(known.activity ?? []), { note: '', ...control, at }].slice(-KEPT),
  }
  manager.jobs.set(swarmId, job)
  manager.app.events.emit('swarm.steered', { swarmId, ...control, at })
  return job
}
