import type { App } from '../../common/app.ts'
import type { Checkpoint } from '../../common/chats/chats.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import { errorText } from '../../common/text.ts'
import type { CallerContext } from '../../common/tools.ts'
import type { CallMeta } from '../events/usage.ts'
import type { AgentRecord } from '../neighbours.ts'
import { modelMessageText, SUMMARY_INPUT } from './checkpoint-summary.ts'
import { addToChat, checkpointBlock, isCheckpointBlock, writeCheckpoint } from './checkpoints.ts'
import {
  type Compacted,
  type CompactionOptions,
  type CompactionRefusal,
  estimateContext,
  findCutoff,
  GAP,
  type ModelWindow,
  turnStarts,
  wholeTurns,
} from './compaction.ts'
import { getCompactionSettings } from './compaction-settings.ts'
import { beginsTurn, originOf, ownNote } from './origins.ts'

type Refused = Compacted & { compacted: false }
type Done = Compacted & { compacted: true; checkpoint: Checkpoint; messages: ModelMessage[] }

/** Puts the older turns of an agent's conversation into a summary, before the agent runs on. */
export async function maybeCompactAgent(
  app: App,
  agent: AgentRecord | undefined,
  info: ModelWindow,
  extraTokens = 0,
  options: CompactionOptions = {},
): Promise<Compacted> {
  if (!agent) return { compacted: false, reason: 'no-agent' }
  const messages = agent._messages ?? []
  const result = await compactMessages(app, messages, info, extraTokens, {
    ...options,
    meta: { agentId: agent.id },
    isDone: (cutoff) => isCheckpointBlock(messages[1]) && cutoff === 2,
  })
  if (result.compacted) addToAgent(app, agent, result)
  else if (result.reason === 'already-compacted') result.checkpoint = agent.checkpoints?.at(-1)
  return result
}

/** Does the same for a running tool loop, but only once: after that, trimming has to do. */
export async function tryCompactMessages(
  app: App,
  messages: ModelMessage[],
  info: ModelWindow,
  extraTokens: number,
  ctx: CallerContext,
  options: CompactionOptions = {},
): Promise<Compacted> {
  const result = await compactMessages(app, messages, info, extraTokens, {
    ...options,
    meta: { ...ctx },
    isDone: () => isCheckpointBlock(messages[1]),
  })
  if (!result.compacted) return result
  const agent = ctx.agentId ? app.agents?.get(ctx.agentId) : undefined
  if (agent) addToAgent(app, agent, result)
  else if (ctx.chatId) noteInChat(app, ctx.chatId, messages, result)
  return result
}

async function compactMessages(
  app: App,
  messages: ModelMessage[],
  info: ModelWindow,
  extraTokens: number,
  options: CompactionOptions & { meta: CallMeta; isDone(cutoff: number): boolean },
): Promise<Refused | Done> {
  const { force = false, signal, meta, isDone } = options
  const { auto, threshold, keepTurns } = getCompactionSettings(app)
  if (!auto && !force) return { compacted: false, reason: 'auto-off', messages }
  if (!messages.length) return { compacted: false, reason: 'no-messages', messages }
  const before = estimateContext(messages, info, extraTokens)
  const refused = (reason: CompactionRefusal): Refused => ({
    compacted: false,
    reason,
    messages,
    ...before,
  })
  if (before.pct <= threshold && !force) return refused('under-threshold')

  const isTurn = turnStarts((i) => beginsTurn(messages[i]))
  const cutoff = findCutoff(messages.length, isTurn, keepTurns)
  if (cutoff <= 1) return refused('nothing-to-compact')
  if (isDone(cutoff)) return refused('already-compacted')

  const texts = messages.map(modelMessageText)
  const earlier = isCheckpointBlock(messages[1]) ? texts[1].length : 0
  const to = wholeTurns(texts, isTurn, earlier ? 2 : 1, cutoff, SUMMARY_INPUT - earlier)
  const kept = messages.slice(to)
  try {
    const checkpoint = await writeCheckpoint(app, texts.slice(1, to).join(GAP), {
      throughIndex: to - 1,
      tokensBefore: before.used,
      kept,
      signal,
      hasty: !force,
      meta,
    })
    const compacted = [messages[0], ownNote(checkpointBlock(checkpoint)), ...kept]
    return {
      compacted: true,
      checkpoint,
      messages: compacted,
      ...estimateContext(compacted, info, extraTokens),
    }
  } catch (error) {
    return { ...refused('summary-failed'), error: errorText(error) }
  }
}

/** The agent and its running loop go on with one and the same list. */
function addToAgent(app: App, agent: AgentRecord, { checkpoint, messages, used, limit, pct }: Done) {
  agent.checkpoints = [...(agent.checkpoints ?? []), checkpoint]
  agent._messages?.splice(0, agent._messages.length, ...messages)
  try {
    if (app.agents) app.store.saveAgent(app.agents.publicAgent(agent))
  } catch (error) {
    console.error(`The checkpoint of agent ${agent.id} is not saved yet:`, error)
  }
  const checkpointCount = agent.checkpoints.length
  app.events.emit('agent.checkpoint', {
    agentId: agent.id,
    checkpoint,
    checkpointCount,
    used,
    limit,
    pct,
  })
}

/** Lets the chat's next turn start from the checkpoint, as far as it covers whole messages of the chat. */
function noteInChat(app: App, chatId: string, before: ModelMessage[], { checkpoint, messages }: Done) {
  const chat = app.store.getChat(chatId)
  const kept = new Set(messages.map(originOf))
  const summed = new Set(before.map(originOf).filter((id) => id && !kept.has(id)))
  const last = chat?.messages.findLastIndex(({ id }) => summed.has(id)) ?? -1
  // Turns that trimming took away before are in no summary: the chat still needs them.
  const isWhole = chat?.messages
    .slice(0, last)
    .every(({ id, role, source }) => role !== 'user' || source === 'media-direct' || summed.has(id))
  if (!chat || last < 0 || !isWhole) return
  Object.assign(checkpoint, { throughMsgId: chat.messages[last].id, throughIndex: last })
  addToChat(app, chat, checkpoint)
  app.events.emit('chat.compacted', {
    chatId,
    checkpoint,
    checkpointCount: chat.checkpoints!.length,
  })
}
