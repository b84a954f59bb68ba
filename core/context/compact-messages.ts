import type { App } from '../../common/app.ts'
import type { Checkpoint } from '../../common/chats/chats.ts'
import type { ModelMessage } from '../../common/models/models.ts'
import { errorText } from '../../common/text.ts'
import { estimateTokens } from '../../common/tokens.ts'
import type { CallerContext } from '../../common/tools.ts'
import type { LiveAgent } from '../agents/record.ts'
import type { CallMeta } from '../usage/ledger.ts'
import { modelMessageText, summaryRoom } from './checkpoint-summary.ts'
import {
  addToChat,
  checkpointBlock,
  isCheckpointBlock,
  sinceCheckpoint,
  writeCheckpoint,
} from './checkpoints.ts'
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
import { roomOf } from './window.ts'

type Refused = Compacted & { compacted: false }
type Done = Compacted & { compacted: true; checkpoint: Checkpoint; messages: ModelMessage[] }

/** Puts the older turns of an agent's conversation into a summary, before the agent runs on. */
export async function maybeCompactAgent(
  app: App,
  agent: LiveAgent | undefined,
  info: ModelWindow,
  extraTokens = 0,
  options: CompactionOptions = {},
): Promise<Compacted> {
  if (!agent) return { compacted: false, reason: 'no-agent' }
  const messages = agent._messages ?? []
  const { length } = messages
  const result = await compactMessages(app, messages, info, extraTokens, {
    ...options,
    meta: { agentId: agent.id, chatId: agent.parentChatId, swarmId: agent.swarmId, owner: agent.owner },
  })
  // A follow-up has come while the summary was written, and is neither in it nor in the turns that it keeps.
  const hasGoneOn = agent._messages !== messages || messages.length !== length
  if (result.compacted && hasGoneOn) return { compacted: false, reason: 'busy' }
  if (result.compacted) addToAgent(app, agent, result)
  else if (result.reason === 'already-compacted') result.checkpoint = agent.checkpoints?.at(-1)
  return result
}

/** Does the same for a running tool loop; a second time only for turns that trimming would take away. */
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
    sparing: true,
  })
  if (!result.compacted) return result
  const agent = ctx.agentId ? app.agents.get(ctx.agentId) : undefined
  if (agent) addToAgent(app, agent, result)
  else if (ctx.chatId) noteInChat(app, ctx.chatId, messages, result)
  return result
}

async function compactMessages(
  app: App,
  messages: ModelMessage[],
  info: ModelWindow,
  extraTokens: number,
  options: CompactionOptions & { meta: CallMeta; sparing?: boolean },
): Promise<Refused | Done> {
  const { force = false, signal, meta, sparing } = options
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
  const overflows = before.used > roomOf(info)
  if (before.pct <= threshold && !overflows && !force) return refused('under-threshold')

  const isTurn = turnStarts((i) => beginsTurn(messages[i]))
  const hasBlock = isCheckpointBlock(messages[1])
  const from = hasBlock ? 2 : 1
  const room = roomOf(info, extraTokens + estimateTokens(messages.slice(0, from)))
  const cutoff = findCutoff(messages, isTurn, keepTurns, room)
  if (cutoff <= from) return refused(hasBlock ? 'already-compacted' : 'nothing-to-compact')
  if (hasBlock && sparing && !overflows) return refused('already-compacted')

  const texts = messages.map(modelMessageText)
  const earlier = hasBlock ? texts[1].length : 0
  try {
    const to = wholeTurns(texts, isTurn, from, cutoff, (await summaryRoom(app, signal)) - earlier)
    const kept = messages.slice(to)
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
function addToAgent(app: App, agent: LiveAgent, { checkpoint, messages, used, limit, pct }: Done) {
  agent.checkpoints = [...(agent.checkpoints ?? []), checkpoint]
  agent._messages?.splice(0, agent._messages.length, ...messages)
  app.agents.saver.now(agent)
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
  if (!chat) return
  const kept = new Set(messages.map(originOf))
  const summed = new Set(before.map(originOf).filter((id) => id && !kept.has(id)))
  const last = chat.messages.findLastIndex(({ id }) => summed.has(id))
  const older = chat.messages.slice(0, last)
  const needed = isCheckpointBlock(before[1]) ? sinceCheckpoint(chat, older).messages : older
  // Turns that trimming took away before are in no summary: the chat still needs them.
  const isWhole = needed.every(
    ({ id, role, source }) => role !== 'user' || source === 'media-direct' || summed.has(id),
  )
  if (last < 0 || !isWhole) return
  Object.assign(checkpoint, { throughMsgId: chat.messages[last].id, throughIndex: last })
  addToChat(app, chat, checkpoint)
  app.events.emit('chat.compacted', {
    chatId,
    checkpoint,
    checkpointCount: chat.checkpoints!.length,
  })
}
