import type { Chat, Checkpoint, Compaction, ContextEstimate } from '../../common/chats/chats.ts'
import { type CompactionOptions, estimateChatContext, maybeCompactChat } from '../context/compaction.ts'
import type { ChatManager } from './chat-manager.ts'

const DEFAULT_CONTEXT = 100_000
const MAX_SUMMARY = 20_000

/** Compacts a chat because the person asks for it. */
export async function compactNow(manager: ChatManager, chatId: string, options: CompactionOptions) {
  if (manager.isBusy(chatId)) return { ok: true, compacted: false, reason: 'busy' } as const
  const chat = manager.chatOf(chatId)
  const outcome = await maybeCompactChat(manager.app, chat, await modelOf(manager, chat), 0, {
    force: true,
    ...options,
  })
  return { ok: true, ...outcome, checkpoints: chat.checkpoints ?? [] } as const
}

export async function getContext(manager: ChatManager, chatId: string): Promise<ContextEstimate> {
  const chat = manager.chatOf(chatId)
  return estimateChatContext(chat, await modelOf(manager, chat))
}

/** The chat's model, as far as its window counts. */
async function modelOf({ app }: ChatManager, chat: Chat): Promise<{ context?: number }> {
  return app.models
    .resolve(chat.model ?? app.store.settings.chatModel)
    .then(app.models.info)
    .catch(() => ({ context: DEFAULT_CONTEXT }))
}

export function getCheckpoints(
  manager: ChatManager,
  chatId: string,
): { checkpoints: Checkpoint[]; compaction: Compaction | null } {
  const { checkpoints = [], compaction = null } = manager.chatOf(chatId)
  return { checkpoints, compaction }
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
  const checkpoint = chat.checkpoints?.at(-1)
  if (!checkpoint) throw new Error('No checkpoint to edit')
  checkpoint.summaryText = String(text ?? '').slice(0, MAX_SUMMARY)
  if (chat.compaction) chat.compaction.summaryText = checkpoint.summaryText
  manager.app.store.saveChat(chat, true)
  return { ok: true, checkpoint }
}
