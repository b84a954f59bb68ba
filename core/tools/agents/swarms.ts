import type { Agent } from '../../../common/agents/agent.ts'
import { textOf } from '../../../common/text.ts'
import { HOUR } from '../../../common/time.ts'
import type { Tool, ToolArgs, ToolContext } from '../../../common/tools.ts'
import type { AgentManager } from '../../agents/agent-manager.ts'
import { answerOf } from '../../agents/report.ts'
import type { Swarm } from '../../agents/spawn.ts'
import { readingTools } from '../../agents/tool-lists.ts'
import { SWARM_WAIT_MS } from '../../agents/wait.ts'
import { fields, flag, listOf, TEXT_LIST, text, whole, wholeArgument } from '../arguments.ts'
import { contextPathsOf } from '../studies.ts'
import {
  AGENTS_GO_ON,
  agentSpec,
  GROUPS,
  markTold,
  ownAgentIds,
  ownSwarm,
  ownUploads,
  postedLater,
  reportsOf,
  toAgentArgs,
  toolGroupsOf,
  WAITING_STEP_MS,
} from './shared.ts'

const idsOf = (agents: Agent[]) => agents.map(({ id }) => id)

export const spawnSwarm: Tool = {
  name: 'spawn_swarm',
  work: 'starts',
  risk: 'agents',
  description:
    'Start a full swarm of any size (10, 500, 2500, 10000): give the exact number of agents the user asked for and the goal. Crouton plans that many distinct assignments and EVERY agent starts at once (no limit), each on Divazud Adevo with its full 1M-token context and max reasoning, with web search. Give context_paths (folders or files on this PC) to hand every agent the same context pack of up to about 1M tokens. Returns right away; when the agents finish, their reports are merged and the combined answer is posted in this chat automatically and saved to Downloads. Use this for any request for more than about 10 agents or for a "swarm".',
  parameters: fields(['swarm_name', 'goal', 'count'], {
    swarm_name: text('Short name for the swarm, e.g. "Vendor price research"'),
    goal: text(
      'Everything the agents need to know about the job, in full and in the language of the user (they cannot see this chat): what to find out or produce, for whom, and what good output looks like.',
    ),
    count: whole('Exactly how many agents the user asked for. Never fewer.'),
    areas: {
      ...TEXT_LIST,
      description:
        "Optional topic areas or tracks the user listed; agents are split evenly across them and the planner writes each agent's assignment. If you give at least `count` entries, each entry becomes one agent's assignment as written.",
    },
    task_template: text(
      'Optional instructions for every agent, with placeholders {focus} (its assignment), {area}, {goal}, {n}, {count}. Leave empty for the standard research brief.',
    ),
    context_paths: {
      ...TEXT_LIST,
      description:
        'Folders or files on this PC to pack into one shared context for every agent (code, docs, plans, bid tabs). Dependencies, build output and secret files are left out.',
    },
    attachment_ids: { ...TEXT_LIST, description: 'User upload file ids (f_...) every agent gets' },
    tools: {
      ...GROUPS,
      description:
        'Tool groups. Default: web search and pages (plus read-only file tools when context_paths is set). Other groups may ask the user for approval.',
    },
    max_steps: whole('Tool steps per agent (default from Settings)'),
    reconcile: flag('Merge all reports into one answer when they finish (default true)'),
    reconcile_instructions: text('What the combined answer should look like'),
    wait: flag('Block until the swarm and the merge finish (default false; only for small swarms)'),
  }),
  label: (args) => `Start ${wholeArgument(args.count, 0)} agents: ${textOf(args.swarm_name)}`,
  timeoutMs: SWARM_WAIT_MS + HOUR,
  async run(args, ctx) {
    const { app, chatId, owner, signal, progress } = ctx
    const name = textOf(args.swarm_name)
    const goal = textOf(args.goal) || name
    if (!goal) throw new Error('"goal" is missing; say what the swarm is to find out or produce.')
    // Of "three", or "2,500", a single agent would start.
    if (args.count && Number.isNaN(Number(args.count)))
      throw new Error(`"${args.count}" is no number. Write the count in digits, such as 2500.`)
    const contextPaths = await contextPathsOf(args.context_paths, ctx)
    using waits = new DisposableStack()
    const { text, meta } = await app.agents.launchSwarm({
      name,
      goal,
      contextPaths,
      parentChatId: chatId,
      owner,
      signal,
      progress,
      ...readingTools(toolGroupsOf(args.tools), contextPaths.length > 0),
      count: wholeArgument(args.count, 0),
      items: listOf(args.areas),
      template: textOf(args.task_template),
      attachments: await ownUploads(args.attachment_ids, ctx),
      maxSteps: wholeArgument(args.max_steps, 0, 0),
      reconcile: args.reconcile !== false,
      instructions: textOf(args.reconcile_instructions),
      wait: args.wait === true,
      onStarted: ({ agents }) => waits.use(app.chats.awaitsAgents(chatId, idsOf(agents))),
    })
    return { text, meta }
  },
}

