import type { App } from '../../common/app.ts'
import type { Chat, Checkpoint, ContextEstimate } from '../../common/chats/chats.ts'
import { isDirectMedia } from '../../common/media/messages.ts'
import type { ModelInfo, ModelMessage } from '../../common/models/models.ts'
import { errorText } from '../../common/text.ts'
import { estimateTokens } from '../../common/tokens.ts'
import { chatMessageText, summaryRoom } from './checkpoint-summary.ts'
import {
  addToChat,
  checkpointBlock,
  checkpointText,
  sinceCheckpoint,
  writeCheckpoint,
} from './checkpoints.ts'
import { getCompactionSettings } from './compaction-settings.ts'
import { roomOf, windowOf } from './window.ts'

const SYSTEM_PROMPT_TOKENS = 600
/** So many turns stay word for word however long they are: the question, and what it may refer to. */
const FEWEST_TURNS = 2
/** Between two messages in the text of a summary. */
export const GAP = '\n\n'

export type CompactionRefusal =
  | 'no-messages'
  | 'no-agent'
  | 'busy'
  | 'auto-off'
  | 'under-threshold'
  | 'nothing-to-compact'
  | 'already-compacted'
  | 'summary-failed'

export interface Compacted extends Partial<ContextEstimate> {
  compacted: boolean
  reason?: CompactionRefusal
  /** Why the summary failed. */
  error?: string
  checkpoint?: Checkpoint
  /** Agents and the tool loop: the conversation to go on with. */
  messages?: ModelMessage[]
}

export interface CompactionOptions {
  /** Also below the threshold and with automatic compaction off. */
  force?: boolean
  signal?: AbortSignal
}

export type ModelWindow = Pick<ModelInfo, 'context'>

export function estimateContext(messages: unknown[], info: ModelWindow, extraTokens = 0) {
  const used = estimateTokens(messages) + extraTokens
  const { window: limit } = windowOf(info)
  return { used, limit, pct: used / limit }
}

/** What the next request of the chat carries: its last checkpoint and the messages after it. */
export function estimateChatContext(chat: Chat, info: ModelWindow, extraTokens = 0): ContextEstimate {
  const { checkpoint, messages } = sinceCheckpoint(chat)
  const texts = messages.map(chatMessageText)
  if (checkpoint) texts.unshift(checkpointBlock(checkpoint))
  const checkpoints = chat.checkpoints ?? []
  return {
    ...estimateContext(texts, info, extraTokens + SYSTEM_PROMPT_TOKENS),
    checkpointCount: checkpoints.length,
    checkpoints,
  }
}

/** Puts the older turns of a chat into a summary. Whatever goes wrong, the chat goes on as it was. */
export async function maybeCompactChat(
  app: App,
  chat: Chat | undefined,
  info: ModelWindow,
  extraTokens = 0,
  { force = false, signal }: CompactionOptions = {},
): Promise<Compacted> {
  if (!chat?.messages.length) return { compacted: false, reason: 'no-messages' }
  const { auto, threshold, keepTurns } = getCompactionSettings(app)
  if (!auto && !force) return { compacted: false, reason: 'auto-off' }
  const before = estimateChatContext(chat, info, extraTokens)
  const refused = (reason: CompactionRefusal): Compacted => ({ compacted: false, reason, ...before })
  if (before.pct <= threshold && !force) return refused('under-threshold')

  const messages = [...chat.messages]
  const beginsTurn = turnStarts((i) => messages[i].role === 'user' && !isDirectMedia(messages[i]))
  const texts = messages.map(chatMessageText)
  const cutoff = findCutoff(texts, beginsTurn, keepTurns, roomOf(info, extraTokens + SYSTEM_PROMPT_TOKENS))
  if (!cutoff) return refused('nothing-to-compact')
  const { checkpoint: previous, messages: newer } = sinceCheckpoint(chat)
  const from = messages.length - newer.length
  if (from >= cutoff) return { ...refused('already-compacted'), checkpoint: chat.checkpoints?.at(-1) }

  const head = previous ? `Previous checkpoint:\n${checkpointText(previous)}${GAP}` : ''
  try {
    const to = wholeTurns(texts, beginsTurn, from, cutoff, (await summaryRoom(app, signal)) - head.length)
    const turns = texts.slice(from, to).filter(Boolean).join(GAP)
    if (!turns) return refused('nothing-to-compact')
    const checkpoint = await writeCheckpoint(app, `${head}Newer older turns:\n${turns}`, {
      throughMsgId: messages[to - 1].id,
      throughIndex: to - 1,
      tokensBefore: before.used,
      kept: texts.slice(to),
      signal,
      hasty: !force,
      meta: { chatId: chat.id },
    })
    addToChat(app, chat, checkpoint)
    const after = estimateChatContext(chat, info, extraTokens)
    const { checkpoints, ...figures } = after
    app.events.emit('chat.compacted', { chatId: chat.id, checkpoint, ...figures })
    return { compacted: true, checkpoint, ...after }
  } catch (error) {
    return { ...refused('summary-failed'), error: errorText(error) }
  }
}

/** Questions that were answered together are one turn: a summary must not part one from its answer. */
export const turnStarts = (asks: (i: number) => boolean) => (i: number) => asks(i) && !(i > 0 && asks(i - 1))

/**
 * Where the turns begin that stay word for word; 0 when all do. They are `keepTurns` at most and fill at most
 * half of the `room` (in tokens), so that the conversation can grow for a while before the next summary.
 */
export function findCutoff(
  messages: unknown[],
  beginsTurn: (i: number) => boolean,
  keepTurns: number,
  room: number,
): number {
  let cutoff = 0
  let turns = 0
  let tokens = 0
  for (let i = messages.length - 1; i >= 0; i--) {
    tokens += estimateTokens(messages[i])
    if (!beginsTurn(i)) continue
    if (turns >= FEWEST_TURNS && tokens > room / 2) return cutoff
    cutoff = i
    if (++turns === keepTurns) return cutoff
  }
  return 0
}

/**
 * Where the next summary ends. Turns that its text has no room for wait for the one after it: cut off, they
 * would be in no summary and in no later request.
 */
export function wholeTurns(
  texts: string[],
  beginsTurn: (i: number) => boolean,
  from: number,
  cutoff: number,
  room: number,
): number {
  let end = 0
  let length = 0
  for (let i = from; i < cutoff; i++) {
    if (i > from && beginsTurn(i)) end = i
    length += texts[i].length + GAP.length
    if (length > room && end) return end
  }
  return cutoff
}
