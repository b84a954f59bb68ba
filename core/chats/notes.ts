import type { AssistantMessage } from '../../common/chats/messages.ts'
import { uid } from '../../common/ids.ts'
import type { ModelRef } from '../../common/models/models.ts'
import { sleep } from '../../common/time.ts'
import { config } from '../config.ts'
import type { ChatManager } from './chat-manager.ts'
import { saveListed } from './saving.ts'

/** An hour of waits: then the note is posted whatever the chat is doing. */
const MAX_WAITS = 720

export interface NoteOptions {
  model?: ModelRef
  /** Which feature posts it. */
  source?: string
  /** The feature's ids, such as `swarmId`. */
  meta?: Record<string, unknown>
}

/** Posts the result of background work into a chat, once no answer is running there. */
export async function postNote(
  manager: ChatManager,
  chatId: string | null | undefined,
  text: string,
  { model, source = 'swarm', meta = {} }: NoteOptions = {},
): Promise<AssistantMessage | null> {
  const { app } = manager
  if (!chatId || !app.store.getChat(chatId)) return null
  for (let waits = 0; manager.isBusy(chatId) && waits < MAX_WAITS; waits++) await sleep(config.noteWait)
  const chat = app.store.getChat(chatId)
  if (!chat) return null

  const at = Date.now()
  const note: AssistantMessage = {
    id: uid('m_'),
    role: 'assistant',
    parts: [{ type: 'text', text }],
    model: model ?? app.store.settings.agentModel,
    createdAt: at,
    endedAt: at,
    status: 'done',
    source,
    ...meta,
  }
  chat.messages.push(note)
  const entry = saveListed(app, chat)
  app.events.emit('chat.message', { chatId, message: note, ...(entry && { meta: entry }) })
  app.events.emit('chat.meta', entry)
  return note
}
