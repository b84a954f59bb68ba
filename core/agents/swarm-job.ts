import type { Agent } from '../../common/agents/agent.ts'
import { type SwarmJob, tokensOf } from '../../common/agents/swarm.ts'
import { errorText } from '../../common/errors.ts'
import { MINUTE } from '../../common/time.ts'
import { formatTokens } from '../../common/tokens.ts'
import type { AgentManager } from './agent-manager.ts'
import { exportSwarm } from './export.ts'
import { assertAnyResult, mergeSwarm, waitForWorkers } from './merge.ts'
import { answerOf } from './report.ts'
import { swarmNameOf, swarmStop } from './spawn.ts'
import type { Progress } from './wait.ts'

/** A background job that runs. */
export interface RunningJob {
  stop: AbortController
  /** Set once the answer stands: takes back the note that waits for its chat. */
  telling?: AbortController
}

interface Outcome {
  reconciler?: Agent
  /** Why there is no combined answer. */
  error?: string
  /** The folder with the reports. */
  saved?: string
  aborted?: boolean
}

export function startJob(manager: AgentManager, swarmId: string, job: SwarmJob): void {
  // The swarm may have been steered while it was launched.
  manager.jobs.set(swarmId, { ...manager.jobs.get(swarmId), ...job })
  runJob(manager, swarmId, job)
}

/** The job stays on the disk until its answer has been told: a restart runs it again from its beginning. */
export async function runJob(manager: AgentManager, swarmId: string, job: SwarmJob): Promise<void> {
  const running: RunningJob = { stop: new AbortController() }
  manager.swarmJobs.set(swarmId, running)
  try {
    const outcome = await combine(manager, swarmId, job, running.stop.signal)
    if (outcome.aborted) return
    const { signal } = (running.telling = new AbortController())
    outcome.saved = await saveReports(manager, swarmId, job)
    await announce(manager, swarmId, job, outcome, signal)
    if (!signal.aborted) manager.jobs.end(swarmId)
  } catch (error) {
    console.error(`The end of swarm ${swarmId} could not be told:`, error)
  } finally {
    if (manager.swarmJobs.get(swarmId) === running) manager.swarmJobs.delete(swarmId)
  }
}

export function takeOverJob(manager: AgentManager, swarmId: string): SwarmJob | undefined {
  const job = manager.jobs.get(swarmId)
  if (!job?.createdBy) return
  const running = manager.swarmJobs.get(swarmId)
  running?.stop.abort()
  running?.telling?.abort()
  manager.jobs.end(swarmId)
  return job
}

/** Waits for the workers, merges their reports and saves them. */
export async function finishSwarm(
  manager: AgentManager,
  swarmId: string,
  job: SwarmJob,
  stop?: AbortSignal,
  progress?: Progress,
): Promise<Outcome> {
  const outcome = await combine(manager, swarmId, job, stop, progress)
  if (!outcome.aborted) outcome.saved = await saveReports(manager, swarmId, job)
  return outcome
}

async function combine(
  manager: AgentManager,
  swarmId: string,
  job: SwarmJob,
  stop?: AbortSignal,
  progress?: Progress,
): Promise<Outcome> {
  const signal = AbortSignal.any([swarmStop(manager, swarmId), ...(stop ? [stop] : [])])
  const outcome: Outcome = {}
  try {
    if (job.reconcile) Object.assign(outcome, await mergeAll(manager, swarmId, job, signal, progress))
    else {
      await waitForWorkers(manager, swarmId, signal, progress)
      assertAnyResult(manager.swarm(swarmId).workers)
    }
  } catch (error) {
    outcome.error = errorText(error)
  }
  return signal.aborted ? { ...outcome, aborted: true } : outcome
}

/** Gives the folder, if the job wants one. */
export async function saveReports(
  manager: AgentManager,
  swarmId: string,
  { exportDir }: Pick<SwarmJob, 'exportDir'>,
): Promise<string | undefined> {
  if (exportDir === null || manager.members(swarmId)[0]?.private) return
  try {
    return await exportSwarm(manager, swarmId, exportDir)
  } catch (error) {
    console.error(`The reports of swarm ${swarmId} could not be saved:`, error)
  }
}

/** Merges again when a worker was added or retried while the answer was being written. */
async function mergeAll(
  manager: AgentManager,
  swarmId: string,
  { instructions, parentChatId, createdBy, owner, startedAt }: SwarmJob,
  signal: AbortSignal,
  progress?: Progress,
): Promise<Outcome> {
  const options = { instructions, parentChatId, createdBy, owner, signal, progress, reuseFrom: startedAt }
  for (;;) {
    const { reconciler, workers } = await mergeSwarm(manager, swarmId, options)
    const merged = new Set(workers)
    if (!manager.swarm(swarmId).workers.every((worker) => merged.has(worker))) continue
    return {
      reconciler,
      ...(reconciler.status !== 'done' && reconciler.error && { error: reconciler.error }),
    }
  }
}

async function announce(
  manager: AgentManager,
  swarmId: string,
  job: SwarmJob,
  outcome: Outcome,
  signal: AbortSignal,
) {
  const { store, chats, events, tenant } = manager.app
  const { name, parentChatId, owner } = job
  const isAnyDone = manager.swarm(swarmId).workers.some(isDone)
  const chat = job.notify !== false && parentChatId ? store.getChat(parentChatId) : undefined
  if (chat) {
    // A kill may have come between the note and the end of the job.
    const isTold = chat.messages.some(
      (note) => note.role === 'assistant' && note.swarmId === swarmId && note.createdAt >= job.startedAt,
    )
    if (isTold) return
    const { model } = outcome.reconciler ?? manager.members(swarmId)[0] ?? {}
    const text = swarmSummary(manager, swarmId, job, outcome)
    const meta = { swarmId, ...(outcome.error && !isAnyDone && { failed: true }) }
    await chats.postNote(chat.id, text, { model, source: 'swarm', meta, signal })
  } else if (outcome.error) {
    const what = isAnyDone ? 'could not be combined' : 'did not finish'
    events.emit('toast', { kind: 'bad', text: `Swarm "${name}" ${what}: ${outcome.error}`, owner })
  } else {
    const saved = outcome.saved && !tenant ? '; saved to Downloads' : ''
    events.emit('toast', { kind: 'good', text: `Swarm "${name}" finished${saved}`, owner })
  }
}

const isDone = ({ status }: Agent) => status === 'done'

export function swarmSummary(
  manager: AgentManager,
  swarmId: string,
  job: SwarmJob,
  outcome: Outcome,
): string {
  const { reconciler, error, saved } = outcome
  const { workers } = manager.swarm(swarmId)
  const name = swarmNameOf(job.name || workers[0]?.swarmName)
  const done = workers.filter(isDone).length
  const failed = done < workers.length ? ` (${workers.length - done} did not)` : ''
  const tokens = formatTokens(tokensOf(workers))
  const minutes = Math.max(1, Math.round((Date.now() - job.startedAt) / MINUTE))
  const reports = done ? 'Every report' : 'What they wrote'
  const place = saved && !manager.app.tenant ? `. ${reports} is saved in ${saved}` : ''
  const head = `**Swarm "${name}" ${done ? 'finished' : 'did not finish'}.** ${done} of ${workers.length} agents finished${failed}, ${tokens} tokens, ${minutes} min${place}.`
  if (error) return `${head}\n\n${done ? 'The combined answer could not be made: ' : ''}${error}`
  return reconciler ? `${head}\n\n${answerOf(reconciler) || '(the reconciler produced nothing)'}` : head
}
