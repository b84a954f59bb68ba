import { type Agent, oldestFirst } from '../../common/agents/agent.ts'
import { byRole, type SwarmJob, type SwarmMembers } from '../../common/agents/swarm.ts'
import type { App } from '../../common/app.ts'
import type { Checkpoint } from '../../common/chats/chats.ts'
import { inEachOrganisation } from '../web-mode/organisations.ts'
import { clearFinished, compactNow, message, remove, removeAll, stop } from './commands.ts'
import { exportSwarm } from './export.ts'
import { type Launched, type LaunchOptions, launchSwarm } from './launch.ts'
import { loadAgents } from './load.ts'
import { type MergeOptions, reconcile } from './merge.ts'
import { type LiveAgent, lightAgent, publicAgent } from './record.ts'
import { answerOf, report } from './report.ts'
import { type RequestContext, requestedAgent } from './requests.ts'
import { markForResume, pauseForRestart, type RestartCounts, resumeAfterRestart } from './restart.ts'
import { AgentSaver } from './saver.ts'
import { type SpawnOptions, type Swarm, type SwarmOptions, spawn, spawnSwarm, whenStopped } from './spawn.ts'
import {
  addSwarmWorker,
  mergeAgain,
  pauseSwarm,
  resumeSwarm,
  retryStragglers,
  setSwarmInstructions,
  steerSwarm,
  stopSwarm,
  stopWorkers,
} from './steering.ts'
import { type RunningJob, startJob } from './swarm-job.ts'
import { SwarmJobs } from './swarm-jobs-file.ts'
import { Turnstile } from './turnstile.ts'
import { type Progress, wait, waitWithProgress } from './wait.ts'

declare module '../../common/app.ts' {
  interface App {
    agents: AgentManager
  }
}

/** Starts background agents and swarms of them, runs them in order, and keeps them across restarts. */
export class AgentManager {
  app: App
  /** The live records, in the order in which they were made; and the same by their swarm. */
  agents = new Map<string, LiveAgent>()
  swarms = new Map<string, Set<LiveAgent>>()
  /** Agents that wait to start, first in, first out. */
  queue = new Set<LiveAgent>()
  /** How many runs are in progress. */
  running = 0
  /** The queue is being worked off; that takes several turns of the event loop when it is long. */
  pumping = false
  turnstile = new Turnstile()
  /** A check for each call of `wait`: whether its agents have ended. */
  waiters = new Set<() => void>()
  /** The agent that is open in the window's panel, and in each web user's. */
  watched: string | null = null
  webWatch = new Map<string, string>()
  /** Finished agents that still have their conversation in memory, the oldest first. */
  remembered = new Set<LiveAgent>()
  saver: AgentSaver
  jobs: SwarmJobs
  /** The background jobs that run, by swarm. */
  swarmJobs = new Map<string, RunningJob>()
  /** By swarm, what tells those who launch or merge it that it is stopped. */
  swarmStops = new Map<string, AbortController>()
  /** Swarms stopped as a whole since the start, for whoever waits for one and was not there to hear of it. */
  stoppedSwarms = new Set<string>()
  restartTimer: NodeJS.Timeout | undefined

  constructor(app: App) {
    this.app = app
    this.saver = new AgentSaver(this)
    this.jobs = new SwarmJobs(this)
    loadAgents(this)
    app.store.watchChats({
      deleted: (chatId, wasPrivate) =>
        wasPrivate && this.removeAll((agent) => agent.parentChatId === chatId && !!agent.private),
    })
  }

  /** The form that is saved and sent, and the one for lists. */
  publicAgent = publicAgent
  lightAgent = lightAgent
  /** An agent's outcome as text for a model, and its answer alone. */
  report = report
  answerOf = answerOf

  /** Newest first. */
  list(): LiveAgent[] {
    return [...this.agents.values()].sort((a, b) => oldestFirst(b, a))
  }

  get(id: string): LiveAgent | undefined {
    return this.agents.get(id)
  }

  agentOf(id: string): LiveAgent {
    const agent = this.agents.get(id)
    if (!agent) throw new Error(`No agent ${id}`)
    return agent
  }

  isWatched(id: string): boolean {
    return this.watched === id || this.webWatch.values().some((watched) => watched === id)
  }

  /** Without an owner: whether the agent exists. */
  ownedBy(agent: Agent | undefined, owner?: string | null): boolean {
    return !!agent && (!owner || agent.owner === owner)
  }

  /** Whether the swarm has members, and every one of them is this person's. */
  ownsSwarm(swarmId: string, owner: string): boolean {
    const members = this.members(swarmId)
    return members.length > 0 && members.every((member) => member.owner === owner)
  }

  members(swarmId: string): LiveAgent[] {
    return [...(this.swarms.get(swarmId) ?? [])]
  }