export const spawnAgents: Tool = {
  name: 'spawn_agents',
  work: 'starts',
  risk: 'agents',
  description:
    "Start a small swarm where you write each agent's task yourself (up to about 10 agents; for more use spawn_swarm, which plans the tasks for any count). All run in parallel. By default it waits for all of them and then reconciles their reports into one combined answer (agreements, conflicts, gaps), which is returned to you. Default model is Divazud Adevo (free, 1M context, vision/audio/video). Each task must be self-contained.",
  parameters: fields(['swarm_name', 'agents'], {
    swarm_name: text('Name for the whole swarm, e.g. "Vendor research"'),
    agents: {
      type: 'array',
      items: agentSpec,
      description: 'One entry per agent; include every agent the user asked for',
    },
    shared_context: text("Background added to every agent's task"),
    reconcile: flag('Merge all reports into one answer when they finish (default true)'),
    reconcile_instructions: text('What the combined answer should look like / the overall goal'),
    wait: flag(
      'Wait for the swarm (and reconcile) before returning (default true). false returns the ids at once.',
    ),
  }),
  label: (args) => `Start ${listOf(args.agents).length} agents: ${textOf(args.swarm_name)}`,
  timeoutMs: WAITING_STEP_MS,
  goesOn: AGENTS_GO_ON,
  async run(args, ctx) {
    const given = await Promise.all(listOf(args.agents).map((entry) => toAgentArgs(entry, ctx)))
    const specs = given.filter(({ task }) => task.trim())
    if (!specs.length) throw new Error('No agents given.')
    const { swarmId, swarmName, agents } = await ctx.app.agents.spawnSwarm({
      name: textOf(args.swarm_name),
      agents: specs,
      shared: textOf(args.shared_context),
      parentChatId: ctx.chatId,
      owner: ctx.owner,
      onWritten: (swarm) => args.wait === false && ctx.chatId && postLater(swarm, args, ctx),
    })
    const agentIds = idsOf(agents)
    const meta = { agentIds, swarmId, count: agents.length }

    if (args.wait === false) {
      const list = agents.map(({ name, id }) => `${name} (${id})`).join(', ')
      const text = `Started swarm "${swarmName}" (${swarmId}) with ${agents.length} agents running in parallel: ${list}. ${ctx.chatId ? POSTED_LATER[args.reconcile === false ? 'apart' : 'merged'] : MERGE_THEM}`
      return { text, meta }
    }
    if (args.reconcile === false) return { text: await reportsOf(agentIds, ctx), meta }

    const reconciler = await merge({ swarmId, agentIds }, args.reconcile_instructions, ctx)
    const statuses = agents.map(({ name, status }) => `${name}: ${status}`).join('; ')
    return {
      text: `Swarm "${swarmName}": ${agents.length} agents (${statuses}).\n\n# Reconciled result (by ${reconciler.name})\n${outcomeOf(reconciler)}`,
      meta: { ...meta, agentIds: [...agentIds, reconciler.id], reconcilerId: reconciler.id },
    }
  },
}

const MERGE_THEM = 'Call reconcile_agents with swarm_id when you want the combined answer.'
const POSTED_LATER = {
  merged: postedLater('their combined answer', 'reconcile_agents with swarm_id'),
  apart: postedLater('the report of each', 'wait_for_agents with their ids'),
}

/** Nobody waits for these agents. */
function postLater({ swarmId, swarmName, agents }: Swarm, args: ToolArgs, { app, chatId }: ToolContext) {
  if (args.reconcile === false) {
    for (const agent of agents) app.agents.reportToChat(agent)
    return
  }
  const [{ createdAt, owner }] = agents
  app.agents.startJob(swarmId, {
    name: swarmName,
    reconcile: true,
    instructions: textOf(args.reconcile_instructions),
    parentChatId: chatId,
    createdBy: 'assistant',
    startedAt: createdAt,
    exportDir: null,
    ...(owner && { owner }),
  })
}

