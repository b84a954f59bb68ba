import { oldestFirst } from '../../common/agents/agent.ts'
import { byRole, type SwarmJob, type SwarmMembers } from '../../common/agents/swarm.ts'
import type { App } from '../../common/app.ts'
import type { Checkpoint } from '../../common/chats/chats.ts'
import { methodsOf } from '../system/methods.ts'
import { inEachOrganisation } from '../web-mode/organisations.ts'
import { markTold, reportToChat } from './chat-report.ts'
import { clearFinished, compactNow, message, remove, removeAll, stop } from './commands.ts'
import { exportSwarm } from './export.ts'
import { launchSwarm } from './launch.ts'
import { loadAgents } from './load.ts'
import { reconcile } from './merge.ts'
import { type LiveAgent, lightAgent, publicAgent } from './record.ts'
import { answerOf, report } from './report.ts'
import { type RequestContext, requestedAgent } from './requests.ts'
import { markForResume, pauseForRestart, type RestartCounts, resumeAfterRestart } from './restart.ts'
import { AgentSaver } from './saver.ts'
import { spawn, spawnSwarm, whenStopped } from './spawn.ts'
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
import { type RunningJob, saveReports, startJob, takeOverJob } from './swarm-job.ts'
import { SwarmJobs } from './swarm-jobs-file.ts'
import { Turnstile } from './turnstile.ts'
import { wait, waitWithProgress } from './wait.ts'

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

  #method = methodsOf<AgentManager>(this)

  /** The form that is saved and sent, and the one for lists. */
  publicAgent = publicAgent
  lightAgent = lightAgent
  /** An agent's outcome as text for a model, and its answer alone. */
  report = report
  answerOf = answerOf

  /** Makes one agent, saves it and queues it. */
  spawn = this.#method(spawn)
  /** Makes agents under one new swarm id. Nobody waits for them, and nothing merges their reports. */
  spawnSwarm = this.#method(spawnSwarm)
  /** Has an agent's report posted into its chat, unless a tool takes it before: then it is `markTold`. */
  reportToChat = this.#method(reportToChat)
  markTold = this.#method(markTold)
  /** Whether there is such an agent. */
  stop = this.#method(stop)
  /** Gives a finished agent a follow-up, and queues it again. */
  message = this.#method(message)
  remove = this.#method(remove)
  removeAll = this.#method(removeAll)
  /** Removes the finished agents that nothing is made of any more. */
  clearFinished = this.#method(clearFinished)
  /** Until none of the agents works any more, the time is up or the signal fires. Never fails. */
  wait = this.#method(wait)
  waitWithProgress = this.#method(waitWithProgress)
  compactNow = this.#method(compactNow)

  /** Plans a swarm and starts it; its answer is posted, or with `wait` returned. */
  launchSwarm = this.#method(launchSwarm)
  /** Has a swarm waited for, merged, exported and announced in the background, also across restarts. */
  startJob = this.#method(startJob)
  /** For whoever merges the swarm itself, and then saves the reports as its job would have: that tells nothing more. */
  takeOverJob = this.#method(takeOverJob)
  saveReports = this.#method(saveReports)
  /** Waits for the workers, has their reports merged, and gives the agent that wrote the answer. */
  reconcile = this.#method(reconcile)
  /** Writes every report into a folder under `dir` (else Downloads), and gives its path. */
  exportSwarm = this.#method(exportSwarm)
  pauseSwarm = this.#method(pauseSwarm)
  resumeSwarm = this.#method(resumeSwarm)
  steerSwarm = this.#method(steerSwarm)
  addSwarmWorker = this.#method(addSwarmWorker)
  setSwarmInstructions = this.#method(setSwarmInstructions)
  retryStragglers = this.#method(retryStragglers)
  stopSwarm = this.#method(stopSwarm)
  stopWorkers = this.#method(stopWorkers)
  mergeAgain = this.#method(mergeAgain)
  /** Whoever would start others in the place of a swarm's agents hears that it is stopped as a whole. */
  whenStopped = this.#method(whenStopped)
  /** For a quit: saves where everything is, and lets go of it. */
  markForResume = this.#method(markForResume)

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

  /** Makes an agent from a request, of which only the fields that a person may set are taken. */
  spawnRequested(request: unknown, context: RequestContext): LiveAgent {
    return this.spawn(requestedAgent(this.app, request, context))
  }

  getCheckpoints(id: string): { checkpoints: Checkpoint[] } {
    return { checkpoints: this.agentOf(id).checkpoints ?? [] }
  }

  getSwarmJob(swarmId: string): Partial<SwarmJob> {
    return this.jobs.get(swarmId) ?? {}
  }

  /** Pauses agents, swarm jobs and answers for an update, the organisations' too. Without a restart they go on by themselves. */
  async pauseForRestart(): Promise<RestartCounts> {
    const organisations = inEachOrganisation(this.app, ({ agents }) => agents.pauseForRestart())
    return (await Promise.all([pauseForRestart(this), organisations]))[0]
  }

  async resumeAfterRestart(): Promise<RestartCounts> {
    const counts = await resumeAfterRestart(this)
    // Unless another pause, or a quit, has come in between.
    if (!this.app.restarting) await inEachOrganisation(this.app, ({ agents }) => agents.resumeAfterRestart())
    return counts
  }
}
