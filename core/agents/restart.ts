import { type Agent, isActive, isReconciler, isWorking } from '../../common/agents/agent.ts'
import { sleep } from '../../common/time.ts'
import { noteForResume, takeNoted } from '../chats/resume-file.ts'
import { config } from '../config.ts'
import { closeSteps } from '../store/interrupted.ts'
import { breather } from '../system/breather.ts'
import type { AgentManager } from './agent-manager.ts'
import { chatAwaits, tellChat } from './chat-report.ts'
import { RESTART_TOOL, RESUME_NOTE } from './conversation.ts'
import { enqueue } from './queue.ts'
import { type LiveAgent, setStatus } from './record.ts'
import { end } from './run.ts'
import { runJob } from './swarm-job.ts'
import { checkWaiters } from './wait.ts'

export const PAUSED = 'Paused for an app update; it picks up again after the restart'
const ENDED =
  'Interrupted by a restart of the app. It is not picked up again; check what it had already done.'

const ANSWER_PATIENCE = 10_000
const LOOK_EVERY = 50

export interface RestartCounts {
  agents: number
  chats: number
  jobs: number
}

/** Marks an agent as cut off by a restart; it neither saves nor tells. */
export function interrupt(agent: LiveAgent): void {
  agent.status = 'interrupted'
  agent.error = agent.noResume ? ENDED : PAUSED
  agent.endedAt ??= Date.now()
  agent._messages = undefined
  if (agent.noResume) closeSteps(agent.parts, RESTART_TOOL)
  else agent.resume = true
}

export async function pauseForRestart(manager: AgentManager): Promise<RestartCounts> {
  const { app } = manager
  app.restarting = true
  const active = [...manager.agents.values()].filter(isActive)
  for (const { stop } of manager.swarmJobs.values()) stop.abort()
  const chats = app.chats.pauseForRestart()
  noteForResume(app, chats)

  const breathe = breather()
  for (const agent of active) {
    if (agent.status === 'queued') giveUp(manager, agent)
    else if (agent._ctrl && !agent._ctrl.signal.aborted) {
      agent._pausing = true
      agent._ctrl.abort()
    }
    await breathe()
  }
  await until(() => !active.some((agent) => agent._pausing && isActive(agent)), config.pausePatience)
  for (const agent of active) if (agent._pausing && isActive(agent)) giveUp(manager, agent)
  await until(() => !chats.some((id) => app.chats.isBusy(id)), ANSWER_PATIENCE)

  manager.saver.flush()
  app.store.flushAll()
  app.usage.flushNow()
  clearTimeout(manager.restartTimer)
  manager.restartTimer = setTimeout(() => manager.resumeAfterRestart(), config.restartPatience).unref()
  return { agents: active.length, chats: chats.length, jobs: manager.jobs.ids().length }
}

/** Whatever the agent's run still does is no longer heard, so it cannot meet the run that follows. */
function giveUp(manager: AgentManager, agent: LiveAgent): void {
  interrupt(agent)
  end(manager, agent, { status: 'interrupted' })
}

async function until(isSo: () => boolean, patience: number): Promise<void> {
  const deadline = Date.now() + patience
  while (!isSo() && Date.now() < deadline) await sleep(LOOK_EVERY)
}

export function markForResume(manager: AgentManager): void {
  clearTimeout(manager.restartTimer)
  for (const { stop } of manager.swarmJobs.values()) stop.abort()
  // A queued agent lies on the disk as it is, and is picked up like any that was active.
  for (const agent of manager.agents.values()) {
    const { _ctrl: ctrl } = agent
    if (!ctrl) continue
    agent._ctrl = undefined
    if (ctrl.signal.aborted && !agent._pausing)
      Object.assign(agent, { status: 'stopped', endedAt: Date.now() })
    else interrupt(agent)
    manager.saver.now(agent)
    ctrl.abort()
  }
  manager.saver.flush()
}

