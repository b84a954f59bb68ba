import type { SwarmJob } from '../../common/agents/swarm.ts'
import type { App } from '../../common/app.ts'
import { type FileMeta, fileNameOf } from '../../common/files.ts'
import { nameOfLocal } from '../../common/models/local-models.ts'
import { toModelRef } from '../../common/models/model-ref.ts'
import { packPaths } from '../uploads/context-pack.ts'
import type { AgentManager } from './agent-manager.ts'
import { type PlanEntry, planSwarm } from './plan.ts'
import {
  type AgentMarks,
  assertSwarmSize,
  type SpawnOptions,
  type Swarm,
  spawnSwarm,
  swarmNameOf,
} from './spawn.ts'
import { finishSwarm, startJob, swarmSummary } from './swarm-job.ts'
import type { Progress } from './wait.ts'

const WORKER_NAME = 58
const AREAS_NAMED = 40
const CHARACTERS_PER_THOUSAND_TOKENS = 3600

type ForEveryWorker = 'attachments' | 'tools' | 'allow' | 'model' | 'maxSteps'

interface LaunchOptions
  extends Pick<SpawnOptions, ForEveryWorker | 'name' | 'parentChatId' | 'createdBy' | 'owner'> {
  goal: string
  /** As many as there are items, when it is no number. */
  count?: unknown
  items?: unknown[]
  /** Every worker's instructions, with `{focus}`, `{area}`, `{goal}`, `{n}` and `{count}`. */
  template?: string
  /** Folders and files of this PC, packed into one attachment. */
  contextPaths?: string[]
  reconcile?: boolean
  /** What the combined answer should be; the goal when absent. */
  instructions?: string
  signal?: AbortSignal
  progress?: Progress
  /** Waits for the whole swarm in this call. Nothing is posted, and nothing merges it after a restart. */
  wait?: boolean
  /** Hears of the swarm before that wait begins. */
  onStarted?(swarm: Swarm): void
  exportDir?: string | null
  agentExtra?: AgentMarks | null
}

interface Launched extends Swarm {
  meta: { agentIds: string[]; swarmId: string; count: number; reconcilerId?: string }
  /** For a model: that the swarm runs, or with `wait` its summary and answer. */
  text: string
}

export async function launchSwarm(manager: AgentManager, options: LaunchOptions): Promise<Launched> {
  const { app } = manager
  const { goal, items = [], parentChatId = null, createdBy = 'assistant', signal, progress } = options
  const count = Math.max(1, Math.floor(Number(options.count)) || items.length)
  assertSwarmSize(count)
  const name = swarmNameOf(options.name)
  const { attachments, contextNote } = await sharedContext(app, name, options)
  let problem = ''
  const plan = await planSwarm(manager, {
    ...options,
    count,
    contextNote,
    chatId: parentChatId,
    onFailure: (reason) => (problem = reason),
  })
  const model = await app.models.resolve(toModelRef(options.model, app.store.settings.agentModel), signal)
  if (signal?.aborted) throw new Error('Stopped')
  progress?.(`Starting ${count} agents`)

  const { tools, allow, maxSteps, owner, agentExtra, exportDir } = options
  const brief = { name, goal, count, template: options.template, hasAttachments: attachments.length > 0 }
  const specs = plan.map((entry, index) => ({
    name: entry.focus.slice(0, WORKER_NAME),
    task: workerTask(brief, entry, index + 1),
    model,
    tools,
    allow,
    maxSteps,
    attachments,
    ...entry,
    ...agentExtra,
  }))
  const jobOf = ({ agents: [first] }: Swarm): SwarmJob => ({
    name,
    reconcile: options.reconcile ?? true,
    instructions: options.instructions || goal,
    parentChatId,
    createdBy,
    startedAt: first.createdAt,
    ...(first.owner && { owner: first.owner }),
    ...(exportDir && { exportDir }),
  })
  const swarm = await spawnSwarm(manager, {
    name,
    agents: specs,
    parentChatId,
    createdBy,
    owner,
    signal,
    onWritten: (swarm) => options.wait || startJob(manager, swarm.swarmId, jobOf(swarm)),
  })
  const { swarmId } = swarm
  const meta = { agentIds: swarm.agents.map(({ id }) => id), swarmId, count }
  if (!options.wait)
    return {
      ...swarm,
      meta,
      text: `${startedText(app, swarm, plan, contextNote, options)}${unplanned(problem)}`,
    }

  const job = jobOf(swarm)
  options.onStarted?.(swarm)
  const outcome = await finishSwarm(manager, swarmId, job, signal, progress)
  manager.jobs.end(swarmId, job)
  const reconcilerId = outcome.reconciler?.id
  const text = swarmSummary(manager, swarmId, job, outcome)
  return { ...swarm, meta: { ...meta, ...(reconcilerId && { reconcilerId }) }, text }
}

