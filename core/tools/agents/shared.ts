import { AGENT_TOOL_CATEGORIES, type Agent, isWorking } from '../../../common/agents/agent.ts'
import type { FileMeta } from '../../../common/files.ts'
import { recordOf } from '../../../common/records.ts'
import { asText, comparable, textOf } from '../../../common/text.ts'
import type { ToolContext } from '../../../common/tools.ts'
import { uploadsOf } from '../../agents/requests.ts'
import { isToolGroup, type SpawnOptions } from '../../agents/spawn.ts'
import { LONG_WAIT_MS } from '../../agents/wait.ts'
import { fields, listOf, TEXT_LIST, text, textsOf } from '../arguments.ts'
import { attachedId } from '../attached-file.ts'
import { modelNamed } from '../model-named.ts'
import { fileIdOf } from '../named-document.ts'

/** A step that waits for agents outlasts that wait. */
export const WAITING_STEP_MS = LONG_WAIT_MS + 10 * 60_000

/** A stop ends the wait for them alone: whoever writes on meanwhile still wants what they find. */
export const AGENTS_GO_ON =
  'Only the wait was stopped. Agents that have started go on working, and keep their reports: list_agents gives their ids, wait_for_agents their reports.'

/** Small models have no tool that waits. */
export const postedLater = (what: string, tool: string) =>
  `When the work is done, ${what} is posted in this chat automatically: tell the user so, and do not wait. Only if you need it for this very answer, call ${tool}.`

const ALL_REPORTS = 400_000
const SHORTEST_REPORT = 4000

export const GROUPS = { type: 'array', items: { type: 'string', enum: AGENT_TOOL_CATEGORIES } }

export const agentSpec = fields(['name', 'task'], {
  name: text('Short name shown in the Agents panel'),
  task: text('Full, self-contained instructions (agents cannot see this chat)'),
  model: text(
    'Leave empty: agents run on Divazud Adevo (1M context, max reasoning). Only set this if the user names another model.',
  ),
  tools: { ...GROUPS, description: 'Tool groups (default: all)' },
  attachment_ids: { ...TEXT_LIST, description: 'User upload file ids (f_...) to hand over' },
})

export async function toAgentArgs(entry: unknown, ctx: ToolContext): Promise<SpawnOptions> {
  // Small models write no more than the task.
  const spec = typeof entry === 'string' ? { task: entry } : recordOf(entry)
  return {
    name: textOf(spec.name),
    task: textOf(spec.task),
    model: modelNamed(ctx.app, textOf(spec.model)),
    tools: toolGroupsOf(spec.tools),
    attachments: await ownUploads(spec.attachment_ids, ctx),
  }
}

/** "all", or the name of a single tool, is no group: those agents get the usual ones. */
export const toolGroupsOf = (value: unknown): string[] => textsOf(value).filter(isToolGroup)

/** In an organisation the caller, and somebody who owns nothing when there is none. The host sees all. */
export const scopeOwner = ({ app, owner }: ToolContext) => (app.tenant ? owner || '(nobody)' : undefined)

/** Also what was made in the chat, as it is now. */
export async function ownUploads(given: unknown, ctx: ToolContext): Promise<FileMeta[]> {
  const ids = await Promise.all(listOf(given).map((id) => fileIdOf(asText(attachedId(id, ctx)), ctx)))
  return uploadsOf(ctx.app, ids, scopeOwner(ctx))
}

export function ownAgentIds(ids: unknown, ctx: ToolContext): string[] {
  const { agents } = ctx.app
  const owner = scopeOwner(ctx)
  return textsOf(ids).filter((id) => !owner || agents.get(id)?.owner === owner)
}

/** What another chat learns is written down with it. */
export const isInSight = (agent: Agent, { chatId }: ToolContext) =>
  !agent.private || agent.parentChatId === chatId

/**
 * The id of a swarm that is the caller's. Models also give its name: the one that works is meant, else the one that
 * this chat has had, where a finished one will do.
 */
export function ownSwarm(given: string, ctx: ToolContext, mayBeDone = false): string {
  const { agents } = ctx.app
  const owner = scopeOwner(ctx)
  const isOwn = (swarmId: string) => !owner || agents.ownsSwarm(swarmId, owner)
  if (agents.members(given).length && isOwn(given)) return given
  const called = [...agents.agents.values()].filter(
    (agent) => isInSight(agent, ctx) && comparable(agent.swarmName ?? '') === comparable(given),
  )
  const working = called.filter(isWorking)
  const done = called.filter(({ parentChatId }) => mayBeDone && parentChatId === ctx.chatId)
  const meant = working.length ? working : done
  const [id, ...others] = [...new Set(meant.map(({ swarmId }) => swarmId!))].filter(isOwn)
  if (!id || others.length) throw new Error(`No swarm ${given}. list_agents gives the ids.`)
  return id
}

/** What the chat's model is handed needs no note there. After a stop it has read nothing. */
export function markTold(ids: string[], { app: { agents }, chatId, signal }: ToolContext): void {
  const own = ids.flatMap((id) => agents.get(id) ?? []).filter(({ parentChatId }) => parentChatId === chatId)
  if (!signal.aborted) agents.markTold(own)
}

/** Waits for the agents and gives their reports as they stand then. */
export async function reportsOf(ids: string[], ctx: ToolContext, timeoutMs = LONG_WAIT_MS, most?: number) {
  const { app, chatId, signal, progress } = ctx
  using _ = app.chats.awaitsAgents(chatId, ids)
  await app.agents.waitWithProgress(ids, timeoutMs, signal, progress)
  const length = most ?? Math.max(SHORTEST_REPORT, Math.floor(ALL_REPORTS / ids.length))
  markTold(ids, ctx)
  const reports = ids.map((id) => {
    const agent = app.agents.get(id)
    return agent ? app.agents.report(agent, length) : `### ${id}: no such agent`
  })
  return reports.join('\n\n')
}
