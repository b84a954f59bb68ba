import type { Chat, Checkpoint, Compaction, ContextEstimate } from '../../common/chats/chats.ts'
import { heldCheckpoints } from '../context/checkpoints.ts'
import { type ContextFigures, compact, contextOf } from '../context/request.ts'
import type { ChatManager } from './chat-manager.ts'
import { type ChatTalk, talkOf } from './talk.ts'

const MAX_SUMMARY = 20_000

/** Compacts a chat because the person asks for it. */
export async function compactNow(manager: ChatManager, chatId: string, options: { force?: boolean } = {}) {
  if (manager.isBusy(chatId)) return { ok: true, compacted: false, reason: 'busy' } as const
  const chat = manager.chatOf(chatId)
  const talk = await nextTalk(manager, chat)
  const outcome = await compact(talk, manager.app.models.window(talk.info), { force: true, ...options })
  return { ok: true, ...outcome, checkpoints: heldCheckpoints(chat) } as const
}

/** How full the window is that the next answer will have. */
export async function getContext(manager: ChatManager, chatId: string): Promise<ContextEstimate> {
  const chat = manager.chatOf(chatId)
  const checkpoints = heldCheckpoints(chat)
  const { used, limit, pct } = await figuresOf(manager, chat)
  const failedSummary = manager.talks.get(chatId)?.failedSummary?.error
  return {
    used,
    limit,
    pct,
    checkpointCount: checkpoints.length,
    checkpoints,
    ...(failedSummary && { failedSummary }),
  }
}

/** A window asks every few seconds, and the files of a whole chat take long to read. */
async function figuresOf(manager: ChatManager, chat: Chat): Promise<ContextFigures> {
  const { app, talks } = manager
  const running = manager.isBusy(chat.id) ? talks.get(chat.id)?.talk : undefined
  if (running) return contextOf(running, app.models.window(running.info))
  const { updatedAt, messages, checkpoints = [], model } = chat
  const { toolsEnabled, systemPrompt } = app.store.settings
  const about = [updatedAt, messages.length, checkpoints.at(-1)?.id, model, toolsEnabled, systemPrompt.length]
  const of = JSON.stringify(about)
  const known = talks.get(chat.id)?.figures
  if (known?.of === of) return known.context
  const talk = await nextTalk(manager, chat)
  const context = contextOf(talk, app.models.window(talk.info))
  talk.memory.figures = { of, context }
  return context
}

/** The chat's talk as it will be when the person writes again. */
export async function nextTalk(
  manager: ChatManager,
  chat: Chat,
  toolsOn = manager.app.store.settings.toolsEnabled,
): Promise<ChatTalk> {
  const { app } = manager
  const ref = await app.models.resolve(chat.model ?? app.store.settings.chatModel)
  const info = await app.models.info(ref)
  const talk = await talkOf(app, chat, { ref, info, messages: chat.messages, toolsOn })
  if (info.provider === 'local' && !manager.isBusy(chat.id)) talk.memory.talk = talk
  return talk
}

export function getCheckpoints(
  manager: ChatManager,
  chatId: string,
): { checkpoints: Checkpoint[]; compaction: Compaction | null } {
  const chat = manager.chatOf(chatId)
  return { checkpoints: heldCheckpoints(chat), compaction: chat.compaction ?? null }
}

/** The next answer sees the whole chat again; compaction never removes a message. */
export function undoCompaction(manager: ChatManager, chatId: string): { ok: true; checkpoints: [] } {
  const chat = manager.chatOf(chatId)
  chat.checkpoints = []
  chat.compaction = null
  manager.app.store.saveChat(chat, true)
  const event = { chatId, checkpoint: null, checkpointCount: 0, undone: true }
  manager.app.events.emit('chat.compacted', event)
  return { ok: true, checkpoints: [] }
}

/** Lets the person correct what later answers are told of the earlier turns. */
export function editCheckpoint(
  manager: ChatManager,
  chatId: string,
  text: unknown,
): { ok: true; checkpoint: Checkpoint } {
  const chat = manager.chatOf(chatId)
  const checkpoint = heldCheckpoints(chat).at(-1)
  if (!checkpoint) throw new Error('No checkpoint to edit')
  checkpoint.summaryText = String(text ?? '').slice(0, MAX_SUMMARY)
  if (chat.compaction) chat.compaction.summaryText = checkpoint.summaryText
  manager.app.store.saveChat(chat, true)
  return { ok: true, checkpoint }
}