/** What every worker is handed, and a few words on it. */
async function sharedContext(
  app: App,
  swarmName: string,
  { attachments = [], contextPaths = [], parentChatId, signal, progress }: LaunchOptions,
): Promise<{ attachments: FileMeta[]; contextNote: string }> {
  if (!contextPaths.length) {
    const names = attachments.map(({ name }) => name).join(', ')
    return { attachments, contextNote: attachments.length ? `the attached files ${names}` : '' }
  }
  if (app.tenant) {
    throw new Error(
      'Folders and files on the host PC are not available here. Attach files to the chat instead.',
    )
  }
  const folders = contextPaths.length > 1 ? 'folders' : 'folder'
  progress?.(`Packing ${contextPaths.length} ${folders} into one shared context`)
  const { meta, included, chars } = await packPaths(app.store, contextPaths, {
    name: `${fileNameOf(swarmName, 'swarm')} context.txt`,
    isPrivate: app.store.leavesNoTrace(parentChatId),
    signal,
  })
  if (meta.private) app.store.attachToPrivateChat(meta.id, parentChatId!)
  const thousands = Math.round(chars / CHARACTERS_PER_THOUSAND_TOKENS)
  return {
    attachments: [...attachments, meta],
    contextNote: `a context pack of ${included} files (about ${thousands}k tokens) from ${contextPaths.join(', ')}`,
  }
}

interface Brief {
  name: string
  goal: string
  count: number
  template?: string
  hasAttachments: boolean
}

function workerTask(brief: Brief, { area, focus }: PlanEntry, n: number): string {
  const { name, goal, count, template } = brief
  const values: Record<string, unknown> = { focus, area, goal, n, count }
  const body = template
    ? template.replace(/\{(focus|area|goal|n|count)\}/g, (_, key) => String(values[key]))
    : researchBrief(brief.hasAttachments)
  if (template?.includes('{focus}')) return body
  return [
    `You are agent ${n} of ${count} in the swarm "${name}". All ${count} agents work at the same time, each on a different assignment.`,
    `Overall goal: ${goal}`,
    `Your area: ${area}\nYour assignment: ${focus}`,
    body,
  ].join('\n\n')
}

function researchBrief(hasAttachments: boolean): string {
  const context = ' The attached context (files from this PC) is your main source; cite file paths.'
  return `Stay on your assignment; other agents cover the rest.${hasAttachments ? context : ''} Use web search and real pages to check facts and get current numbers, and cite the URLs.

Finish with a report: 1) findings, specific and concrete, 2) recommendations with the expected impact, 3) sources, 4) confidence and anything you could not confirm.`
}

const unplanned = (problem: string) =>
  problem &&
  ` Not all of it could be planned (${problem}), so some agents do the same work as others: tell the user that too.`

function startedText(
  app: App,
  { swarmId, swarmName, agents }: Swarm,
  plan: PlanEntry[],
  contextNote: string,
  { reconcile = true }: LaunchOptions,
): string {
  const [first] = agents
  const given = contextNote && `, each with ${contextNote}`
  const areas = [...new Set(plan.map(({ area }) => area))].slice(0, AREAS_NAMED).join('; ')
  const outcome = reconcile ? 'their reports are merged and the combined answer' : 'a summary'
  // A member of an organisation has no way to that folder.
  const saved = first.private || app.tenant ? '' : ', and every report is saved to Downloads'
  return `Started the swarm "${swarmName}" (${swarmId}): all ${agents.length} agents are running now on ${nameOfLocal(first.model.id)}${given}. Areas: ${areas}. When they finish, ${outcome} is posted in this chat automatically${saved}. Tell the user it is running and that they can watch it in the Agents panel; do not wait for it.`
}
