import type { Agent } from '../../../common/agents/agent.ts'
import { maySee } from '../../../common/owners.ts'
import { textOf } from '../../../common/text.ts'
import type { Tool, ToolContext } from '../../../common/tools.ts'
import { REPORT_LENGTH } from '../../agents/report.ts'
import { LONG_WAIT_MS } from '../../agents/wait.ts'
import { fields, flag, listOf, TEXT_LIST, whole, wholeArgument } from '../arguments.ts'
import {
  AGENTS_GO_ON,
  agentSpec,
  isInSight,
  ownAgentIds,
  ownSwarm,
  postedLater,
  reportsOf,
  scopeOwner,
  toAgentArgs,
  WAITING_STEP_MS,
} from './shared.ts'

const WAIT_SECONDS = { usual: 1800, least: 5, most: LONG_WAIT_MS / 1000 }
const POSTED_LATER = postedLater('its report', 'wait_for_agents with its id')
const LISTED = 60
const LISTED_TASK = 100

export const spawnAgent: Tool = {
  name: 'spawn_agent',
  work: 'starts',
  risk: 'agents',
  description:
    'Start one background agent. For two or more agents use spawn_agents instead (parallel, with reconcile). Give it a complete, self-contained task: it cannot see this conversation.',
  parameters: {
    ...agentSpec,
    properties: {
      ...agentSpec.properties,
      wait: flag('Block until it finishes and return its report (default false)'),
    },
  },
  label: (args) => `Start agent: ${textOf(args.name)}`,
  timeoutMs: WAITING_STEP_MS,
  goesOn: AGENTS_GO_ON,
  async run(args, ctx) {
    const spec = await toAgentArgs(args, ctx)
    if (!spec.task.trim()) throw new Error('"task" is missing; give the agent its full instructions.')
    const agent = ctx.app.agents.spawn({ ...spec, parentChatId: ctx.chatId, owner: ctx.owner })
    ctx.app.agents.reportToChat(agent)
    const model = await ctx.app.models.resolve(agent.model, ctx.signal)
    const started = `Started agent "${agent.name}" (id ${agent.id}) on ${model.id}. ${agent.untold ? POSTED_LATER : 'Call wait_for_agents with its id to collect the result.'}`
    return reportOr(started, agent, args.wait, ctx)
  },
}

export const waitForAgents: Tool = {
  name: 'wait_for_agents',
  risk: 'agents',
  description:
    'Wait for background agents to finish and return their reports. Returns early with progress if the timeout passes.',
  parameters: fields(['agent_ids'], {
    agent_ids: TEXT_LIST,
    timeout_sec: whole('Max seconds to wait (default 1800)'),
  }),
  label: (args) => `Wait for ${listOf(args.agent_ids).length} agents`,
  timeoutMs: WAITING_STEP_MS,
  goesOn: AGENTS_GO_ON,
  async run(args, ctx) {
    const { usual, least, most } = WAIT_SECONDS
    const agentIds = ownAgentIds(args.agent_ids, ctx)
    const seconds = wholeArgument(args.timeout_sec, usual, least, most)
    return { text: await reportsOf(agentIds, ctx, seconds * 1000), meta: { agentIds } }
  },
}

export const listAgents: Tool = {
  name: 'list_agents',
  risk: 'agents',
  description: 'List recent background agents and swarms with their status.',
  label: () => 'List agents',
  async run(_, ctx) {
    const own = ctx.app.agents
      .list()
      .filter((agent) => maySee(agent, scopeOwner(ctx)) && isInSight(agent, ctx))
    return own.slice(0, LISTED).map(lineOf).join('\n') || 'No agents yet.'
  },
}

function lineOf({ id, name, status, swarmId, swarmName, role, model, task }: Agent): string {
  const swarm = swarmId
    ? ` [swarm ${swarmId} "${swarmName}"${role === 'reconciler' ? ', reconciler' : ''}]`
    : ''
  return `- ${id} "${name}" ${status}${swarm} (${model.id}): ${task.slice(0, LISTED_TASK).replaceAll('\n', ' ')}`
}

/** Models also give its name. */
const noAgent = (id: string) => `No agent ${id}. list_agents gives the ids.`

export const stopAgent: Tool = {
  name: 'stop_agent',
  work: 'ends',
  risk: 'agents',
  description: 'Stop a running background agent, or a whole swarm with swarm_id.',
  parameters: fields([], { agent_id: { type: 'string' }, swarm_id: { type: 'string' } }),
  label: (args) => (args.swarm_id ? 'Stop swarm' : `Stop agent ${textOf(args.agent_id)}`),
  async run(args, ctx) {
    const swarm = textOf(args.swarm_id)
    if (swarm) {
      await ctx.app.agents.stopSwarm(ownSwarm(swarm, ctx))
      return `Stopping swarm ${swarm}.`
    }
    const id = textOf(args.agent_id)
    if (!id) throw new Error('Give the agent_id or the swarm_id. list_agents gives both.')
    const isKnown = ownAgentIds([id], ctx).length > 0 && ctx.app.agents.stop(id)
    return isKnown ? `Stopping ${id}.` : noAgent(id)
  },
}

export const messageAgent: Tool = {
  name: 'message_agent',
  risk: 'agents',
  description:
    'Give a finished agent a follow-up instruction; it continues with its full memory of the task.',
  parameters: fields(['agent_id', 'message'], {
    agent_id: { type: 'string' },
    message: { type: 'string' },
    wait: { type: 'boolean' },
  }),
  label: (args) => `Message agent ${textOf(args.agent_id)}`,
  timeoutMs: WAITING_STEP_MS,
  goesOn: AGENTS_GO_ON,
  async run(args, ctx) {
    const id = textOf(args.agent_id)
    const { agents } = ctx.app
    if (!ownAgentIds([id], ctx).length || !agents.get(id)) throw new Error(noAgent(id))
    const agent = agents.message(id, textOf(args.message))
    if (agent.parentChatId === ctx.chatId) agents.reportToChat(agent)
    return reportOr(
      `Sent to ${agent.name}; it is working again.${agent.untold ? ` ${POSTED_LATER}` : ''}`,
      agent,
      args.wait,
      ctx,
    )
  },
}

async function reportOr(started: string, { id }: Agent, wait: unknown, ctx: ToolContext) {
  const text = wait === true ? await reportsOf([id], ctx, LONG_WAIT_MS, REPORT_LENGTH) : started
  return { text, meta: { agentIds: [id] } }
}