export async function resumeAfterRestart(manager: AgentManager): Promise<RestartCounts> {
  const { app } = manager
  clearTimeout(manager.restartTimer)
  app.restarting = false
  await dropIdleJobs(manager)
  const resumed = await queueAgain(manager)
  // Another pause, or a quit, has come in between.
  if (app.restarting) return { agents: resumed.length, jobs: 0, chats: 0 }

  app.schedules.start()
  const chats = continueChats(manager, resumed)
  const jobs = manager.jobs.ids().filter((swarmId) => !isSeenTo(manager, swarmId))
  for (const swarmId of jobs) {
    const job = manager.jobs.get(swarmId)!
    if (!manager.swarmJobs.has(swarmId) && !job.launching) runJob(manager, swarmId, job)
  }
  for (const agent of manager.agents.values()) if (agent.untold) void tellChat(manager, agent)
  announce(manager, resumed)
  return { agents: resumed.length, jobs: jobs.length, chats }
}

/**
 * Drops swarms that were never launched whole, and jobs that only hold the steering of a finished one. For one that is
 * paused a study may wait.
 */
async function dropIdleJobs(manager: AgentManager): Promise<void> {
  const { jobs } = manager
  const halfLaunched = new Set<string | null>(jobs.halfLaunched.splice(0))
  if (halfLaunched.size) await manager.removeAll(({ swarmId }) => halfLaunched.has(swarmId))
  for (const swarmId of jobs.ids()) {
    const members = manager.members(swarmId)
    const { createdBy, paused } = jobs.get(swarmId)!
    const isWanted = createdBy || paused ? members.length > 0 : members.some(isWorking)
    if (!isWanted) jobs.drop(swarmId)
  }
}

async function queueAgain(manager: AgentManager): Promise<LiveAgent[]> {
  const { app } = manager
  const resumed: LiveAgent[] = []
  const breathe = breather()
  for (const agent of manager.agents.values()) {
    await breathe()
    if (app.restarting) break
    if (!agent.resume) continue
    delete agent.resume
    closeSteps(agent.parts, RESTART_TOOL)
    if (isReconciler(agent) && hasJob(manager, agent)) {
      // The job merges anew.
      end(manager, agent, {
        status: 'interrupted',
        error: 'Interrupted by a restart of the app',
        recovery: undefined,
      })
      continue
    }
    // An agent that has not begun, or has just been told something, needs no word on the restart.
    if (agent.parts.at(-1)?.type !== 'user')
      agent.parts.push({ type: 'user', text: RESUME_NOTE, startedAt: Date.now() })
    setStatus(manager, agent, { status: 'queued', error: null, endedAt: null, recovery: undefined })
    app.events.emit('agent.created', manager.lightAgent(agent))
    resumed.push(agent)
  }
  enqueue(manager, resumed)
  checkWaiters(manager)
  return resumed
}

const hasJob = ({ jobs }: AgentManager, { swarmId }: Agent) => !!swarmId && !!jobs.get(swarmId)

/** Whether a study, a workflow or a chat waits for the agents of a job that only holds how they were steered. */
function isSeenTo(manager: AgentManager, swarmId: string): boolean {
  const members = manager.members(swarmId)
  return !manager.jobs.get(swarmId)!.createdBy && (!!members[0]?.staged || chatAwaits(manager, members))
}

/** A chat goes on when the agents have finished that it was waiting for; a swarm with a job reports by itself. */
function continueChats(manager: AgentManager, resumed: Agent[]): number {
  const noted = takeNoted(manager.app)
  for (const [chatId, awaited] of noted) {
    const own = resumed.filter((agent) => agent.parentChatId === chatId && !isReconciler(agent))
    const waitFor = new Set([
      ...awaited.flatMap((id) => manager.get(id) ?? []),
      ...own.filter((agent) => !agent.staged && !hasJob(manager, agent)),
    ])
    manager.app.chats.continueAfterRestart(chatId, [...waitFor])
  }
  return noted.size
}

/** In an organisation everybody hears of their own. */
function announce({ app }: AgentManager, resumed: Agent[]): void {
  for (const [owner, { length }] of Map.groupBy(resumed, (agent) => (app.tenant ? agent.owner : undefined))) {
    const text = `Picked up ${length} ${length === 1 ? 'agent' : 'agents'} where they left off`
    app.events.tellPerson({ kind: 'info', text, owner })
  }
}