export const reconcileAgents: Tool = {
  name: 'reconcile_agents',
  risk: 'agents',
  description:
    'Merge the reports of a swarm (or any list of agents) into one combined answer: waits for them to finish, then a reconciler agent writes the answer with agreements, conflicts and gaps.',
  parameters: fields([], {
    swarm_id: { type: 'string' },
    agent_ids: TEXT_LIST,
    instructions: text('Overall goal / shape of the combined answer'),
  }),
  label: (args) => `Reconcile ${args.swarm_id ? 'swarm' : `${listOf(args.agent_ids).length} agents`}`,
  timeoutMs: WAITING_STEP_MS,
  async run(args, ctx) {
    const named = textOf(args.swarm_id)
    const swarmId = named && ownSwarm(named, ctx, true)
    const agentIds = swarmId ? idsOf(ctx.app.agents.swarm(swarmId).workers) : ownAgentIds(args.agent_ids, ctx)
    const reconciler = await merge({ swarmId, agentIds }, args.instructions, ctx)
    return { text: outcomeOf(reconciler), meta: { agentIds: [reconciler.id], reconcilerId: reconciler.id } }
  },
}

async function merge(
  { swarmId, agentIds }: { swarmId: string; agentIds: string[] },
  instructions: unknown,
  ctx: ToolContext,
) {
  const { app, chatId, owner, signal, progress } = ctx
  using _ = app.chats.awaitsAgents(chatId, agentIds)
  const job = app.agents.takeOverJob(swarmId)
  try {
    const reconciler = await app.agents.reconcile({
      swarmId,
      agentIds,
      instructions: textOf(instructions),
      parentChatId: chatId,
      owner,
      signal,
      progress,
      reuseFrom: job?.startedAt,
    })
    markTold(agentIds, ctx)
    return reconciler
  } finally {
    // Whoever stops this answer still gets the swarm's.
    if (job && signal.aborted) app.agents.mergeAgain(swarmId)
    else if (job) await app.agents.saveReports(swarmId, job)
  }
}

const outcomeOf = (agent: Agent) => answerOf(agent) || agent.error || '(reconciler produced nothing)'

type Control = (agents: AgentManager, swarmId: string, text: string, by: string) => string | Promise<string>

const CONTROLS: Record<string, Control> = {
  pause(agents, swarmId, _, by) {
    agents.pauseSwarm(swarmId, by)
    return `Paused swarm ${swarmId}.`
  },
  resume(agents, swarmId, _, by) {
    agents.resumeSwarm(swarmId, by)
    return `Resumed swarm ${swarmId}.`
  },
  steer(agents, swarmId, text, by) {
    agents.steerSwarm(swarmId, text, by)
    return `Steering note sent to swarm ${swarmId}.`
  },
  add_worker: (agents, swarmId, text, by) =>
    `Added worker ${agents.addSwarmWorker(swarmId, text, by).id} to swarm ${swarmId}.`,
  async retry_stragglers(agents, swarmId, _, by) {
    const { stragglers } = await agents.retryStragglers(swarmId, by)
    return `Retried ${stragglers} straggler(s) in swarm ${swarmId}.`
  },
  set_instructions(agents, swarmId, text) {
    agents.setSwarmInstructions(swarmId, text)
    return `Merge instructions updated for swarm ${swarmId}.`
  },
}

export const steerSwarm: Tool = {
  name: 'steer_swarm',
  risk: 'agents',
  description:
    'Steer a running swarm: pause or resume it, send a mid-run note to all running workers, add one worker on a new assignment, retry only the stragglers on the next free model, or edit the merge instructions while work is still running.',
  parameters: fields(['swarm_id', 'action'], {
    swarm_id: { type: 'string' },
    action: { type: 'string', enum: Object.keys(CONTROLS) },
    note: text('Steering note (1-2000 characters) for action steer'),
    text: text('Alias for note, task, or instructions'),
    task: text('New worker assignment for add_worker'),
    instructions: text('New merge instructions for set_instructions'),
  }),
  label: (args) => `Steer swarm (${textOf(args.action)})`,
  timeoutMs: 120_000,
  async run(args, ctx) {
    const action = textOf(args.action)
    const swarmId = ownSwarm(textOf(args.swarm_id), ctx, true)
    if (!Object.hasOwn(CONTROLS, action)) throw new Error(`Unknown steer_swarm action ${action}`)
    const text = [args.note, args.text, args.task, args.instructions].map(textOf).find(Boolean) ?? ''
    return CONTROLS[action](ctx.app.agents, swarmId, text, ctx.owner || 'user')
  },
}
