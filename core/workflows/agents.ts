/** The nodes that put agents to work. Agents outlast a restart, so such a node then waits for those it has. */
import { type Agent, HOST_ONLY_GROUPS, isWorking } from '../../common/agents/agent.ts'
import { finalReconciler } from '../../common/agents/swarm.ts'
import { DEFAULT_MODEL } from '../../common/models/default-model.ts'
import { asText } from '../../common/text.ts'
import { agentCount } from '../../common/workflows/counts.ts'
import { workflowToolGroups } from '../../common/workflows/workflow.ts'
import { answerOf } from '../agents/report.ts'
import { finishSwarm, swarmSummary } from '../agents/swarm-job.ts'
import { SWARM_WAIT_MS } from '../agents/wait.ts'
import { isHostOnlyTool } from '../pc/tool-names.ts'
import { assertNotStopped } from '../studies/run.ts'
import type { LiveRun, Step } from './run.ts'

const AGENT_STEPS = 20

/** How every agent of a workflow thinks, whatever the settings say. Its result is the node's, not the chat's. */
export const WORKER = { model: DEFAULT_MODEL, reasoningEffort: 'max', staged: true } as const

export const originOf = ({ chatId, owner }: LiveRun) =>
  ({ parentChatId: chatId, createdBy: 'workflow', owner }) as const

const textsIn = (value: unknown) => (Array.isArray(value) ? value.map(asText) : undefined)

/** An `allow` list, even an empty one, takes the place of the groups. */
function equipment({ app, node: { type, config } }: Step) {
  const named = type === 'web' ? [] : (textsIn(config.tools) ?? [])
  const groups = named.filter(
    (group) => workflowToolGroups.includes(group) && !(app.tenant && HOST_ONLY_GROUPS.includes(group)),
  )
  return {
    tools: groups.length ? groups : ['web'],
    allow: textsIn(config.allow)?.filter((name) => !(app.tenant && isHostOnlyTool(name))),
    maxSteps: Math.max(0, Number.parseInt(asText(config.maxSteps), 10)) || null,
  }
}

/** The next node would build on what little had finished, and start agents of its own. */
function assertSwarmNotStopped({ app, state: { swarmId } }: Step): void {
  if (swarmId && app.agents.stoppedSwarms.has(swarmId)) throw new Error('Stopped by the user')
}

/** Whoever still works when the time is up is stopped: nobody would take the result. */
export async function waitFor(step: Step, ids: string[]): Promise<void> {
  const { app, run } = step
  await app.agents.wait(ids, SWARM_WAIT_MS, run.signal)
  assertNotStopped(run)
  assertSwarmNotStopped(step)
  for (const agent of ids.map((id) => app.agents.get(id)))
    if (agent && isWorking(agent)) app.agents.stop(agent.id)
}

export async function runAgent(step: Step): Promise<string> {
  const { app, runs, run, node, state, prompt } = step
  const { maxSteps, ...tools } = equipment(step)
  const brief = { name: node.label, task: prompt || node.label, maxSteps: maxSteps ?? AGENT_STEPS }
  state.agentId ??= app.agents.spawn({ ...brief, ...tools, ...WORKER, ...originOf(run) }).id
  runs.save(run)
  await waitFor(step, [state.agentId])

  const agent = app.agents.get(state.agentId)
  if (!agent) throw new Error('The agent vanished.')
  state.usage = agent.usage
  if (agent.status !== 'done') throw new Error(agent.error || 'The agent failed.')
  return answerOf(agent)
}

/** The members of the swarm that the node started before a restart. */
export const ownSwarm = ({ app, state }: Step): Agent[] =>
  state.swarmId ? app.agents.members(state.swarmId) : []

export async function runSwarm(step: Step): Promise<string> {
  const { app, node, state, prompt } = step
  const goal = prompt || node.label
  const brief = {
    name: node.label,
    goal,
    reconcile: node.config.reconcile !== false,
    instructions: asText(node.config.instructions) || goal,
  }
  const summary = await (ownSwarm(step).length ? rejoinSwarm : launchSwarm)(step, brief)
  assertNotStopped(step.run)

  // The summary says "finished" whatever came of it, and the next node would build on that.
  const { workers, reconcilers } = app.agents.swarm(state.swarmId!)
  if (!workers.some(({ status }) => status === 'done'))
    throw new Error(`No agent of the swarm finished. ${workers[0]?.error ?? ''}`.trim())
  const merger = finalReconciler(reconcilers)
  if (brief.reconcile && merger?.status !== 'done')
    throw new Error(`The combined answer could not be made: ${merger?.error ?? 'the swarm was stopped.'}`)
  return summary
}

interface SwarmBrief {
  name: string
  goal: string
  reconcile: boolean
  instructions: string
}

async function launchSwarm(step: Step, brief: SwarmBrief): Promise<string> {
  const { app, runs, run, node, state } = step
  const { text } = await app.agents.launchSwarm({
    ...brief,
    ...equipment(step),
    ...originOf(run),
    count: agentCount(node),
    items: textsIn(node.type === 'fanout' ? node.config.branches : node.config.areas),
    agentExtra: { staged: true },
    signal: run.signal,
    wait: true,
    onStarted({ swarmId }) {
      state.swarmId = swarmId
      runs.save(run)
    },
  })
  assertSwarmNotStopped(step)
  return text
}

async function rejoinSwarm(step: Step, brief: SwarmBrief): Promise<string> {
  const { app, run, state } = step
  const members = ownSwarm(step)
  const job = { ...brief, ...originOf(run), owner: run.owner ?? undefined, startedAt: members[0].createdAt }
  // A merge that was under way is waited for, too: only one that has finished is taken over.
  await waitFor(
    step,
    members.map(({ id }) => id),
  )
  const outcome = await finishSwarm(app.agents, state.swarmId!, job, run.signal)
  return swarmSummary(app.agents, state.swarmId!, job, outcome)
}