  swarm(swarmId: string): SwarmMembers<LiveAgent> {
    return byRole(this.members(swarmId))
  }

  /** Makes one agent, saves it and queues it. */
  spawn(options: SpawnOptions): LiveAgent {
    return spawn(this, options)
  }

  /** Makes an agent from a request, of which only the fields that a person may set are taken. */
  spawnRequested(request: unknown, context: RequestContext): LiveAgent {
    return spawn(this, requestedAgent(this.app, request, context))
  }

  /** Makes agents under one new swarm id. Nobody waits for them, and nothing merges their reports. */
  spawnSwarm(options: SwarmOptions): Promise<Swarm> {
    return spawnSwarm(this, options)
  }

  /** Whether there is such an agent. */
  stop(id: string): boolean {
    return stop(this, id)
  }

  /** Gives a finished agent a follow-up, and queues it again. */
  message(id: string, text: string): LiveAgent {
    return message(this, id, text)
  }

  remove(id: string): void {
    remove(this, id)
  }

  removeAll(fits: (agent: Agent) => boolean): Promise<void> {
    return removeAll(this, fits)
  }

  /** Removes the finished agents that nothing is made of any more. */
  clearFinished(isOwn: (agent: Agent) => boolean): Promise<void> {
    return clearFinished(this, isOwn)
  }

  /** Until none of the agents works any more, the time is up or the signal fires. Never fails. */
  wait(ids: string[], timeoutMs: number, signal?: AbortSignal): Promise<void> {
    return wait(this, ids, timeoutMs, signal)
  }

  waitWithProgress(ids: string[], timeoutMs: number, signal?: AbortSignal, progress?: Progress) {
    return waitWithProgress(this, ids, timeoutMs, signal, progress)
  }

  compactNow(id: string, options: { force?: boolean } = {}): ReturnType<typeof compactNow> {
    return compactNow(this, id, options)
  }

  getCheckpoints(id: string): { checkpoints: Checkpoint[] } {
    return { checkpoints: this.agentOf(id).checkpoints ?? [] }
  }

  /** Plans a swarm and starts it; its answer is posted, or with `wait` returned. */
  launchSwarm(options: LaunchOptions): Promise<Launched> {
    return launchSwarm(this, options)
  }

  /** Has a swarm waited for, merged, exported and announced in the background, also across restarts. */
  startJob(swarmId: string, job: SwarmJob): void {
    startJob(this, swarmId, job)
  }

  getSwarmJob(swarmId: string): Partial<SwarmJob> {
    return this.jobs.get(swarmId) ?? {}
  }

  /** Waits for the workers, has their reports merged, and gives the agent that wrote the answer. */
  reconcile(options: MergeOptions): Promise<LiveAgent> {
    return reconcile(this, options)
  }

  /** Writes every report into a folder under `dir` (else Downloads), and gives its path. */
  exportSwarm(swarmId: string, dir?: string): Promise<string> {
    return exportSwarm(this, swarmId, dir)
  }

  pauseSwarm = (swarmId: string, by = 'user') => pauseSwarm(this, swarmId, by)
  resumeSwarm = (swarmId: string, by = 'user') => resumeSwarm(this, swarmId, by)
  steerSwarm = (swarmId: string, note: string, by = 'user') => steerSwarm(this, swarmId, note, by)
  addSwarmWorker = (swarmId: string, task: string, by = 'user') => addSwarmWorker(this, swarmId, task, by)
  setSwarmInstructions = (swarmId: string, text: string) => setSwarmInstructions(this, swarmId, text)
  retryStragglers = (swarmId: string, by = 'user') => retryStragglers(this, swarmId, by)
  stopSwarm = (swarmId: string) => stopSwarm(this, swarmId)
  stopWorkers = (swarmId: string) => stopWorkers(this, swarmId)
  mergeAgain = (swarmId: string, instructions?: string) => mergeAgain(this, swarmId, instructions)

  /** Whoever would start others in the place of a swarm's agents hears that it is stopped as a whole. */
  whenStopped(swarmId: string, hear: () => void): Disposable {
    return whenStopped(this, swarmId, hear)
  }

  /** Pauses agents, swarm jobs and answers for an update, the organisations' too. Without a restart they go on by themselves. */
  async pauseForRestart(): Promise<RestartCounts> {
    const organisations = inEachOrganisation(this.app, ({ agents }) => agents.pauseForRestart())
    return (await Promise.all([pauseForRestart(this), organisations]))[0]
  }

  /** For a quit: saves where everything is, and lets go of it. */
  markForResume(): void {
    markForResume(this)
  }

  async resumeAfterRestart(): Promise<RestartCounts> {
    const counts = await resumeAfterRestart(this)
    // Unless another pause, or a quit, has come in between.
    if (!this.app.restarting) await inEachOrganisation(this.app, ({ agents }) => agents.resumeAfterRestart())
    return counts
  }
}
